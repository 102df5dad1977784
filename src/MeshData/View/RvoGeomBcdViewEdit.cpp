// Changes elements with the mouse: the active one by a window over it, seen along one of its axes, and the
// control points of drawn contours.
#include "InfoManage/Items/ContourItem.h"
#include "MeasureFeature/ItemPlaces.h"
#include "MeshData/View/RvoGeomBcdView.x.h"
#include "Platform/Numbers.h"
#include "ProfileGeometry/RvoDrawingContour.h"

#include <cstring>

// ---- the edit window

namespace {

// From the frame that the edit view shows to the element's, looking along its z, y or x axis.
constexpr RvoTransform3D frameSeen(z32s drawMode) {
    // Both matrices are pure rotations; the minus sign keeps them right-handed, so rigidInverse
    // undoes them. Along y the view's y lies on the element's z, along x the view's x does, and
    // viewSizes must pair its axes the same way.
    switch (drawMode) {
    case RvoBcdDrawMode_EditAlongY:
        return {1, 0, 0, 0, 0, 0, 1, 0, 0, -1, 0, 0};
    case RvoBcdDrawMode_EditAlongX:
        return {0, 0, 1, 0, 0, 1, 0, 0, -1, 0, 0, 0};
    }
    return unitTransform;
}

// Hosts that don't show the view need no picture.
zResult redraw(RvoGeomBcd* mesh) { return mesh->ViewBmp.get() ? RvoGeomBcd_UpdateViewBmp(mesh) : 1; }

// The element's sizes along the view's axes; null without an edit view.
struct ViewSizes {
    z64f *x = nullptr, *y = nullptr, *z = nullptr;
    explicit operator bool() const { return x != nullptr; }
};
// The pointers lead into EditDimension itself, so writing through them changes the edited size.
// They are set all together or not at all, which is why testing x is enough.
ViewSizes viewSizes(RvoGeomBcd* mesh) {
    zPoint3d64f& size = mesh->EditDimension;
    switch (mesh->DrawMode) {
    case RvoBcdDrawMode_EditAlongZ:
        return {&size.x, &size.y, &size.z};
    case RvoBcdDrawMode_EditAlongY:
        return {&size.x, &size.z, &size.y};
    case RvoBcdDrawMode_EditAlongX:
        return {&size.z, &size.y, &size.x};
    }
    return {};
}

// Where the view shows the edited element; mm.
zPoint3d64f placeInView(const RvoGeomBcd* mesh) {
    return pointToOuter(mesh->ViewTransform, originOf(mesh->EditTransform));
}

}

void placeEditWindow(RvoGeomBcd* mesh) {
    const ViewSizes size = viewSizes(mesh);
    if (!size) return;
    const zPoint3d64f scale = mesh->ViewScale, place = placeInView(mesh);
    // Dividing by ViewScale turns mm into pixels, counted from the view's middle. With 300
    // columns, 0.01 mm per pixel, a place of 0 and a size of 0.2 mm, x is 150, a is 10 and the
    // window spans 140 to 160. takeWindow reverses this and has to stay in step.
    const z64f x = mesh->ViewWidth / 2 + place.x / scale.x, y = mesh->ViewHeight / 2 + place.y / scale.y;
    const z64f a = *size.x / 2 / scale.x, b = *size.y / 2 / scale.y, c = *size.z / 2 / scale.z;
    const z64f box[] = {x - a, y - b, -c, x + a, y + b, c};
    // The window keeps its fractions, because takeWindow reads the size back from it; only the box
    // is rounded to whole pixels.
    const z64f window[] = {x - a, y - b, x + a, y + b};
    std::transform(box, box + 6, mesh->EditBox, roundInt32);
    std::transform(window, window + 4, mesh->EditWindow, [](z64f value) { return z32f(value); });
}

