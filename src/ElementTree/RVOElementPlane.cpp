// Groups of planes.
#include "ElementTree/ItemGroups.h"

#include "InfoManage/Items/PlaneItem.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "InfoManage/ToolParams/RvoPlaneParams.h"
#include "MeasureFeature/RvoElemFeature.x.h"
#include "Platform/Class.h"
#include "Utilities/Names/RVOElemUtilities.h"

#include <algorithm>

zResult RvoElement_SetPlaneItemSettings(RvoElement* element, RvoElementItem* item, RvoPlaneParams* params,
                                        z32s* counter, z32s index) {
    CHECK(element, item, params);
    RvoElementItemParams& block = item->block;
    const z32s maxCount = RvoPlaneParams_MaxCount(params);
    COPY_COMMON_SETTINGS(RvoPlaneParams);
    block.Coordinate = {.Z = maxCount > 1 ? (index - maxCount / 2) * 10.0 : 0}; // one above the other
    block.Dimension = {120, 120, 0};
    planeItem::tilt.in(block) = planeItem::direction.in(block) = 0;
    COPY_TO(RvoPlaneParams, SearchDirection, planeItem::searchDirection, counter);
    if (RvoPlaneParams_SearchDirectionEditable(params))
        for (const auto& angle : {planeItem::direction, planeItem::tilt})
            offer(item, angle.editSlot, counter);
    COPY_TO(RvoPlaneParams, Tolerance, planeItem::tolerance, counter);
    COPY_TO(RvoPlaneParams, MinArea, planeItem::minimumArea, counter);
    COPY_TO(RvoPlaneParams, PolynomialOrder, planeItem::formOrder, counter);
    COPY_SETTING(RvoPlaneParams, ProfileMode, ProfileMode, counter);
    if (RvoPlaneParams_MaximumWidthEditable(params))
        COPY_TO(RvoPlaneParams, MaximumWidth, planeItem::maximumWidth, counter);
    COPY_TO(RvoPlaneParams, OutlierPercent, planeItem::outlierPercent, counter);
    COPY_TO(RvoPlaneParams, UseOneSegment, planeItem::oneSegment, counter);
    COPY_TO(RvoPlaneParams, ExpandSemiPlane, planeItem::semiPlane, counter);
    COPY_TO(RvoPlaneParams, TrimBorder, planeItem::trimsBorder, counter);
    COPY_TO(RvoPlaneParams, UseAlignment, planeItem::alignsMap, counter);
    TRY(ADD_REGIONS(RvoPlaneParams));

    block.*planeItem::histogram.field = RvoPlaneParams_OutputHistogram(params);
    if (planeItem::histogram.of(item) < 0) return 1;
    offer(item, editSlotDeviation, uncounted, RvoEditSlot_Reserved);
    offer(item, planeItem::histogram.editSlot, uncounted);
    usesPoseFeatures.in(block) = 1;
    return 1;
}

constexpr OutputFeature<RvoPlaneParams> planeFeatures[] = {
    {RvoPlaneParams_OutputFlatness, "Flatness", RvoFeatureType_Flatness},
    {RvoPlaneParams_OutputStdDev, "Standard Deviation", RvoFeatureType_Deviation},
    {RvoPlaneParams_OutputNormal, "Normal X", RvoFeatureType_NormalX},
    {RvoPlaneParams_OutputNormal, "Normal Y", RvoFeatureType_NormalY},
    {RvoPlaneParams_OutputNormal, "Normal Z", RvoFeatureType_NormalZ},
};

zResult RvoElement_AddPlaneItemFeatures(RvoElement* element, RvoElementItem* item, RvoPlaneParams* params,
                                        z32s index) {
    TRY(addOutputFeatures(element, item, params, planeFeatures, RvoPlaneParams_MaxCount(params), index));
    if (RvoPlaneParams_OutputHistogram(params) < 0 || planeItem::histogram.of(item) < 0) return 1;
    TRY(RvoElement_AddFeatureDeviationHistogram(element, item));
    return RvoGlobalParams_SetDynamicMeasureUsed(RvoElement_GlobalParams(element), 1);
}

