#include "MeshData/Elements/RvoGeomBcdAdders.x.h"

#include "InfoManage/Items/RegionItem.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "MeshData/Elements/RvoGeomBcdCreate.h"
#include "MeshData/Selection/RvoBcdMaskBorder.h"
#include "MeshData/View/RvoGeomBcdView.h"

#include <algorithm>

namespace {

using Marking = RvoGeomBcdMarking;

// The z axis along a side of the marked rectangle.
RvoTransform3D standingOn(zPoint3d64f origin, zPoint3d64f side) {
    return withOrigin(RvoGeomCommon_TiltTransform3D(side.x, side.y, side.z), origin);
}

// ---- how a marked circle or rectangle becomes the size of a body

void asRegion(Marking& m) { m.size.z = (m.size.x + m.size.y) / 2; }
void asCylinder(Marking& m) {
    const auto [w, h, d] = m.size;
    if (m.type == RvoItemType_Circle) m.size = {w, w, 2 * w};
    if (m.type != RvoItemType_Rectangle) return;
    m.frame = standingOn(originOf(m.frame), axisX(m.frame));
    m.size = {h, h, w};
}
void asCone(Marking& m) {
    const auto [w, h, d] = m.size;
    if (m.type == RvoItemType_Circle) m.size = {w, 0, 1.2 * w};
    if (m.type != RvoItemType_Rectangle) return;
    m.frame = standingOn(originOf(m.frame), axisX(m.frame));
    m.size = {h, 0, w};
}
// Its tip is where its item lies. It stands where it was marked.
void asPointedCone(Marking& m) {
    asCone(m);
    const z64f above = m.type == RvoItemType_Circle ? m.size.z : m.size.z / 2;
    m.frame = withOrigin(m.frame, pointToOuter(m.frame, {0, 0, above}));
}
void asPyramid(Marking& m) {
    const auto [w, h, d] = m.size;
    if (m.type == RvoItemType_Circle) m.size = {w, 0.5 * w, 0.5 * w};
    if (m.type != RvoItemType_Rectangle) return;
    const zPoint3d64f side = axisY(m.frame);
    m.frame = standingOn(originOf(m.frame) - h / 2 * side, side);
    m.size = {w, 0.5 * w, h};
}
void asBoard(Marking& m) {
    if (m.type == RvoItemType_Rectangle) m.size.z = std::min(m.size.x, m.size.y) / 10;
}
void asBallBar(Marking& m) {
    const auto [shorter, longer] = std::minmax({m.size.x, m.size.y});
    if (m.type == RvoItemType_Rectangle) m.size = {shorter / 2, shorter / 4, longer};
}
void asMarked(Marking&) {}

struct Body {
    z32s itemType, command;
    void (*adapt)(Marking& marking);
};
constexpr Body bodies[] = {
    {RvoItemType_Region, RvoCommand_RegionEach, asRegion},
    {RvoItemType_StickMarker, RvoCommand_StickMarker, asMarked},
    {RvoItemType_Sphere, RvoCommand_SphereManual, asMarked},
    {RvoItemType_Cylinder, RvoCommand_CylinderManual, asCylinder},
    {RvoItemType_Cone, RvoCommand_ConeManual, asPointedCone},
    {RvoItemType_Pyramid, RvoCommand_Pyramid, asPyramid},
    {RvoItemType_Checkerboard, RvoCommand_Checkerboard, asBoard},
    {RvoItemType_BallBar, RvoCommand_BallBarBody, asBallBar},
    {RvoItemType_ConvexCone, RvoCommand_ConvexCone, asCone},
    {RvoItemType_ConcaveCone, RvoCommand_ConcaveCone, asCone},
    {RvoItemType_Contour, RvoCommand_ContourSection, asMarked},
};

// ---- cuts

struct Cut {
    z32s command;
    const char* label;
    z32s by; // the type of the item that cuts; 0 for nothing
};
constexpr z32s markedShape = -1, painted = -2;
constexpr Cut cuts[] = {
    {RvoCommand_CutIsolated, "Cut Isolated Surface", 0},
    {RvoCommand_CutCircle, "Cut from marked circle", markedShape},
    {RvoCommand_CutEllipse, "Cut from marked ellipse ", markedShape},
    {RvoCommand_CutRectangle, "Cut from marked rectangle", markedShape},
    {RvoCommand_CropCircle, "Crop from marked circle", markedShape},
    {RvoCommand_CropEllipse, "Crop from marked ellipse", markedShape},
    {RvoCommand_CropRectangle, "Crop from marked rectangle", markedShape},
    {RvoCommand_CutInRegion, "Cut within the region", RvoItemType_Region},
    {RvoCommand_CutOutsideRegion, "Cut outside of the region", RvoItemType_Region},
    {RvoCommand_CutPaint, "Cut from surface painting", painted},
    {RvoCommand_CropPaint, "Crop from surface painting", painted},
    {RvoCommand_CutBelowPlane, "Cut below plane   ", RvoItemType_Plane},
};

// Later runs cut the same of other meshes. Nothing may be painted.
zResult keepPaint(RvoGeomBcd* mesh, RvoElementItem* surface) {
    mesh->SurfaceElement = surface;
    const zResult status = RvoGeomBcd_CreateMaskBorder(mesh);
    mesh->SurfaceElement = nullptr;
    if (status != 1 && status != 0) return status;
    const auto records = inUse<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh), mesh->Core->FacetCount);
    const z64s count = std::count_if(records.begin(), records.end(), [](const RvoBcdFacetDev& record) {
        return (record.State & RvoBcdFlag_Marked) != 0;
    });
    return RvoElementItem_SetPixelCount(surface, z32s(count)); // tells the paint from marks of other tools
}

