// What the mouse does in a view: moving, turning, marking and painting.
#include "SurfaceGeometry/MapView/RvoSurfaceDraw.x.h"

#include "InfoManage/Items/RvoElementItem.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/Geometry/RvoGeomMath.h"

// ---- draw modes

namespace {

// Those that act at once and lead back to the mode of the view.
struct Command {
    z32s mode;
    zResult (*run)(RvoSurfaceDraw* view);
};
zResult doNothing(RvoSurfaceDraw*) { return 1; }
zResult fit(RvoSurfaceDraw* view) {
    RvoSurfaceDraw_RestoreDrawMode(view);
    return RvoSurfaceDraw_Resize(view, 1);
}
zResult toggleIntensity(RvoSurfaceDraw* view) {
    view->showIntensity = !view->showIntensity;
    return 1;
}
constexpr Command commands[] = {{RvoSurfaceDrawMode_Fit, fit},
                                {RvoSurfaceDrawMode_Nothing, doNothing},
                                {RvoSurfaceDrawMode_UseMarkings, RvoSurfaceDraw_UseMarkings},
                                {RvoSurfaceDrawMode_ToggleIntensity, toggleIntensity},
                                {RvoSurfaceDrawMode_SetReference, RvoSurfaceDraw_SetAsReference},
                                {RvoSurfaceDrawMode_RemoveReference, RvoSurfaceDraw_RemoveReference}};

// What a release with the left button marks.
constexpr struct {
    z32s mode;
    z16s type;
} markingModes[] = {{RvoSurfaceDrawMode_Line, RvoItemType_Line},
                    {RvoSurfaceDrawMode_Rectangle, RvoItemType_Rectangle},
                    {RvoSurfaceDrawMode_Circle, RvoItemType_Circle},
                    {RvoSurfaceDrawMode_Ellipse, RvoItemType_Ellipse}};
z16s markingOf(z32s mode) {
    for (const auto& marking : markingModes)
        if (marking.mode == mode) return marking.type;
    return 0;
}

constexpr z32s brushCount = 8;
bool isBrush(z32s mode) {
    return mode >= RvoSurfaceDrawMode_Brush && mode < RvoSurfaceDrawMode_Brush + brushCount;
}

ViewKind kindOf(z32s mode) {
    if (mode == RvoSurfaceDrawMode_Space) return ViewKind::Space;
    return mode == RvoSurfaceDrawMode_Sensor ? ViewKind::Sensor : ViewKind::Top;
}

}

zResult RvoSurfaceDraw_UseMarkings(RvoSurfaceDraw* view) {
    CHECK(view);
    return 1;
}

zResult RvoSurfaceDraw_RestoreDrawMode(RvoSurfaceDraw* view) {
    CHECK(view);
    constexpr z32s modes[] = {RvoSurfaceDrawMode_Top, RvoSurfaceDrawMode_Space, RvoSurfaceDrawMode_Sensor};
    view->drawMode = modes[z32s(view->kind)];
    return 1;
}

z32s RvoSurfaceDraw_SetDrawMode(RvoSurfaceDraw* view, z32s mode) {
    CHECK(view);
    if (mode == view->drawMode || mode == RvoSurfaceDrawMode_Keep) return view->drawMode;
    for (const Command& command : commands)
        if (command.mode == mode) {
            TRY(command.run(view));
            TRY(RvoSurfaceDraw_RestoreDrawMode(view));
            return view->drawMode;
        }
    if (mode == RvoSurfaceDrawMode_ClearMarkings) {
        TRY(RvoSurfaceDraw_ClearMarkings(view));
        return view->drawMode = mode;
    }

    const ViewKind kind = kindOf(mode);
    const bool isKnown =
        kind != ViewKind::Top || markingOf(mode) || isBrush(mode) || mode == RvoSurfaceDrawMode_Polygon;
    view->drawMode = isKnown ? mode : RvoSurfaceDrawMode_Top;
    if (isBrush(mode)) view->brush = mode - RvoSurfaceDrawMode_Brush;
    if (kind != view->kind) {
        view->kind = kind;
        TRY(RvoSurfaceDraw_Resize(view, 1));
    }
    return view->drawMode;
}

// ---- moving and turning