namespace {

GroupKind planesOf(z32s itemCommand) {
    const z32s command = itemCommand == RvoCommand_PlaneLine     ? RvoCommand_GroupPlaneLines
                         : itemCommand == RvoCommand_PlaneManual ? RvoCommand_GroupPlanes
                                                                 : RvoCommand_GroupPlanesDetected;
    return {.itemType = RvoItemType_Plane,
            .command = command,
            .hiddenAtMatching = singleItem | groupItem | groupedItems};
}

// Two circles on the plane, their radii and their concentricity.
zResult addCircles(RvoElement* element, RvoElementItem* plane) {
    RvoElementItem* circles[2];
    for (z32s i = 0; i < 2; ++i) {
        zText64 label;
        TRY(zStrPrintf(label, sizeof label, "Circle %d", i + 1));
        TRY(RvoElement_AddCircleItem(element, &circles[i], plane, label, RvoCommand_CircleFromContour, 0, 0));
        circles[i]->block.ExportType = 5;
    }
    for (z32s i = 0; i < 2; ++i) {
        zText64 label;
        TRY(zStrPrintf(label, sizeof label, "Radius %d", i + 1));
        TRY(addItemFeature(element, circles[i], label, RvoFeatureType_Radius));
    }
    RvoElemFeature* concentricity = nullptr;
    TRY(RvoElement_AddElementFeature(element, &concentricity, "Concentricity", RvoFeatureType_Distance3D, 0,
                                     0, 0));
    for (RvoElementItem* circle : circles) TRY(linkFeature(concentricity, circle));
    return 1;
}

// From the first plane to each of the others. They are features of the group. Groups of the same size for
// different sensors have numbers of their own.
zResult addHeightDifferences(RvoElement* element, RvoElementItem* group, z32s groupNumber) {
    const Items<RvoElementItem*> planes = referencesOf(*group);
    const z64s first = std::max({0, z32s(group->block.SensorIndex), groupNumber - 1}) * (planes.count - 1);
    for (z64s i = 1; i < planes.count; ++i) {
        zText64 label;
        TRY(zStrPrintf(label, sizeof label, "Height Difference %d", z32s(first + i)));
        RvoElemFeature* feature = nullptr;
        TRY(RvoElement_AddElementFeature(element, &feature, label, RvoFeatureType_HeightDifference, 0, 0, 0));
        for (RvoElementItem* plane : {planes[0], planes[i]}) TRY(zArrayList_Add(feature->RefTab, &plane));
        TRY(zArrayList_Add(group->FeatureTab, &feature));
    }
    return 1;
}

}

zResult RvoElement_AddElementPlaneGroup(RvoElement* element, RvoElementItem* parent, const char* prefix,
                                        const char* title, RvoPlaneParams* params, z32s groupNumber) {
    CHECK(element, params);
    zText64 numbered;
    TRY(RVOElemUtilities_SetDefaultItemIndexTitle(numbered, sizeof numbered, title, RvoItemType_Plane,
                                                  groupNumber));
    title = numbered;
    RvoElementItem* top = nullptr;
    TRY(buildGroup(planesOf(RvoPlaneParams_Command(params)), GROUP_REQUEST(RvoPlaneParams, 0), &top,
                   [=](RvoElementItem* item, z32s* counter, z32s index) -> zResult {
                       TRY(RvoElement_SetPlaneItemSettings(element, item, params, counter, index));
                       return RvoElement_AddPlaneItemFeatures(element, item, params, index);
                   }));
    if (RvoPlaneParams_MaxCount(params) > 1)
        return RvoPlaneParams_OutputDistance(params) ? addHeightDifferences(element, top, groupNumber) : 1;
    return RvoPlaneParams_ProfileMode(params) == RvoPlaneProfile_BothCircles ? addCircles(element, top) : 1;
}