// The region or plane is the active element, or the first one among the new items: there it stays, behind its
// surface, and the others go.
zResult addSurfaceWith(RvoGeomBcd* mesh, RvoElementItem** surface, z32s itemType, z32s command) {
    RvoElementMapIO* const store = mesh->ElementMapIO.get();
    zArrayList* const newItems = RvoElementMapIO_NewItemMap(store);
    RvoElementItem* const active = mesh->ActiveElement;
    if (active && active->block.Type == itemType) {
        TRY(RvoElementMapIO_ClearNewItemMap(store));
        TRY(addNewItem(mesh, RvoGeomBcd_ElementMap(mesh), surface, RvoItemType_Surface, command, 1));
        return *surface ? RvoElementItem_AddChildItem(*surface, active) : 1;
    }
    const Items<RvoElementItem*> waiting = itemsOf<RvoElementItem*>(newItems);
    const auto found = std::find_if(waiting.begin(), waiting.end(), [=](const RvoElementItem* item) {
        return item && item->block.Type == itemType;
    });
    if (found == waiting.end()) return 1;
    Owned<RvoElementItem> by(*found);
    TRY(zArrayList_Remove(newItems, found - waiting.begin()));
    TRY(RvoElementMapIO_ClearNewItemMap(store));
    TRY(addNewItem(mesh, newItems, surface, RvoItemType_Surface, command));
    if (!*surface) return 1;
    TRY(RvoElementItem_SetParentID(by, RvoElementItem_ID(*surface)));
    TRY(RvoElementItem_SetParentItem(by, *surface));
    TRY(RvoElementItem_AddChildItem(*surface, by));
    RvoElementItem* const item = by;
    TRY(zArrayList_Add(newItems, &item));
    by.release();
    return 1;
}

}

// ---- adders

zResult addNewItem(RvoGeomBcd* mesh, zArrayList* items, RvoElementItem** item, z32s itemType, z32s command,
                   z32s registered) {
    *item = nullptr;
    TRY(RvoElementMapIO_AddNewElementItem(items, item, "", itemType, 0, RvoGeomBcd_GlobalParams(mesh),
                                          RvoGeomBcd_SensorConfig(mesh), &mesh->ElementCounter, registered));
    return *item ? RvoElementItem_SetCommand(*item, command) : 1;
}

zResult placeNewItem(RvoElementItem* item, RvoElementItem* parent, const Marking* marking) {
    RvoCoordinate pose;
    zPoint3d64f size = {};
    if (marking) {
        TRY(RvoElementItem_SetDefaultOptions(item, 0));
        pose = RvoGeomCommon_CoordinateParams(marking->frame);
        pose.X = marking->frame.tx;
        pose.Y = marking->frame.ty;
        pose.Z = marking->frame.tz;
        size = marking->size;
    }
    TRY(RvoElementItem_SetCoordinate(item, pose));
    TRY(RvoElementItem_SetDimension(item, size));
    return parent ? RvoElementItem_AddChildItem(parent, item) : 1;
}

zResult addShapeItem(RvoGeomBcd* mesh, RvoElementItem** item, RvoElementItem* parent, const Marking& marking,
                     zArrayList* items) {
    *item = nullptr;
    constexpr z32s commands[] = {RvoCommand_LineManual, RvoCommand_CirclePicked, RvoCommand_EllipsePicked,
                                 RvoCommand_RectangleManual};
    if (marking.type < RvoItemType_Line || marking.type > RvoItemType_Rectangle) return 1;
    TRY(addNewItem(mesh, items ? items : RvoGeomBcd_NewElementMap(mesh), item, marking.type,
                   commands[marking.type - RvoItemType_Line], items != nullptr));
    return *item ? placeNewItem(*item, parent, &marking) : 1;
}

