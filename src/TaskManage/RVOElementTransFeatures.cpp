// Features between the points, lines and planes that a transform item refers to, directly or through groups.
//
// The items of a pair are found by numbers, which stand in their TempIndex: the first kind counts up from 1,
// a second kind down from -1, all others have 0.
#include "ElementTree/ItemGroups.h"
#include "InfoManage/Items/ItemField.h"
#include "InfoManage/Items/RvoElementMapIO.x.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "InfoManage/ToolParams/RvoTransformParams.h"
#include "MeasureFeature/RvoElemFeature.x.h"
#include "Platform/Class.h"

#include <cstdlib>
#include <utility>

namespace {

// ---- numbers

using Kind = z32s(RvoElementItem* item);

struct Numbering {
    Kind* first;
    Kind* second = nullptr;
};

zResult number(RvoElementItem* item, const Numbering& kinds, z16s* first, z16s* second) {
    constexpr z16u isBeingWalked = 0x8000; // references may run in a circle
    const z16u index = std::exchange(item->block.TempIndex, isBeingWalked);
    for (RvoElementItem* reference : referencesOf(*item)) {
        if (!reference || reference->block.TempIndex == isBeingWalked) continue;
        if (kinds.first(reference))
            reference->block.TempIndex = z16u(++*first);
        else if (kinds.second && kinds.second(reference))
            reference->block.TempIndex = z16u(-++*second);
        else
            TRY(number(reference, kinds, first, second));
    }
    item->block.TempIndex = index;
    return 1;
}

z32s numberOf(const RvoElementItem* item) { return item ? z16s(item->block.TempIndex) : 0; }

// ---- pairs

struct PairFeature {
    zBool (*isWanted)(RvoTransformParams* params);
    const char* label;
    RvoFeatureType type;
    Numbering kinds;
};

constexpr Numbering points = {RvoElementItem_HasPoint}, lines = {RvoElementItem_HasLine},
                    planes = {RvoElementItem_HasPlane},
                    pointsAndLines = {RvoElementItem_HasPoint, RvoElementItem_HasLine},
                    pointsAndPlanes = {RvoElementItem_HasPoint, RvoElementItem_HasPlane};

// In the order in which a transform item gets them.
constexpr PairFeature pairFeatures[] = {
    {RvoTransformParams_OutputPointPointDistance, "Distance 3D", RvoFeatureType_Distance3D, points},
    {RvoTransformParams_OutputPointPointDistanceX, "Distance X", RvoFeatureType_DistanceX, points},
    {RvoTransformParams_OutputPointPointDistanceY, "Distance Y", RvoFeatureType_DistanceY, points},
    {RvoTransformParams_OutputPointPointDistanceZ, "Distance Z", RvoFeatureType_DistanceZ, points},
    {RvoTransformParams_OutputPointPointDistanceXY, "Distance 2D", RvoFeatureType_Distance2D, points},
    {RvoTransformParams_OutputPointLineDistance, "Point-Line Distance", RvoFeatureType_PointToLine,
     pointsAndLines},
    {RvoTransformParams_OutputPointPlaneDistance, "Point-Plane Distance", RvoFeatureType_PointToPlane,
     pointsAndPlanes},
    {RvoTransformParams_OutputLineLineDistance, "Line-Line Distance", RvoFeatureType_LineToLine, lines},
    {RvoTransformParams_OutputPlanePlaneDistance, "Plane-plane Distance", RvoFeatureType_PlaneToPlane,
     planes},
    {RvoTransformParams_OutputLineLineAngle, "Line-Line Angle", RvoFeatureType_LineLineAngle, lines},
    {RvoTransformParams_OutputPlanePlaneAngle, "Plane-plane Angle", RvoFeatureType_PlanePlaneAngle, planes},
};
enum PairFeatureIndex { pointPoint, pointLine = 5, pointPlane, lineLine, planePlane, lineAngle, planeAngle };

// `a` comes before `b` in the list of items.
bool isPair(const Numbering& kinds, z32s a, z32s b) { return kinds.second ? a * b < 0 : a > 0 && b > a; }

zResult addPair(RvoElement* element, const PairFeature& kind, bool isOnly, RvoElementItem* a,
                RvoElementItem* b) {
    zText64 label;
    z32s first = numberOf(a), second = numberOf(b);
    if (first < 0) std::swap(first, second); // in the order of the kinds
    TRY(isOnly ? zStrCopy(label, sizeof label, kind.label)
               : zStrPrintf(label, sizeof label, "%s %d-%d", kind.label, first, std::abs(second)));
    RvoElemFeature* feature = nullptr;
    TRY(RvoElement_AddElementFeature(element, &feature, label, kind.type, 0, 0, 0));
    TRY(linkFeature(feature, a));
    return linkFeature(feature, b);
}

zResult addPairs(RvoElement* element, RvoElementItem* item, const PairFeature& kind) {
    CHECK(element, item);
    const Items<RvoElementItem*> items = itemsIn(RvoElement_ElementMap(element));
    for (RvoElementItem* other : items)
        if (other) other->block.TempIndex = 0;
    z16s first = 0, second = 0;
    TRY(number(item, kind.kinds, &first, &second));

    const bool isOnly = kind.kinds.second ? first == 1 && second == 1 : first == 2;
    for (z64s i = 0; i < items.count; ++i)
        for (z64s j = i + 1; numberOf(items[i]) && j < items.count; ++j)
            if (isPair(kind.kinds, numberOf(items[i]), numberOf(items[j])))
                TRY(addPair(element, kind, isOnly, items[i], items[j]));
    return 1;
}

}