// Needs an active element. It overwrites the window and its angle, so a drag not yet taken over by
// takeWindow is lost.
void loadEdit(RvoGeomBcd* mesh) {
    RvoElementItem* const element = mesh->ActiveElement;
    mesh->EditTransform = RvoGeomCommon_Transform3d(shownPlaceOf(*element));
    mesh->EditDimension = RvoElementItem_Dimension(element);
    mesh->EditElementType = z16s(RvoElementItem_Type(element));
    mesh->EditHandleSize = 6;
    mesh->EditWindowAngle = 0;
    mesh->EditWindowChanged = 1;
    mesh->HasRotationCenter = 1;
    mesh->RotationCenter = originOf(mesh->EditTransform);
    // This puts the element's origin at the view's origin with the chosen axis along the line of
    // sight. It has to follow EditTransform and precede placeInView and placeEditWindow, which
    // both read the new ViewTransform.
    if (isEditing(mesh)) mesh->ViewTransform = rigidInverse(mesh->EditTransform * frameSeen(mesh->DrawMode));
    mesh->RotationCenterView = placeInView(mesh);
    placeEditWindow(mesh);
}

// Compares the element with the copy made by loadEdit and reloads if either pose or size differs
// in any bit. Without this a drag would start from a place the element has already left.
void followEdited(RvoGeomBcd* mesh) {
    if (!isEditing(mesh)) return;
    const RvoTransform3D pose = RvoGeomCommon_Transform3d(shownPlaceOf(*mesh->ActiveElement));
    const zPoint3d64f size = RvoElementItem_Dimension(mesh->ActiveElement);
    if (std::memcmp(&pose, &mesh->EditTransform, sizeof pose) != 0 ||
        std::memcmp(&size, &mesh->EditDimension, sizeof size) != 0)
        loadEdit(mesh);
}

zResult RvoGeomBcd_UpdateEditWindow(RvoGeomBcd* mesh) {
    CHECK(mesh);
    if (mesh->ActiveElement) loadEdit(mesh);
    return redraw(mesh);
}

// A nonzero load demands an active element and lets go of the held handle; with zero the handle
// stays and a missing element is no failure.
zResult RvoGeomBcd_SetupActiveElementView(RvoGeomBcd* mesh, z32s load) {
    CHECK(mesh);
    if (load && !mesh->ActiveElement) return zFailure_NoInput;
    if (load) mesh->EditHandle = RvoBcdHandle_None;
    return RvoGeomBcd_UpdateEditWindow(mesh);
}

namespace {

// Turns the window with the handle beside it, to 30 degrees at most.
void turnWindow(RvoGeomBcd* mesh, z32s column, z32s row, z32s dx, z32s dy) {
    const auto& [left, top, right, bottom] = mesh->EditWindow;
    const z64f u = column - (z64f(left) + right) / 2, v = row - (z64f(top) + bottom) / 2;
    const z64f radius = std::hypot(u, v), most = std::acos(-1.0) / 6;
    if (!(radius > 0)) return;
    // The larger part of the mouse's step decides alone, dy on a tie. Held 100 pixels right of the
    // middle and moved by dy = 10, the handle gives atan(10 / 100) / 2, about 2.9 degrees; held on
    // the left, the same step turns the other way.
    const bool isAcross = std::abs(z64f(dy)) < std::abs(z64f(dx));
    const z64f turn = std::atan2(isAcross ? dx : dy, radius) / 2;
    const bool isNegative = isAcross ? v >= 0 : u <= 0;
    mesh->EditWindowAngle = std::clamp(mesh->EditWindowAngle + (isNegative ? -turn : turn), -most, most);
}

}

