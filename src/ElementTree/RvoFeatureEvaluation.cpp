#include "ElementTree/RvoFeatureEvaluation.h"

#include "InfoManage/Features/RVOElementFeature.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "MeasureFeature/RvoFeatureApply.h"
#include "Platform/Class.h"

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
    z32s first, last; // feature types
    Evaluate evaluate;
};

// The other types are set by the tools that measure them.
// clang-format off
constexpr Evaluator evaluators[] = {
    {1, 3, coordinate},
    {4, 5, items<RvoElement_FeatureConeAngle>},
    {6, 6, items<RvoElement_FeatureAngleBetweenElements>},
    {8, 11, items<RvoElement_FeatureDimension>},
    {14, 14, items<RvoElement_FeatureDimension>},
    {16, 16, items<RvoElement_FeatureDistancePointPoint>},
    {17, 17, items<RvoElement_FeaturePointLineDistance>},
    {18, 18, items<RvoElement_FeaturePointPlaneDistance>},
    {19, 19, items<RvoElement_FeatureLineLineDistance>},
    {20, 20, items<RvoElement_FeatureDistanceBetweenElements>},
    {21, 21, items<RvoElement_FeatureLineLineAngle>},
    {23, 23, items<RvoElement_FeatureAngleBetweenElements>},
    {26, 26, items<RvoElement_FeatureDistanceBetweenElements>},
    {28, 28, items<RvoElement_FeatureDistance2D>},
    {29, 29, items<RvoElement_FeatureParallelDistance2D>},
    {30, 30, items<RvoElement_FeaturePerpendicularDistance2D>},
    {31, 31, items<RvoElement_FeatureDistance3d>},
    {33, 35, coordinate},
    {39, 41, items<RvoElement_FeatureAxisDistance>},
    {42, 42, items<RvoElement_FeatureElementCount>},
    {43, 43, items<RvoElement_FeatureAverageValue>},
    {46, 46, items<RvoElement_FeatureAverageValue>},
    {49, 49, items<RvoElement_FeatureAverageValue>},
    {52, 55, items<RvoElement_FeatureAverageValue>},
    {66, 66, items<RvoElement_FeatureAverageValue>},
    {67, 67, items<RvoElement_FeatureMaximumValue>},
    {68, 68, items<RvoElement_FeatureMinimumValue>},
    {69, 69, items<RvoElement_FeatureVolume>},
    {70, 70, items<RvoElement_FeatureAverageValue>},
    {71, 71, items<RvoElement_FeatureMaximumValue>},
    {72, 72, items<RvoElement_FeatureMinimumValue>},
    {83, 84, items<RvoElement_FeatureBreadMatching>},
    {85, 85, items<RvoElement_FeatureAverageDepth>},
    {86, 86, items<RvoElement_FeatureMaximumDepth>},
    {87, 88, items<RvoElement_FeatureSliceOffset>},
    {89, 91, coordinate},
    {92, 103, items<RvoElement_FeatureTransform>},
    {104, 106, items<RvoElement_FeatureNormal>},
    {107, 107, items<RvoElement_FeatureFlattness>},
    {108, 108, items<RvoElement_FeatureDistanceBetweenElements>},
    {109, 110, deviation<0>},
    {111, 131, items<RvoElement_FeatureHistogramDev21>},
    {132, 132, deviation<1>},
    {133, 142, items<RvoElement_FeatureBandContourGoemetry>},
    {143, 143, items<evaluateSetting>},
    {144, 146, items<RvoElement_FeatureDimension>},
    {147, 165, items<evaluateSetting>},
    {168, 183, items<RvoElement_FeatureSurfaceRoughness>},
    {185, 273, items<RvoElement_FeatureProfileRoughness>},
    {277, 277, deviation<1>},
    {1000, 1000, RvoElement_FeatureSensorConfig},
    {1001, 1001, deviation<0>},
    {1002, 1296, RvoElement_FeatureSensorConfig},
};
// clang-format on
static_assert(std::ranges::is_sorted(evaluators, {}, &Evaluator::first));

}

zResult RvoElement_EvaluateFeature(RvoElement* element, RvoElemFeature* feature) {
    CHECK(element);
    CHECK(feature);
    const z32s status = RvoElemFeature_Status(feature);
    if (status & (RvoFeatureStatus_Measured | RvoFeatureStatus_Processed) ||
        !(status & RvoFeatureStatus_Used))
        return 1;
    const z32s type = RvoElemFeature_Type(feature);
    const Evaluator* evaluator = std::ranges::lower_bound(evaluators, type, {}, &Evaluator::last);
    if (evaluator == std::end(evaluators) || type < evaluator->first) return 1;
    return evaluator->evaluate(element, feature);
}
