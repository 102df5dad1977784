// Points: marked on the surface, or constructed from two elements that the user selected. And elements that
// are fitted to marked points.
#include "Calibration/Bodies/RvoCmmImport.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "MeasureFeature/ItemPlaces.h"
#include "MeshData/Elements/RvoGeomBcdAdders.x.h"
#include "MeshData/Elements/RvoGeomBcdCreate.h"

#include <algorithm>

namespace {

using Marking = RvoGeomBcdMarking;

// ---- constructed points

struct Construction {
    z32s command, first, second; // types of the elements
};
constexpr Construction constructions[] = {
    {RvoCommand_PointLineLine, RvoItemType_Line, RvoItemType_Line},
    {RvoCommand_PointLinePlane, RvoItemType_Line, RvoItemType_Plane},
    {RvoCommand_PointCirclePlane, RvoItemType_Circle, RvoItemType_Plane}, // two points
    {RvoCommand_PointOnPlane, RvoItemType_Point, RvoItemType_Plane},
    {RvoCommand_PointOnLine, RvoItemType_Point, RvoItemType_Line},
    {RvoCommand_PointOnCylinder, RvoItemType_Point, RvoItemType_Cylinder},
    {RvoCommand_PointOnCone, RvoItemType_Point, RvoItemType_Cone},
    {RvoCommand_PointOnSphere, RvoItemType_Point, RvoItemType_Sphere},
};

// The first one that is selected, or that a selected element refers to, other than `taken`.
RvoElementItem* findSelected(RvoGeomBcd* mesh, z32s itemType, const RvoElementItem* taken) {
    for (RvoElementItem* item : itemsOf<RvoElementItem*>(RvoGeomBcd_SelectedItems(mesh))) {
        if (!item) continue;
        if (item->block.Type == itemType) {
            if (item != taken) return item;
            continue;
        }
        RvoElementItem* reference = nullptr;
        for (z32u n = 0; (reference = RvoElementItem_ReferenceItem(item, itemType, 1, n)); ++n)
            if (reference != taken) return reference;
    }
    return nullptr;
}

zResult addConstructed(RvoGeomBcd* mesh, RvoElementItem** item, z32s command,
                       std::initializer_list<RvoElementItem*> sources) {
    TRY(addNewItem(mesh, RvoGeomBcd_ElementMap(mesh), item, RvoItemType_Point, command));
    for (RvoElementItem* source : sources) TRY(RvoElementItem_AddChildItem(*item, source));
    return 1;
}

zResult createCentre(RvoGeomBcd* mesh) {
    const Items<RvoElementItem*> selected = itemsOf<RvoElementItem*>(RvoGeomBcd_SelectedItems(mesh));
    if (selected.count == 0 || !selected[0]) return 1;
    RvoElementItem* item;
    TRY(addConstructed(mesh, &item, RvoCommand_PointCenterOfElement, {selected[0]}));
    return RvoElementItem_SetCoordinate(item, selected[0]->block.Coordinate);
}

zResult construct(RvoGeomBcd* mesh, const Construction& construction) {
    RvoElementItem* const first = findSelected(mesh, construction.first, nullptr);
    RvoElementItem* const second = findSelected(mesh, construction.second, first);
    if (!first || !second) return 1;
    RvoElementItem *item, *other = nullptr;
    TRY(addConstructed(mesh, &item, construction.command, {first, second}));
    if (construction.command == RvoCommand_PointCirclePlane)
        TRY(addConstructed(mesh, &other, construction.command, {first, second}));
    return RvoElementItem_UpdateItemCoordinate(item, other);
}

zResult createSurfacePoints(RvoGeomBcd* mesh, zArrayList* groupItems) {
    return createFromMarkings(
        mesh, RvoItemType_Point, ~shapeOf(RvoItemType_Line),
        [=](RvoElementItem* parent, Marking& marking) {
            RvoElementItem* item;
            return addSurfacePoint(mesh, &item, parent, marking, false);
        },
        groupItems, RvoCommand_GroupPoints);
}

// ---- fits

// Circles and ellipses lie in the plane of their points.
template <zResult (*fit)(RvoCmmItem*)> zResult fitInPlane(RvoCmmItem* record) {
    TRY(RvoCmmImport_FitPlaneToPoints(record));
    return record->itemType == RvoItemType_Plane ? fit(record) : 1;
}

struct Fit {
    z32s command, itemType;
    zResult (*run)(RvoCmmItem* record);
};
constexpr Fit fits[] = {
    {RvoCommand_LineFromPoints, RvoItemType_Line, RvoCmmImport_FitLineToPoints},
    {RvoCommand_LineTwoPoints, RvoItemType_Line, RvoCmmImport_FitLineToPoints},
    {RvoCommand_CircleFromPoints, RvoItemType_Circle, fitInPlane<RvoCmmImport_FitCircleToPoints>},
    {RvoCommand_EllipseFromPoints, RvoItemType_Ellipse, fitInPlane<RvoCmmImport_FitEllipseToPoints>},
    {RvoCommand_PlaneFromTouchPoints, RvoItemType_Plane, RvoCmmImport_FitPlaneToPoints},
    {RvoCommand_PlaneFromPoints, RvoItemType_Plane, RvoCmmImport_FitPlaneToPoints},
    {RvoCommand_SphereFromPoints, RvoItemType_Sphere, RvoCmmImport_FitSphereToPoints},
    {RvoCommand_CylinderFromPoints, RvoItemType_Cylinder, RvoCmmImport_FitCylinderToPoints},
    {RvoCommand_ConeFromPoints, RvoItemType_Cone, RvoCmmImport_FitConeToPoints},
};

}

