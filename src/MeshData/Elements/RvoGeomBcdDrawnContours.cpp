// Contours that the user can edit: from marked circles, ellipses, rectangles and polygons, or, when nothing
// is marked, from the active element. Points at their corners or along their rim shape them.
#include "InfoManage/Items/ContourItem.h"
#include "InfoManage/Items/DrawnPointItem.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "MeshData/Elements/RvoGeomBcdAdders.x.h"
#include "MeshData/Elements/RvoGeomBcdCreate.h"
#include "ProfileGeometry/RvoDrawingContour.h"

#include <cmath>

namespace {

using Marking = RvoGeomBcdMarking;

zResult addContour(RvoGeomBcd* mesh, RvoElementItem** contour, z32s command, zPoint3d64f size) {
    TRY(addNewItem(mesh, RvoGeomBcd_NewElementMap(mesh), contour, RvoItemType_Contour, command));
    constexpr z64f stepsInDiagonal = 600;
    if (!*contour) return 0;
    contourItem::step.in((*contour)->block) = std::hypot(size.x, size.y) / stepsInDiagonal;
    return 1;
}

// A point at a place in the plane of the frame.
zResult addPoint(RvoGeomBcd* mesh, RvoElementItem* contour, const RvoTransform3D& frame, z32s command, z64f x,
                 z64f y) {
    RvoElementItem* item;
    TRY(addNewItem(mesh, RvoGeomBcd_NewElementMap(mesh), &item, RvoItemType_Point, command));
    Marking marking;
    marking.frame = withOrigin(unitTransform, pointToOuter(frame, {x, y, 0}));
    TRY(placeNewItem(item, contour, &marking));
    drawnPoint::x.in(item->block) = x;
    drawnPoint::y.in(item->block) = y;
    return 1;
}

zResult addOutline(RvoGeomBcd* mesh, RvoElementItem* contour, const RvoTransform3D& frame, z32s itemType,
                   zPoint3d64f size) {
    const z64f x = size.x / 2, y = size.y / 2;
    const auto add = [&](z32s command, z64f atX, z64f atY) {
        return addPoint(mesh, contour, frame, command, atX, atY);
    };
    if (itemType == RvoItemType_Rectangle) {
        constexpr z32s corners[][2] = {{-1, -1}, {1, -1}, {1, 1}, {-1, 1}};
        for (const auto [right, up] : corners) TRY(add(RvoCommand_PointVertexNew, right * x, up * y));
        return DrawingContour_UpdateMarkingContour(contour);
    }
    if (!(x > 0 && y > 0)) return 1;
    constexpr z64f half = 0.70710678118654752; // sine and cosine of 45 degrees
    constexpr z64f handles[][2] = {{1, 0},  {half, half},   {0, 1},  {-half, half},
                                   {-1, 0}, {-half, -half}, {0, -1}, {half, -half}};
    for (const auto [right, up] : handles) TRY(add(RvoCommand_PointHandle, right * x, up * y));
    return DrawingContour_UpdateDrawingContour(contour, z16s(itemType));
}

zResult drawPolygon(RvoGeomBcd* mesh, const Marking& marking) {
    RvoElementItem* contour;
    TRY(addContour(mesh, &contour, marking.closed ? RvoCommand_ContourClosed : RvoCommand_ContourOpen,
                   marking.size));
    TRY(placeNewItem(contour, nullptr, &marking));
    const Items<zPoint3d32f> corners = itemsOf<zPoint3d32f>(marking.points);
    z64s count = corners.count;
    constexpr z64f same = 1e-7; // mm: the last corner may repeat the first one
    if (marking.closed && count > 0 && std::abs(corners[0].x - corners[count - 1].x) < same &&
        std::abs(corners[0].y - corners[count - 1].y) < same)
        --count;
    for (z64s i = 0; i < count; ++i)
        TRY(addPoint(mesh, contour, marking.frame, RvoCommand_PointVertexNew, corners[i].x, corners[i].y));
    return DrawingContour_UpdateMarkingContour(contour);
}

zResult draw(RvoGeomBcd* mesh, const Marking& marking) {
    if (marking.type == RvoItemType_Contour && marking.points) return drawPolygon(mesh, marking);
    if (!isShape(marking.type)) return 1;
    RvoElementItem* contour;
    TRY(addContour(mesh, &contour, RvoCommand_ContourClosed, marking.size));
    TRY(placeNewItem(contour, nullptr, &marking));
    return addOutline(mesh, contour, marking.frame, marking.type, marking.size);
}

zResult drawElement(RvoGeomBcd* mesh, const RvoElementItemParams& element) {
    RvoElementItem* contour;
    TRY(addContour(mesh, &contour, RvoCommand_ContourClosed, element.Dimension));
    TRY(RvoElementItem_SetDimension(contour, element.Dimension));
    TRY(RvoElementItem_SetCoordinate(contour, element.Coordinate));
    return addOutline(mesh, contour, RvoGeomCommon_Transform3d(element.Coordinate), element.Type,
                      element.Dimension);
}

}

zResult RvoGeomBcd_Create2DDrawContourElements(RvoGeomBcd* mesh) {
    CHECK(mesh);
    TRY(RvoElementMapIO_ClearNewItemMap(mesh->ElementMapIO.get()));
    const Items<Marking> markings = itemsOf<Marking>(mesh->Marking.get());
    for (const Marking& marking : markings) TRY(draw(mesh, marking));
    const RvoElementItem* const active = mesh->ActiveElement;
    if (markings.count == 0 && active && isShape(active->block.Type)) TRY(drawElement(mesh, active->block));
    return finishMarkings(mesh);
}