zResult RvoGeomBcd_SetLocalCoordinate(RvoGeomBcd* mesh, z32s column, z32s row, z32s dx, z32s dy) {
    CHECK(mesh);
    followEdited(mesh);
    const z32s handle = mesh->EditHandle;
    // Dragging outside the window turns the view and leaves the element alone; this is the one
    // handle that redraws here.
    if (handle == RvoBcdHandle_Outside) {
        mesh->EditWindowChanged = 0;
        TRY(RvoGeomBcd_ModifyViewOrientation(mesh, column, row, dx, -z64f(dy), RvoBcdViewStep_Turn));
        return redraw(mesh);
    }
    if (handle < 0 || handle > RvoBcdHandle_Outside) return 1;
    mesh->EditWindowChanged = 1;
    if (handle == RvoBcdHandle_Turn) {
        turnWindow(mesh, column, row, dx, dy);
        return 1;
    }
    // Handles 1 to 9 form a grid of three columns and three rows. Handle 6 gives x = 2 and y = 1,
    // so the right edge moves alone; handle 5 gives 1 and 1 and moves all four edges.
    const z32s x = (handle - 1) % 3, y = (handle - 1) / 3; // 0 the lower end, 2 the upper one
    const bool isInside = x == 1 && y == 1;
    // The window is turned about its middle, whose own place isn't.
    const zPoint3d64f way = {z64f(dx), z64f(dy), 0},
                      step = isInside ? way : vectorToInner(aboutZ(mesh->EditWindowAngle), way);
    // The edges are stored unturned, so a step for them is first turned back by the window's
    // angle: at 30 degrees, 10 pixels to the right move the right edge by 8.66. Edges may cross,
    // as takeWindow uses absolute lengths.
    auto& [left, top, right, bottom] = mesh->EditWindow;
    if (x == 0 || isInside) left += z32f(step.x);
    if (x == 2 || isInside) right += z32f(step.x);
    if (y == 0 || isInside) top += z32f(step.y);
    if (y == 2 || isInside) bottom += z32f(step.y);
    return 1;
}

namespace {

// The edited element takes the window's size, place and turn.
zResult takeWindow(RvoGeomBcd* mesh) {
    const ViewSizes size = viewSizes(mesh);
    if (!size) return 1;
    const auto& [left, top, right, bottom] = mesh->EditWindow;
    const zPoint3d64f scale = mesh->ViewScale, before = placeInView(mesh);
    const z64f width = std::abs(z64f(right) - left) * scale.x,
               height = std::abs(z64f(bottom) - top) * scale.y;
    *size.x = width;
    *size.y = height;
    // This is the same size that was just written through the view's axes. A round element must
    // keep equal sizes: a sphere seen 4 by 6 becomes 5 in all three, while a cylinder seen from
    // the side takes x and y from the extent across its z.
    zPoint3d64f& all = mesh->EditDimension;
    const z32s type = mesh->EditElementType, mode = mesh->DrawMode;
    if (type == RvoItemType_Sphere)
        all.x = all.y = all.z = (width + height) / 2;
    else if (type == RvoItemType_Circle || type == RvoItemType_Cylinder) // their z is a length
        all.x = all.y = mode == RvoBcdDrawMode_EditAlongZ   ? (width + height) / 2
                        : mode == RvoBcdDrawMode_EditAlongY ? width
                                                            : height;

    RvoTransform3D window = aboutZ(mesh->EditWindowAngle);
    // The shift is how far the window's middle has moved from the element's former place, in mm.
    // With 300 columns and 0.01 mm per pixel, a middle at 160 and a former place of 0 give 0.1 mm.
    window.tx = ((z64f(left) + right) / 2 - mesh->ViewWidth / 2) * scale.x - before.x;
    window.ty = ((z64f(top) + bottom) / 2 - mesh->ViewHeight / 2) * scale.y - before.y;
    // Read from the right, the product goes from the element's axes to the view's, turns and
    // shifts there, and comes back. An untouched window thus yields the old pose.
    const RvoTransform3D seen = frameSeen(mode),
                         pose = mesh->EditTransform * seen * window * rigidInverse(seen);
    TRY(RvoElementItem_SetCoordinate(mesh->ActiveElement, coordinateShownAt(*mesh->ActiveElement, pose)));
    return RvoElementItem_SetDimension(mesh->ActiveElement, all);
}

}

zResult RvoGeomBcd_UpdateActiveElement(RvoGeomBcd* mesh) {
    CHECK(mesh);
    if (!mesh->ActiveElement) return zFailure_NoInput;
    // If the element was changed elsewhere, this resets the window first, so that takeWindow
    // doesn't write an outdated place over the new one.
    followEdited(mesh);
    if (mesh->EditHandle >= RvoBcdHandle_Turn && mesh->EditHandle < RvoBcdHandle_Outside)
        TRY(takeWindow(mesh));
    // Reloading sets the angle to zero and lays the window around the new pose, so the same drag
    // can't be applied twice.
    return RvoGeomBcd_UpdateEditWindow(mesh);
}

// ---- the view's pose