namespace {

constexpr z32s leftButton = 1, rightButton = 2, tiltButton = 4, spinButton = 5;

// The angle by which a drag turns the picture about its middle, in the direction from x to y.
z64f turnOf(const RvoSurfaceDraw* view, zPoint32s to) {
    const z32s dx = to.x - view->mouse.x, dy = to.y - view->mouse.y;
    const z32s x = (to.x + view->mouse.x) / 2 - view->viewWidth / 2;
    const z32s y = (to.y + view->mouse.y) / 2 - view->viewHeight / 2;
    const z64f distance = std::hypot(x, y);
    if (distance == 0) return 0;
    if (std::abs(dx) > std::abs(dy)) return RvoGeomMath_Atan2(dx, distance) * (y > 0 ? -1 : 1);
    return RvoGeomMath_Atan2(dy, distance) * (x < 0 ? -1 : 1);
}

// The motion of the surface that a drag in space stands for.
RvoTransform3D motionOf(const RvoSurfaceDraw* view, zPoint32s to) {
    const z32s dx = to.x - view->mouse.x, dy = to.y - view->mouse.y;
    const z64f radius = std::hypot(view->viewWidth, view->viewHeight) / 5;
    const z64f length = std::hypot(dx, dy);
    if (view->buttons == leftButton && length > 0)
        return RvoGeomCommon_RotationAroundAxis({-dy / length, dx / length, 0},
                                                RvoGeomMath_Atan2(length, radius));
    if (view->buttons == rightButton) return {1, 0, 0, dx * view->zoom, 0, 1, 0, dy * view->zoom, 0, 0, 1, 0};
    if (view->buttons == tiltButton)
        return std::abs(dx) > std::abs(dy) ? aboutY(RvoGeomMath_Atan2(dx, radius))
                                           : aboutX(-RvoGeomMath_Atan2(dy, radius));
    return view->buttons == spinButton ? aboutZ(turnOf(view, to)) : unitTransform;
}

zResult drag(RvoSurfaceDraw* view, zPoint32s to) {
    const z32s dx = to.x - view->mouse.x, dy = to.y - view->mouse.y;
    if (isBrush(view->drawMode))
        return RvoSurfaceDraw_PaintBrush(view, view->mouse.x, view->mouse.y, to.x, to.y,
                                         view->buttons == leftButton);
    if (view->drawMode == RvoSurfaceDrawMode_Top) {
        if (view->buttons == leftButton) return RvoSurfaceDraw_SetZoomScaleXY(view, dx, dy, 1);
        if (view->buttons != rightButton) return 1;
        view->angle -= turnOf(view, to) * degreesPerRadian;
        return RvoSurfaceDraw_UpdateViewMatrix(view);
    }
    if (view->drawMode != RvoSurfaceDrawMode_Space && view->drawMode != RvoSurfaceDrawMode_Sensor) return 1;
    const RvoTransform3D motion = motionOf(view, to);
    if (view->buttons == rightButton) TRY(RvoSurfaceDraw_SetZoomScaleXY(view, dx, dy, 1));
    return RvoGeomCommon_AddTransMatrix(&view->spaceMatrix, motion);
}

}

zResult RvoSurfaceDraw_SetMouseDown(RvoSurfaceDraw* view, z32s x, z32s y, z32s buttons) {
    CHECK(view);
    view->press = view->mouse = {x, y};
    view->buttons = buttons;
    view->isPressed = true;
    if (view->drawMode != RvoSurfaceDrawMode_Polygon || zArrayList_Count(view->polygon) > 0) return 1;
    const zPoint3d32s first = {x, y, 0};
    return zArrayList_Add(view->polygon, &first);
}

zResult RvoSurfaceDraw_SetMouseMove(RvoSurfaceDraw* view, z32s x, z32s y) {
    CHECK(view);
    view->cursor = RvoSurfaceDraw_PixelToWorld(view, x, y, 0);
    const zResult status = view->isPressed ? drag(view, {x, y}) : 1;
    view->mouse = {x, y};
    return status;
}

z32s RvoSurfaceDraw_SetMouseUp(RvoSurfaceDraw* view, z32s x, z32s y) {
    CHECK(view);
    view->mouse = {x, y};
    const bool isRight = view->buttons == rightButton;
    if (const z16s type = markingOf(view->drawMode)) {
        TRY(RvoSurfaceDraw_AddMarking(view, type, isRight));
    } else if (view->drawMode == RvoSurfaceDrawMode_Polygon) {
        const zPoint3d32s next = {x, y, 0};
        if (view->buttons == leftButton) TRY(zArrayList_Add(view->polygon, &next));
        if (isRight) TRY(RvoSurfaceDraw_AddMarking(view, RvoItemType_Contour, 0));
    }
    view->isPressed = false;
    return view->changeMode;
}