zResult addSurfacePoint(RvoGeomBcd* mesh, RvoElementItem** item, RvoElementItem* parent, Marking& marking,
                        bool intoElementMap) {
    zArrayList* const items = intoElementMap ? RvoGeomBcd_ElementMap(mesh) : RvoGeomBcd_NewElementMap(mesh);
    TRY(addNewItem(mesh, items, item, RvoItemType_Point, RvoCommand_PointManual));
    if (!*item) return 1;
    constexpr z32s noIndex = -9999;
    const Marking marked = marking;
    const bool isInMiddle = isShape(marking.type) || marking.type == RvoItemType_StickMarker;
    if (isInMiddle) {
        TRY(RvoElementItem_SetCommand(*item, RvoCommand_PointCenterOfMark));
    } else {
        const z32s least = marking.facetIndex > noIndex ? RvoCommand_PointTouch : RvoCommand_PointManual;
        TRY(RvoElementItem_SetCommand(*item, std::max(marking.command, least)));
        if (marking.facetIndex >= 0 && marking.facetIndex < RvoGeomBcd_FacetCount(mesh))
            TRY(RvoElementItem_SetSearchMode(*item, marking.facetIndex));
    }
    marking.size = {};
    TRY(placeNewItem(*item, parent, &marking));
    RvoElementItem* shape;
    return isInMiddle ? addShapeItem(mesh, &shape, *item, marked) : 1;
}

zResult addSurfacePoints(RvoGeomBcd* mesh, RvoElementItem* parent, bool intoElementMap) {
    for (Marking& marking : itemsOf<Marking>(mesh->Marking.get())) {
        RvoElementItem* item;
        if (marking.type == RvoItemType_Point)
            TRY(addSurfacePoint(mesh, &item, parent, marking, intoElementMap));
    }
    return 1;
}

zResult addPlaneItem(RvoGeomBcd* mesh, RvoElementItem** item, RvoElementItem* parent, Marking& marking,
                     const Marking* through) {
    const z32s command = isShape(marking.type) ? RvoCommand_PlaneDetectAuto : RvoCommand_PlaneDrawn;
    TRY(addNewItem(mesh, RvoGeomBcd_NewElementMap(mesh), item, RvoItemType_Plane, command));
    if (!*item) return 1;
    if (marking.type == RvoItemType_Line) {
        marking.size = {marking.size.z, marking.size.z, 0};
        marking.frame = marking.viewFrame;
        if (through) {
            const zPoint3d64f normal = axisZ(marking.frame), point = originOf(through->frame);
            marking.frame =
                withOrigin(marking.frame, point - dot(point - originOf(marking.frame), normal) * normal);
        } else {
            TRY(RvoGeomBcd_SetPlaneDimension(mesh, &marking.frame, &marking.size));
        }
    }
    TRY(placeNewItem(*item, parent, &marking));
    RvoElementItem* shape;
    return isShape(marking.type) ? addShapeItem(mesh, &shape, *item, marking) : 1;
}

zResult addBodyItem(RvoGeomBcd* mesh, RvoElementItem** item, RvoElementItem* parent, Marking& marking,
                    z32s itemType) {
    *item = nullptr;
    const auto body = std::ranges::find(bodies, itemType, &Body::itemType);
    if (body == std::end(bodies)) return 1;
    TRY(addNewItem(mesh, RvoGeomBcd_NewElementMap(mesh), item, itemType, body->command));
    if (!*item) return 1;
    body->adapt(marking);
    if (itemType == RvoItemType_Region) { // filled with other regions by the host's choice
        for (const z32s slot : {z32s(editSlotRegion), regionItem::isUsed.editSlot})
            TRY(RvoElementItem_SetEditItemValue(*item, slot, offeredButHidden));
        usesPoseFeatures.in((*item)->block) = 1;
    }
    return placeNewItem(*item, parent, &marking);
}