zResult RvoGeomBcd_GetLocalCoordinate(RvoCoordinate* coordinate, RvoGeomBcd* mesh, z32s direct) {
    CHECK(mesh);
    if (!coordinate) return zFailure_BadArgument;
    const RvoTransform3D& view = mesh->ViewTransform;
    *coordinate = RvoGeomCommon_SetCoordinateUseMode(direct ? view : rigidInverse(view), 0);
    return 1;
}

zResult RvoGeomBcd_SetElementCoordinate(RvoGeomBcd* mesh) {
    CHECK(mesh);
    RvoElementItem* const element = mesh->ActiveElement;
    if (!mesh->ViewCoordinate || !element) return 1;
    const zPoint3d64f size = RvoElementItem_Dimension(element);
    // Written as a negation so that NaN sizes are turned away as well as zero and negative ones.
    if (!(size.x > 0 && size.y > 0)) return 1;
    mesh->ViewTransform = rigidInverse(RvoGeomCommon_Transform3d(shownPlaceOf(*element)));
    const z64f margin = 1.2, pixel = mesh->Params.LateralScale;
    // The tighter direction decides, so the whole element fits. For 0.99 by 0.39 mm, a pixel of
    // 0.01 and a view of 500 by 400, the ratios are 0.002 and 0.001, and the scale becomes 0.0024
    // mm per pixel.
    const z64f scale =
        margin * std::max((size.x + pixel) / mesh->ViewWidth, (size.y + pixel) / mesh->ViewHeight);
    mesh->ViewScale = {scale, scale, scale / 1000};
    mesh->HasRotationCenter = 0;
    return 1;
}

// Measures the vertices along the x and y axes of the given pose, then moves its origin to their
// middle within its plane; the axes stay. Vertices from -1 to 3 in x give a middle of 1 and a size
// of 4.8. Without vertices both outputs keep their values, and size->z is never written.
zResult RvoGeomBcd_SetPlaneDimension(RvoGeomBcd* mesh, RvoTransform3D* pose, zPoint3d64f* size) {
    CHECK(mesh);
    if (!pose || !size) return zFailure_BadArgument;
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    if (vertices.count == 0) return 1;
    constexpr z64f most = std::numeric_limits<z64f>::max();
    z64f left = most, right = -most, top = most, bottom = -most;
    for (const zPoint3d32f& vertex : vertices) {
        const zPoint3d64f p = pointToInner(*pose, toDouble(vertex));
        left = std::min(left, p.x);
        right = std::max(right, p.x);
        top = std::min(top, p.y);
        bottom = std::max(bottom, p.y);
    }
    *pose = withOrigin(*pose, pointToOuter(*pose, {(left + right) / 2, (top + bottom) / 2, 0}));
    const z64f margin = 1.2;
    size->x = (right - left) * margin;
    size->y = (bottom - top) * margin;
    return 1;
}

// ---- control points of drawn contours

zResult RvoGeomBcd_FindElement(RvoGeomBcd* mesh, z32s x, z32s y) {
    CHECK(mesh);
    mesh->ActiveElement = nullptr;
    mesh->ElementDisplayMode = 1;
    TRY(RvoGeomBcd_ClearSelectedItems(mesh));
    RvoElementMapIO* const store = RvoGeomBcd_ElementMapIO(mesh);
    if (!store) return 1;
    if (RvoElementItem* element = elementAt(mesh, x, y)) {
        // Only commands in this range make an element active, so the test depends on the order of
        // the enum's values. For anything else the store is told that nothing is active.
        const z32s command = RvoElementItem_Command(element);
        if (command >= RvoCommand_PointVertexNew && command <= RvoCommand_PointVertexToOpen)
            mesh->ActiveElement = element;
    }
    return RvoElementMapIO_SetActiveElement(store, mesh->ActiveElement);
}