zResult RvoSurfaceDraw_SetMouseWheel(RvoSurfaceDraw* view, z32s, z32s, z16s delta) {
    CHECK(view);
    return RvoSurfaceDraw_SetZoomScaleXY(view, 0, 0, delta > 0 ? 1.05 : 0.95);
}

zResult RvoSurfaceDraw_ResetChangeMode(RvoSurfaceDraw* view) {
    CHECK(view);
    view->changeMode = 1;
    return 1;
}

// ---- markings

namespace {

// What a gesture draws on the screen.
struct Gesture {
    zPoint32s middle;
    zPoint3d64f size; // millimetres
    RvoTransform3D turn = unitTransform;
};

zPoint32s between(zPoint32s a, zPoint32s b) { return {(a.x + b.x) / 2, (a.y + b.y) / 2}; }

// False when there is nothing to mark.
bool readGesture(const RvoSurfaceDraw* view, z32s type, Gesture& gesture) {
    const zPoint32s from = view->press, to = view->mouse;
    const z64f width = std::abs(to.x - from.x) * view->zoom, height = std::abs(to.y - from.y) * view->zoom;
    gesture.middle = between(from, to);
    switch (type) {
    case RvoItemType_Point: {
        const z64f size = std::max(view->frame.scale.x, view->frame.scale.y);
        gesture.middle = to;
        gesture.size = {size, size, size};
        return true;
    }
    case RvoItemType_Line: {
        const z64f length = std::hypot(width, height);
        if (length == 0) return false;
        const zPoint3d64f along = {(to.x - from.x) * view->zoom / length,
                                   (to.y - from.y) * view->zoom / length, 0};
        gesture.size = {0, 0, length};
        gesture.turn = transformOf({0, 0, 1}, {along.y, -along.x, 0}, along);
        return true;
    }
    case RvoItemType_Circle: {
        const z64f diameter = 2 * std::hypot((to.x - from.x) / 2, (to.y - from.y) / 2) * view->zoom;
        gesture.size = {diameter, diameter, 0};
        return diameter > 0;
    }
    case RvoItemType_Ellipse:
    case RvoItemType_Rectangle:
        gesture.size = {width, height, 0};
        return width > 0 && height > 0;
    default:
        return false;
    }
}

// From the marking's axes, which are those of the screen, to the world.
zResult addMarking(RvoSurfaceDraw* view, z32s type, const Gesture& gesture, Owned<zArrayList>& points) {
    RvoTransform3D transform = view->frame.transform * view->screenToMap() * gesture.turn;
    const zPoint3d64f origin = RvoSurfaceDraw_PixelToWorld(view, gesture.middle.x, gesture.middle.y, 1);
    transform = transformOf(axisX(transform), axisY(transform), axisZ(transform), origin);
    TRY(view->markings.add({transform, gesture.size, points, type}));
    points.release();
    return 1;
}

zResult addPolygon(RvoSurfaceDraw* view) {
    const auto corners = itemsOf<zPoint3d32s>(view->polygon.get());
    if (corners.count < 3) return 1;
    zPoint32s low = {corners[0].x, corners[0].y}, high = low;
    for (const zPoint3d32s& corner : corners) {
        low = {std::min(low.x, corner.x), std::min(low.y, corner.y)};
        high = {std::max(high.x, corner.x), std::max(high.y, corner.y)};
    }
    if (low.x == high.x || low.y == high.y) return zArrayList_Clear(view->polygon);

    const Gesture gesture = {between(low, high),
                             {(high.x - low.x) * view->zoom, (high.y - low.y) * view->zoom, 0}};
    Owned<zArrayList> points;
    TRY(makeList<zPoint3d32f>(points, corners.count + 1));
    const auto addPoint = [&](const zPoint3d32s& corner) {
        const zPoint3d32f point = {z32f((corner.x - gesture.middle.x) * view->zoom),
                                   z32f((corner.y - gesture.middle.y) * view->zoom), z32f(corner.z)};
        return zArrayList_Add(points, &point);
    };
    for (const zPoint3d32s& corner : corners) TRY(addPoint(corner));
    if (view->drawMode == RvoSurfaceDrawMode_Polygon) TRY(addPoint(corners[0]));
    TRY(addMarking(view, RvoItemType_Contour, gesture, points));
    return zArrayList_Clear(view->polygon);
}

}