zResult addCutSurface(RvoGeomBcd* mesh, RvoElementItem** item, z32s command, const Marking* marking) {
    *item = nullptr;
    RvoElementMapIO* const store = mesh->ElementMapIO.get();
    zArrayList* const elements = RvoGeomBcd_ElementMap(mesh);
    if (!elements || !RvoElementMapIO_NewItemMap(store)) return 0;
    const auto cut = std::ranges::find(cuts, command, &Cut::command);
    if (cut == std::end(cuts) || (cut->by == markedShape && !marking)) return 1;

    RvoElementItem* surface = nullptr;
    if (cut->by > 0) {
        TRY(addSurfaceWith(mesh, &surface, cut->by, command));
    } else {
        TRY(RvoElementMapIO_ClearNewItemMap(store));
        TRY(addNewItem(mesh, elements, &surface, RvoItemType_Surface, command));
    }
    if (!surface) return 1;
    TRY(RvoElementItem_SetLabel(surface, cut->label));
    TRY(placeNewItem(surface, nullptr, marking));
    RvoElementItem* shape; // lasts as long as its surface
    if (cut->by == markedShape) TRY(addShapeItem(mesh, &shape, surface, *marking, elements));
    if (cut->by == painted) TRY(keepPaint(mesh, surface));
    *item = surface;
    return 1;
}

// ---- what creators have in common

zResult addGroup(RvoGeomBcd* mesh, zArrayList* items, RvoElementItem** group, z32s itemType,
                 z32s registered) {
    return RvoElementMapIO_AddNewElementItem(items, group, "", RvoItemType_Group, itemType,
                                             RvoGeomBcd_GlobalParams(mesh), RvoGeomBcd_SensorConfig(mesh),
                                             &mesh->ElementCounter, registered);
}

zResult finishMarkings(RvoGeomBcd* mesh) {
    TRY(RvoGeomBcd_ClearMarking(mesh));
    mesh->ElementDisplayMode = 2;
    return 1;
}

// ---- surfaces

zResult RvoGeomBcd_CreateSurfaceElement(RvoGeomBcd* mesh, RvoElementItem** item, void*, z32s command) {
    CHECK(mesh);
    if (!item) return zFailure_BadArgument;
    zArrayList* const elements = RvoGeomBcd_ElementMap(mesh);
    if (!elements) return 0;
    TRY(RvoElementMapIO_ClearNewItemMap(mesh->ElementMapIO.get()));
    TRY(addNewItem(mesh, elements, &mesh->SurfaceElement, RvoItemType_Surface, command));
    if (!mesh->SurfaceElement) return 1;
    TRY(RvoElementItem_SetEditItemValue(mesh->SurfaceElement, editSlotExtraParams, RvoEditSlot_Offered));
    zResult status = 1;
    if (command == RvoCommand_SurfaceFromMark) status = RvoGeomBcd_CreateMaskBorder(mesh);
    if (command == RvoCommand_SurfaceFromPoints) status = RvoGeomBcd_CreateSurfaceFromPoint(mesh);
    RvoElementItem* const surface = std::exchange(mesh->SurfaceElement, nullptr);
    if (status == 1)
        mesh->NewElement = *item = surface;
    else // nothing was selected
        TRY(RvoElementItem_SetItemUsed(surface, 0));
    return status;
}

// ---- what the host accepts

zResult RvoGeomBcd_AddNewElementMap(RvoGeomBcd* mesh) {
    CHECK(mesh);
    TRY(RvoElementMapIO_AddNewElementMap(mesh->ElementMapIO.get()));
    constexpr z32s newItems = 2, elementMap = 1;
    if (mesh->ElementDisplayMode == newItems) mesh->ElementDisplayMode = elementMap;
    return 1;
}

zResult RvoGeomBcd_AddSurfaceElement(RvoGeomBcd* mesh, z32s command) {
    CHECK(mesh);
    RvoElementItem* const surface = surfaceInTheMaking(mesh);
    if (!surface) return 1;
    TRY(RvoElementItem_SetCommand(surface, command));
    TRY(RvoGeomBcd_AddNewElementMap(mesh));
    mesh->SurfaceElement = nullptr;
    return 1;
}

static zResult acceptItems(RvoGeomBcd* mesh, z32s command, z64s least) {
    CHECK(mesh);
    const Items<RvoElementItem*> items = itemsOf<RvoElementItem*>(RvoGeomBcd_NewElementMap(mesh));
    if (items.count < least) return 1;
    constexpr z32s commandsPerType = 500;
    for (RvoElementItem* item : items)
        if (item && item->block.Type == command / commandsPerType)
            TRY(RvoElementItem_SetCommand(item, command));
    return RvoGeomBcd_AddNewElementMap(mesh);
}

zResult RvoGeomBcd_AddGroupElement(RvoGeomBcd* mesh, z32s command) { return acceptItems(mesh, command, 2); }
zResult RvoGeomBcd_AddSingleElement(RvoGeomBcd* mesh, z32s command) { return acceptItems(mesh, command, 1); }