zResult RvoGeomBcd_MoveElement(RvoGeomBcd* mesh, z64f x, z64f y, z64f dx, z64f dy, z32s step) {
    CHECK(mesh);
    if (step == RvoBcdViewStep_Move || step == RvoBcdViewStep_Zoom)
        return RvoGeomBcd_ModifyViewOrientation(mesh, x, y, dx, dy, step);
    RvoElementItem* const element = mesh->ActiveElement;
    if (step != RvoBcdViewStep_Turn || !element) return 1;
    // It stays under the mouse: in the plane of its contour, or else in that of the view.
    const RvoTransform3D& view = mesh->ViewTransform;
    // The third row of the view's rotation is its line of sight in the model's axes.
    const zPoint3d64f sight = {view.r20, view.r21, view.r22};
    zPoint3d64f way = vectorToInner(view, {dx * mesh->ViewScale.x, -dy * mesh->ViewScale.y, 0});
    if (RvoElementItem* const contour = RvoElementItem_ParentItem(element)) {
        const zPoint3d64f normal = axisZ(RvoGeomCommon_Transform3d(RvoElementItem_Coordinate(contour)));
        constexpr z64f fromTheSide = 0.02; // a cosine: the point would run 50 times as far as the mouse
        // The division below is by this cosine, so a contour seen nearly edge-on leaves the point
        // where it is.
        if (!(std::abs(dot(sight, normal)) > fromTheSide)) return 1;
        // Sliding along the line of sight doesn't change where the point appears. With normal (0,
        // 0, 1), sight (0, 0.6, 0.8) and way (0, 0.8, -0.6), the result is (0, 1.25, 0), which
        // lies in the contour's plane.
        way = way - dot(way, normal) / dot(sight, normal) * sight;
    }
    RvoCoordinate place = RvoElementItem_Coordinate(element);
    place.X += way.x;
    place.Y += way.y;
    place.Z += way.z;
    return RvoElementItem_SetCoordinate(element, place);
}

// Ends a drag whose steps MoveElement has already stored, so the mouse's place isn't needed. A
// point without a parent contour gets its command but stays active.
zResult RvoGeomBcd_CompleteElementMove(RvoGeomBcd* mesh, z32f, z32f) {
    CHECK(mesh);
    RvoElementItem* const element = mesh->ActiveElement;
    if (!element) return 1;
    TRY(RvoElementItem_SetCommand(element, RvoCommand_PointVertexNew));
    RvoElementItem* const contour = RvoElementItem_ParentItem(element);
    if (!contour) return 1;
    TRY(DrawingContour_UpdateMarkingContour(contour));
    mesh->ActiveElement = nullptr;
    RvoElementMapIO* const store = RvoGeomBcd_ElementMapIO(mesh);
    return store ? RvoElementMapIO_SetActiveElement(store, nullptr) : 1;
}

zResult RvoGeomBcd_AddControlPoint(RvoGeomBcd* mesh, z32s x, z32s y) {
    CHECK(mesh);
    if (x < 0 || y < 0 || x >= mesh->ViewWidth || y >= mesh->ViewHeight) return 1;
    constexpr z32s reach = 5;
    RvoElementItem* contour = nullptr;
    // One more than the squared distance of the farthest corner, 5 * 5 + 5 * 5 = 50, so the whole
    // square of 11 by 11 pixels counts. Of equally near contours the first one met, from the
    // lowest dy and dx, is kept.
    z32s nearest = 2 * reach * reach + 1;
    for (z32s dy = -reach; dy <= reach; ++dy)
        for (z32s dx = -reach; dx <= reach; ++dx) {
            if (dx * dx + dy * dy >= nearest) continue;
            RvoElementItem* const element = elementAt(mesh, x + dx, y + dy);
            if (!element || !contourItem::isDrawn(RvoElementItem_Command(element))) continue;
            nearest = dx * dx + dy * dy;
            contour = element;
        }
    if (!contour) return 1;
    // The pixel is projected along the line of sight onto the contour's plane and expressed in the
    // contour's own axes, where x and y are enough to place the point.
    const RvoTransform3D frame = RvoGeomCommon_Transform3d(RvoElementItem_Coordinate(contour));
    const zPoint3d64f place =
        pointToInner(frame, seenOnPlane(mesh, mesh->ViewTransform, x, y, originOf(frame), axisZ(frame)));
    if (!std::isfinite(place.x) || !std::isfinite(place.y)) return 1; // seen from the side
    return DrawingContour_AddContourPoint(mesh, contour, place.x, place.y);
}
