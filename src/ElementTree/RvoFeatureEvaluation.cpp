#include "ElementTree/RvoFeatureEvaluation.h"

#include "InfoManage/Features/RVOElementFeature.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "MeasureFeature/RvoFeatureApply.h"
#include "Platform/Class.h"
#include "Utilities/Names/CodeRange.h"

#include <algorithm>

namespace {

using Evaluate = zResult (*)(RvoElement*, RvoElemFeature*);

template <zResult (*evaluate)(RvoElemFeature*)> zResult items(RvoElement*, RvoElemFeature* feature) {
    return evaluate(feature);
}
template <z32s ofReference> zResult deviation(RvoElement*, RvoElemFeature* feature) {
    return RvoElement_FeatureStandardDeviation(feature, ofReference);
}
zResult coordinate(RvoElement* element, RvoElemFeature* feature) {
    return RvoElement_FeatureCoordinate(feature,
                                        RvoGlobalParams_OutputTransMode(RvoElement_GlobalParams(element)));
}

struct Evaluator {
    CodeRange types;
    Evaluate evaluate;
};

// The other types are set by the tools that measure them.
// clang-format off
constexpr Evaluator evaluators[] = {
    {range(RvoFeatureType_TiltAngle, RvoFeatureType_RotationAngle), coordinate},
    {range(RvoFeatureType_ConeAngle, RvoFeatureType_ConeHalfAngle), items<RvoElement_FeatureConeAngle>},
    {RvoFeatureType_AngleBetweenPlane, items<RvoElement_FeatureAngleBetweenElements>},
    {range(RvoFeatureType_Diameter, RvoFeatureType_Radius2), items<RvoElement_FeatureDimension>},
    {RvoFeatureType_CylinderHeight, items<RvoElement_FeatureDimension>},
    {RvoFeatureType_PointToPoint, items<RvoElement_FeatureDistancePointPoint>},
    {RvoFeatureType_PointToLine, items<RvoElement_FeaturePointLineDistance>},
    {RvoFeatureType_PointToPlane, items<RvoElement_FeaturePointPlaneDistance>},
    {RvoFeatureType_LineToLine, items<RvoElement_FeatureLineLineDistance>},
    {RvoFeatureType_PlaneToPlane, items<RvoElement_FeatureDistanceBetweenElements>},
    {RvoFeatureType_LineLineAngle, items<RvoElement_FeatureLineLineAngle>},
    {RvoFeatureType_PlanePlaneAngle, items<RvoElement_FeatureAngleBetweenElements>},
    {RvoFeatureType_HeightDifference, items<RvoElement_FeatureDistanceBetweenElements>},
    {RvoFeatureType_Distance2D, items<RvoElement_FeatureDistance2D>},
    {RvoFeatureType_DistanceParallel, items<RvoElement_FeatureParallelDistance2D>},
    {RvoFeatureType_DistancePerpendicular, items<RvoElement_FeaturePerpendicularDistance2D>},
    {RvoFeatureType_Distance3D, items<RvoElement_FeatureDistance3d>},
    {range(RvoFeatureType_PositionX, RvoFeatureType_PositionZ), coordinate},
    {range(RvoFeatureType_DistanceX, RvoFeatureType_DistanceZ), items<RvoElement_FeatureAxisDistance>},
    {RvoFeatureType_Count, items<RvoElement_FeatureElementCount>},
    {RvoFeatureType_AverageHeight, items<RvoElement_FeatureAverageValue>},
    {RvoFeatureType_AverageWidth, items<RvoElement_FeatureAverageValue>},
    {RvoFeatureType_AverageLength, items<RvoElement_FeatureAverageValue>},
    {range(RvoFeatureType_AverageAngleA, RvoFeatureType_AverageDeviation), items<RvoElement_FeatureAverageValue>},
    {RvoFeatureType_AverageArea, items<RvoElement_FeatureAverageValue>},
    {RvoFeatureType_MaxArea, items<RvoElement_FeatureMaximumValue>},
    {RvoFeatureType_MinArea, items<RvoElement_FeatureMinimumValue>},
    {RvoFeatureType_Volume, items<RvoElement_FeatureVolume>},
    {RvoFeatureType_AverageVolume, items<RvoElement_FeatureAverageValue>},
    {RvoFeatureType_MaxVolume, items<RvoElement_FeatureMaximumValue>},
    {RvoFeatureType_MinVolume, items<RvoElement_FeatureMinimumValue>},
    {range(RvoFeatureType_TemplateIndex, RvoFeatureType_TemplateVotes), items<RvoElement_FeatureBreadMatching>},
    {RvoFeatureType_AverageDepth, items<RvoElement_FeatureAverageDepth>},
    {RvoFeatureType_MaxDepth, items<RvoElement_FeatureMaximumDepth>},
    {range(RvoFeatureType_SliceOffset, RvoFeatureType_SliceVolume), items<RvoElement_FeatureSliceOffset>},
    {range(RvoFeatureType_AngleX, RvoFeatureType_AngleZ), coordinate},
    {range(RvoFeatureType_Transform, RvoFeatureType_TranslationZ), items<RvoElement_FeatureTransform>},
    {range(RvoFeatureType_NormalX, RvoFeatureType_NormalZ), items<RvoElement_FeatureNormal>},
    {RvoFeatureType_Flatness, items<RvoElement_FeatureFlattness>},
    {RvoFeatureType_StepDistance, items<RvoElement_FeatureDistanceBetweenElements>},
    {range(RvoFeatureType_Deviation, RvoFeatureType_StandardDeviation), deviation<0>},
    {range(RvoFeatureType_HistogramMinimum, RvoFeatureType_HistogramMaximum), items<RvoElement_FeatureHistogramDev21>},
    {RvoFeatureType_ReferenceDeviation, deviation<1>},
    {range(RvoFeatureType_Ridge, RvoFeatureType_RidgeMaxWavelength), items<RvoElement_FeatureBandContourGoemetry>},
    {RvoFeatureType_ReferenceCount, items<evaluateSetting>},
    {range(RvoFeatureType_DimensionX, RvoFeatureType_DimensionZ), items<RvoElement_FeatureDimension>},
    {range(RvoFeatureType_StartAngle, RvoFeatureType_Decision4), items<evaluateSetting>},
    {range(RvoFeatureType_ArealRoughness, RvoFeatureType_ArealRoughnessLast), items<RvoElement_FeatureSurfaceRoughness>},
    {range(RvoFeatureType_ProfileRoughness, RvoFeatureType_ProfileRoughnessLast), items<RvoElement_FeatureProfileRoughness>},
    {RvoFeatureType_MoveUncertainty, deviation<1>},
    {RvoFeatureType_SensorConfig, RvoElement_FeatureSensorConfig},
    {RvoFeatureType_Uncertainty, deviation<0>},
    {range(RvoFeatureType_Uncertainty + 1, RvoFeatureType_SensorPoseLast + 1), RvoElement_FeatureSensorConfig},
};
// clang-format on
constexpr z32s lastType(const Evaluator& evaluator) { return evaluator.types.last; }
static_assert(std::ranges::is_sorted(evaluators, {}, lastType));

}

zResult RvoElement_EvaluateFeature(RvoElement* element, RvoElemFeature* feature) {
    CHECK(element, feature);
    const z32s status = RvoElemFeature_Status(feature);
    if (status & (RvoFeatureStatus_Measured | RvoFeatureStatus_Processed) ||
        !(status & RvoFeatureStatus_Used))
        return 1;
    const z32s type = RvoElemFeature_Type(feature);
    const Evaluator* evaluator = std::ranges::lower_bound(evaluators, type, {}, lastType);
    if (evaluator == std::end(evaluators) || !evaluator->types.has(type)) return 1;
    return evaluator->evaluate(element, feature);
}