zResult RvoGeomBcd_CreatePointElements(RvoGeomBcd* mesh, z32s command, z64f, z64f, z32s, z32s) {
    CHECK(mesh);
    if (command == RvoCommand_PointManual) return createSurfacePoints(mesh, nullptr);
    if (command == RvoCommand_PointTouch) return createSurfacePoints(mesh, RvoGeomBcd_ElementMap(mesh));
    if (command == RvoCommand_PointCenterOfElement) return createCentre(mesh);
    const auto found = std::ranges::find(constructions, command, &Construction::command);
    return found == std::end(constructions) ? 1 : construct(mesh, *found);
}

zResult RvoGeomBcd_CalculateElementFromPoints(RvoElementItem* item) {
    CHECK(item);
    const auto fit = std::ranges::find(fits, item->block.Command, &Fit::command);
    if (fit == std::end(fits)) return 1;
    Owned<zArrayList> points;
    TRY(makeList<RvoCmmVertex>(points));
    RvoCmmItem record{.pointList = points, .fitFactor = 20};
    const bool isCommon = needCommonFrame(referencesOf(*item));
    for (const RvoElementItem* reference : referencesOf(*item)) {
        if (!reference || reference->block.Type != RvoItemType_Point) continue;
        const RvoCoordinate pose = placeOf(*reference, isCommon);
        const RvoCmmVertex vertex{.pos = toFloat(positionOf(pose)),
                                  .normal = toFloat(RvoGeomCommon_Normal_FromAB(pose.A, pose.B)),
                                  .hasNormal = 1,
                                  .pointID = record.pointCount++};
        TRY(zArrayList_Add(points, &vertex));
    }
    TRY(fit->run(&record));
    if (record.itemType != item->block.Type) return 1;
    TRY(RvoElementItem_SetCoordinate(item, record.coord));
    TRY(RvoElementItem_SetDimension(item, record.dim));
    TRY(RvoElementItem_SetDeviation(item, record.rmsDev));
    if (isFittedToMeasured(*item)) TRY(RvoElementItem_SetMeasureStatus(item, 1));
    return RvoElementItem_SetItemUsed(item, 1);
}

zResult RvoGeomBcd_CreateElementFromPoints(RvoGeomBcd* mesh, z32s command) {
    CHECK(mesh);
    const auto fit = std::ranges::find(fits, command, &Fit::command);
    if (fit == std::end(fits)) return 1;
    RvoElementItem* item;
    TRY(addNewItem(mesh, RvoGeomBcd_ElementMap(mesh), &item, fit->itemType, command, 1));
    TRY(addSurfacePoints(mesh, item, true));
    TRY(RvoGeomBcd_CalculateElementFromPoints(item));
    return finishMarkings(mesh);
}