zResult RvoSurfaceDraw_AddMarking(RvoSurfaceDraw* view, z16s type, z32s remove) {
    CHECK(view);
    if (remove) {
        view->markings.removeLast();
        return 1;
    }
    if (type == RvoItemType_Contour) return addPolygon(view);
    Gesture gesture;
    Owned<zArrayList> points;
    return readGesture(view, type, gesture) ? addMarking(view, type, gesture, points) : 1;
}

zResult RvoSurfaceDraw_ClearMarkings(RvoSurfaceDraw* view) {
    CHECK(view);
    view->markings.clear();
    TRY(view->refresh());
    if (!view->status) return 1;
    for (z16s& mask : itemsOf<z16s>(view->frame.mask))
        if (mask > 0) mask = 1;
    return 1;
}

// ---- the brush, which marks the samples that its pixels show

namespace {

// Half the width of each row, from the middle one down.
constexpr z8s brushRows[brushCount][17] = {
    {2, 2, 1},
    {4, 4, 3, 3, 1},
    {6, 6, 5, 5, 4, 3, 1},
    {8, 8, 8, 7, 7, 6, 5, 4, 2},
    {10, 10, 10, 9, 9, 9, 8, 7, 6, 5, 2},
    {12, 12, 12, 11, 11, 11, 10, 10, 9, 8, 7, 5, 2},
    {14, 14, 14, 13, 13, 13, 12, 12, 11, 11, 10, 9, 7, 5, 2},
    {16, 16, 16, 16, 15, 15, 15, 14, 14, 13, 13, 12, 11, 10, 8, 6, 3},
};
constexpr z32s heightOf(z32s brush) { return 2 * (brush + 1); }

// The samples that pixels of the view from above cover: on a fine map more than the one that they show.
class PixelSamples {
public:
    explicit PixelSamples(const RvoSurfaceDraw* view) : mask_(FrameMaps(view->frame).mask) {
        const RvoTransform3D& turn = view->topMatrix;
        halfWidth_ = (std::abs(turn.r00) + std::abs(turn.r01)) * view->zoom / view->frame.scale.x / 2;
        halfHeight_ = (std::abs(turn.r10) + std::abs(turn.r11)) * view->zoom / view->frame.scale.y / 2;
    }
    void mark(SeenPoint shown, z16s value) const {
        if (shown.sample < 0) return;
        const z64s row = shown.sample / mask_.columns, column = shown.sample % mask_.columns;
        const Range rows = around(row, z64f(shown.below) / SeenPoint::steps, halfHeight_, mask_.rows);
        const Range columns = around(column, z64f(shown.right) / SeenPoint::steps, halfWidth_, mask_.columns);
        for (z64s y = rows.first; y <= rows.last; ++y)
            for (z64s x = columns.first; x <= columns.last; ++x)
                if (mask_.at(y, x) > 0) mask_.at(y, x) = value;
    }

private:
    struct Range {
        z64s first, last;
    };
    // Has at least the sample itself.
    static Range around(z64s sample, z64f beyond, z64f half, z64s count) {
        const z64f middle = z64f(sample) + beyond;
        return {std::clamp<z64s>(z64s(std::ceil(middle - half)), 0, sample),
                std::clamp<z64s>(z64s(middle + half), sample, count - 1)};
    }

    Map<z16s> mask_;
    z64f halfWidth_, halfHeight_;
};

}

zResult RvoSurfaceDraw_PaintBrush(RvoSurfaceDraw* view, z32s x0, z32s y0, z32s x1, z32s y1, z32s mark) {
    CHECK(view);
    TRY(view->refresh());
    if (view->kind != ViewKind::Top || !view->isReady()) return 1;
    TRY(RvoSurfaceDraw_UpdatePixelMap(view));
    const Map<SeenPoint> seen = mapOf<SeenPoint>(view->seenPoints);
    const PixelSamples samples(view);
    const z32s height = heightOf(view->brush);

    const z64f dx = z64f(x1) - x0, dy = z64f(y1) - y0;
    const z32s steps = roundInt32(std::hypot(dx, dy) + 1);
    for (z32s i = 0; i <= steps; ++i) {
        const z64s x = roundInt32(x0 + i * dx / steps), y = roundInt32(y0 + i * dy / steps);
        for (z64s row = std::max<z64s>(y - height, 0); row <= std::min(y + height, seen.rows - 1); ++row) {
            const z64s half = brushRows[view->brush][std::abs(row - y)];
            for (z64s column = std::max<z64s>(x - half, 0); column <= std::min(x + half, seen.columns - 1);
                 ++column)
                samples.mark(seen.at(row, column), mark ? brushMark : z16s(1));
        }
    }
    return 1;
}
