// Operations on a whole mesh, as elements: curvature, smoothing, matching, deviation map.
#include "MeshData/Elements/RvoGeomBcdAdders.x.h"
#include "MeshData/Elements/RvoGeomBcdCreate.h"
#include "Platform/Class.h"

#include "InfoManage/Items/BoundingBoxItem.h"
#include "InfoManage/Items/MatchingItem.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "InfoManage/Items/TransformItem.h"
#include "Utilities/Names/RVOElemUtilities.h"

namespace {

enum class Kind {
    Smoothing, // a new item with the level; the others go into the element map
    DeviationMap,
    Matching, // with a coordinate item
    FineMatching
};
struct Operation {
    z32s command;
    Kind kind;
    const char* label;
    z32s limitedBy; // the command of an item that limits the matching
};
constexpr Operation operations[] = {
    {RvoCommand_MeshCurvature, Kind::Smoothing, "Mesh Curvature", 0},
    {RvoCommand_MeshSmooth, Kind::Smoothing, "Smooth Mesh Surface", 0},
    {RvoCommand_MeshVertexDistance, Kind::Smoothing, "Smooth Mesh Surface", 0},
    {RvoCommand_FineMatching, Kind::FineMatching, "Fine Matching", 0},
    {RvoCommand_FineMatchingInBox, Kind::FineMatching, "Fine Matching (BoundingBox)",
     RvoCommand_RegionBoundingBox},
    {RvoCommand_FineMatchingOfSegments, Kind::FineMatching, "Fine Matching (Segmentation)",
     RvoCommand_GroupSurfaces},
    {RvoCommand_DeviationMap, Kind::DeviationMap, "Deviation Map", 0},
    {RvoCommand_CoarseMatchingInBox, Kind::Matching, "Coarse Matching (BoundingBox)",
     RvoCommand_RegionBoundingBox},
    {RvoCommand_CoarseMatchingOfSegments, Kind::Matching, "Coarse Matching (Segmentation)",
     RvoCommand_GroupSurfaces},
    {RvoCommand_CoarseMatchingByPoints, Kind::Matching, "Coarse Matching (Pass Points)", 0},
};

zResult setUpBox(RvoElementItem* box) {
    TRY(boundingBoxItem::rounds.offer(box, -1));
    TRY(boundingBoxItem::axisOrder.offer(box, -1));
    TRY(boundingBoxItem::facetStep.offer(box, -1));
    return boundingBoxItem::outliers.offer(box, -1);
}

zResult setUpFineMatching(RvoElementItem* item) {
    constexpr z8u shown = offeredAndShown | RvoEditSlot_Reserved;
    TRY(matchingItem::rounds.offer(item, 100, shown));
    TRY(matchingItem::stepMode.offer(item, 0, shown));
    TRY(matchingItem::outliers.offer(item, matchingItem::usualOutliers, shown));
    TRY(RvoElementItem_SetDeviation(item, 0));
    return RvoElementItem_SetEditItemValue(item, editSlotDeviation, RvoEditSlot_Reserved);
}

// Hosts show these settings with new deviation maps.
zResult setUpDeviationMap(RvoElementItem* item) {
    TRY(matchingItem::walkMode.offer(item, 4, offered));
    TRY(matchingItem::filledRings.offer(item, 3));
    return matchingItem::walkSteps.offer(item, 5);
}

// The active element, when it is of the kind; else a new box.
zResult addLimit(RvoGeomBcd* mesh, RvoElementItem* operation, z32s command) {
    if (mesh->ActiveElement && RvoElementItem_Command(mesh->ActiveElement) == command)
        return RvoElementItem_AddChildItem(operation, mesh->ActiveElement);
    if (command != RvoCommand_RegionBoundingBox) return 1;
    RvoElementItem* box;
    TRY(addNewItem(mesh, RvoGeomBcd_ElementMap(mesh), &box, RvoItemType_Region, command, 1));
    zText64 label;
    TRY(RVOElemUtilities_CommandLabel(label, sizeof label, command, mesh->ElementCounter));
    TRY(RvoElementItem_SetLabel(box, label));
    TRY(setUpBox(box));
    return RvoElementItem_AddChildItem(operation, box);
}

zResult addOperation(RvoGeomBcd* mesh, const Operation& operation, RvoElementItem** item) {
    const bool isSmoothing = operation.kind == Kind::Smoothing;
    zArrayList* elements = RvoGeomBcd_ElementMap(mesh);
    if (!elements && !isSmoothing) return 1;
    if (elements) mesh->ElementCounter = z32s(zArrayList_Count(elements));
    zText64 label;
    TRY(zStrPrintf(label, sizeof label, "%s %d", operation.label, mesh->ElementCounter));
    TRY(addNewItem(mesh, isSmoothing ? RvoGeomBcd_NewElementMap(mesh) : elements, item, RvoItemType_Transform,
                   operation.command, !isSmoothing));
    TRY(RvoElementItem_SetLabel(*item, label));
    if (isSmoothing) return transformItem::smoothLevel.offer(*item, mesh->SmoothLevel);
    if (operation.kind == Kind::DeviationMap) return setUpDeviationMap(*item);
    if (operation.kind == Kind::FineMatching) TRY(setUpFineMatching(*item));
    if (operation.limitedBy) TRY(addLimit(mesh, *item, operation.limitedBy));

    RvoElementItem* coordinate;
    TRY(addNewItem(mesh, elements, &coordinate, RvoItemType_Coordinate, RvoCommand_SystemOfElement, 1));
    TRY(RvoElementItem_SetCoordinate(coordinate, RvoGeomCommon_ZeroTransformCoordinate()));
    return RvoElementItem_AddChildItem(*item, coordinate);
}

}

zResult RvoGeomBcd_CreateTransformElement(RvoGeomBcd* mesh, RvoElementItem** item, void*, z32s command) {
    CHECK(mesh);
    if (!item) return zFailure_BadArgument;
    *item = nullptr;
    for (const Operation& operation : operations) {
        if (operation.command != command) continue;
        TRY(RvoElementMapIO_ClearNewItemMap(mesh->ElementMapIO.get()));
        RvoElementItem* made = nullptr;
        TRY(addOperation(mesh, operation, &made));
        if (made) mesh->NewElement = *item = made;
    }
    return 1;
}