zResult RvoElement_NumberRefPoints(RvoElementItem* item, z16s* count) {
    CHECK(item);
    return number(item, points, count, nullptr);
}
zResult RvoElement_NumberRefLines(RvoElementItem* item, z16s* count) {
    CHECK(item);
    return number(item, lines, count, nullptr);
}
zResult RvoElement_NumberRefPlanes(RvoElementItem* item, z16s* count) {
    CHECK(item);
    return number(item, planes, count, nullptr);
}
zResult RvoElement_NumberRefPointsLines(RvoElementItem* item, z16s* pointCount, z16s* lineCount) {
    CHECK(item);
    return number(item, pointsAndLines, pointCount, lineCount);
}
zResult RvoElement_NumberRefPointsPlanes(RvoElementItem* item, z16s* pointCount, z16s* planeCount) {
    CHECK(item);
    return number(item, pointsAndPlanes, pointCount, planeCount);
}

zResult RvoElement_AddFeaturePointPairs(RvoElement* element, RvoElementItem* item, z32s mode) {
    return addPairs(element, item, pairFeatures[mode > 0 && mode < pointLine ? mode : pointPoint]);
}
zResult RvoElement_AddFeaturePointLinePairs(RvoElement* element, RvoElementItem* item) {
    return addPairs(element, item, pairFeatures[pointLine]);
}
zResult RvoElement_AddFeaturePointPlanePairs(RvoElement* element, RvoElementItem* item) {
    return addPairs(element, item, pairFeatures[pointPlane]);
}
zResult RvoElement_AddFeatureLinePairs(RvoElement* element, RvoElementItem* item, z32s distance) {
    return addPairs(element, item, pairFeatures[distance ? lineLine : lineAngle]);
}
zResult RvoElement_AddFeaturePlanePairs(RvoElement* element, RvoElementItem* item, z32s distance) {
    return addPairs(element, item, pairFeatures[distance ? planePlane : planeAngle]);
}

zResult RvoElement_SetTransformMeasurements(RvoElement* element, RvoElementItem* item,
                                            RvoTransformParams* params) {
    CHECK(element, item, params);
    for (const PairFeature& kind : pairFeatures)
        if (kind.isWanted(params)) TRY(addPairs(element, item, kind));
    if (RvoTransformParams_OutputTransMatrix(params)) return RvoElement_AddEFeatureTransMatrix(element, item);
    if (!RvoTransformParams_OutputTransParams(params)) return 1;
    usesPoseFeatures.in(item->block) = 1;
    const bool axisAngles = RvoGlobalParams_OutputTransMode(RvoElement_GlobalParams(element)) != 0;
    return RvoElement_AddFeatureTransParams(element, item, 0, axisAngles, 0);
}
