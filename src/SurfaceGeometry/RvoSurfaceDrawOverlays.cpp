// The picture as a whole, and what lies over the surface: elements, sensors, axes and the user's markings.
#include "SurfaceGeometry/RvoSurfaceDraw.x.h"

#include "Calibration/RvoSensorConfig.h"
#include "Display/RvoDisplay.h"
#include "ElementTree/RVOElement.h"
#include "InfoManage/RvoElementMapIO.h"
#include "Platform/Numbers.h"

#include <numbers>

RvoTransform3D RvoSurfaceDraw::toPixels(const RvoTransform3D& toScreen) const {
    const auto& m = toScreen;
    const z64f unit = frame.scale.z;
    return {m.r00 / zoom, m.r01 / zoom, m.r02 / zoom, m.tx / zoom + viewWidth / 2,
            m.r10 / zoom, m.r11 / zoom, m.r12 / zoom, m.ty / zoom + viewHeight / 2,
            m.r20 / unit, m.r21 / unit, m.r22 / unit, m.tz / unit};
}

// ---- markings

namespace {

constexpr z32u penColour = 0x0000FF; // blue

// Draws lines that are three pixels wide and stay off the picture's border.
class Pen {
public:
    Pen(Map<z8u> picture, const RvoTransform3D& toPixels)
        : picture_(picture), width_(picture.columns / 3), toPixels_(toPixels) {}

    void moveTo(zPoint3d64f point) { last_ = pointToOuter(toPixels_, point); }
    void lineTo(zPoint3d64f point) {
        const zPoint3d64f from = last_, to = last_ = pointToOuter(toPixels_, point);
        const z64f dx = to.x - from.x, dy = to.y - from.y;
        if (std::abs(dy) > std::abs(dx))
            forPixels(from.y, to.y, picture_.rows,
                      [&](z64s y) { dot(from.x + (z64f(y) - from.y) * dx / dy, z64f(y)); });
        else
            forPixels(from.x, to.x, width_, [&](z64s x) {
                dot(z64f(x), dx != 0 ? from.y + (z64f(x) - from.x) * dy / dx : from.y);
            });
    }

private:
    template <class Work> static void forPixels(z64f from, z64f to, z64s size, Work&& work) {
        const z64s first = std::max(roundInt32(std::min(from, to)), 2);
        const z64s last = std::min<z64s>(roundInt32(std::max(from, to)), size - 3);
        for (z64s i = first; i <= last; ++i) work(i);
    }
    void dot(z64f x, z64f y) const {
        const z64s column = roundInt32(x), row = roundInt32(y);
        if (column < 2 || row < 2 || column > width_ - 3 || row > picture_.rows - 3) return;
        for (z64s j = row - 1; j <= row + 1; ++j)
            for (z64s i = column - 1; i <= column + 1; ++i) putColour(&picture_.at(j, 3 * i), penColour);
    }

    Map<z8u> picture_;
    z64s width_;
    RvoTransform3D toPixels_;
    zPoint3d64f last_ = {};
};

void draw(const Marking& marking, Map<z8u> picture, const RvoTransform3D& toPixels) {
    if (marking.type == RvoItemType_Point) {
        constexpr z64f arm = 5;
        Pen pen(picture, unitTransform);
        const zPoint3d64f middle = originOf(toPixels);
        for (const zPoint3d64f& half : {zPoint3d64f{arm, 0, 0}, {0, arm, 0}}) {
            pen.moveTo(middle - half);
            pen.lineTo(middle + half);
        }
        return;
    }
    Pen pen(picture, toPixels);
    const z64f scale = lengthOf({toPixels.r00, toPixels.r01, toPixels.r02}); // pixels a millimetre
    const z64f a = marking.size.x / 2, b = marking.size.y / 2, c = marking.size.z / 2;
    constexpr z64f smallest = 1; // half of it, in pixels
    if (marking.type == RvoItemType_Line) {
        if (c * scale < smallest) return;
        pen.moveTo({0, 0, -c});
        pen.lineTo({0, 0, c});
        return;
    }
    if (a * scale < smallest || b * scale < smallest) return;
    if (marking.type == RvoItemType_Rectangle) {
        pen.moveTo({-a, -b, 0});
        for (const zPoint3d64f& corner : {zPoint3d64f{a, -b, 0}, {a, b, 0}, {-a, b, 0}, {-a, -b, 0}})
            pen.lineTo(corner);
    } else if (marking.type == RvoItemType_Contour) {
        const auto points = itemsOf<zPoint3d32f>(marking.points);
        if (points.count) pen.moveTo(toDouble(points[0]));
        for (const zPoint3d32f& point : points) pen.lineTo(toDouble(point));
    } else {
        const z32s segments = std::clamp(toInt32(3 * b * scale), 36, 10000);
        pen.moveTo({a, 0, 0});
        for (z32s i = 1; i <= segments; ++i) {
            const z64f angle = 2 * std::numbers::pi * i / segments;
            pen.lineTo({a * std::cos(angle), b * std::sin(angle), 0});
        }
    }
}

}

zResult RvoSurfaceDraw_DrawMarkings(RvoSurfaceDraw* view) {
    CHECK(view);
    if (!view->isReady()) return 1;
    for (const Marking& marking : view->markings) {
        const RvoTransform3D toPixels = view->toPixels(view->worldToScreen() * marking.transform);
        draw(marking, mapOf<z8u>(view->picture), toPixels);
    }
    return 1;
}

// ---- elements, sensors and axes

static constexpr z64f pointSize = 3; // pixels
static constexpr z64f opacity = 0.12;

zResult RvoSurfaceDraw_DrawElementItems(RvoSurfaceDraw* view) {
    CHECK(view);
    if (!view->isReady() || !view->element) return 1;
    // The group may have been deleted since.
    bool exists = false;
    for (const RvoElementItem* item :
         itemsOf<RvoElementItem*>(RvoElementMapIO_ElementMap(RvoElement_ElementMapIO(view->element))))
        exists |= item == view->activeItem;
    if (!exists) view->activeItem = nullptr;
    const zArrayList* const items = view->activeItem ? RvoElementItem_RefTab(view->activeItem) : nullptr;
    if (zArrayList_Count(items) == 0) return 1;
    const RvoTransform3D toPixels = view->toPixels(view->worldToScreen());
    const zPoint3d64f scale = {view->zoom, view->zoom, view->frame.scale.z};
    return RvoDisplay_DrawElements(items, view->displayMap, view->picture, &toPixels, &scale, pointSize,
                                   opacity, view->hasAxis, 0);
}

zResult RvoSurfaceDraw_DrawCoordinateAxes(RvoSurfaceDraw* view) {
    CHECK(view);
    if (!view->isReady()) return 1;
    constexpr z64f length = 65;
    constexpr z32u allAxes = 7;
    const RvoTransform3D toScreen = view->worldToScreen();
    const zPoint3d64f scale = {view->zoom, view->zoom, view->frame.scale.z};
    return RvoDisplay_DrawCoordinate(mapOf<RvoDisplayMapRecord>(view->displayMap).data,
                                     mapOf<z8u>(view->picture).data, view->viewWidth, view->viewHeight,
                                     &toScreen, &scale, length, pointSize, allAxes, 1, 1);
}

zResult RvoSurfaceDraw_DrawSensors(RvoSurfaceDraw* view) {
    CHECK(view);
    if (!view->isReady() || !view->element) return 1;
    RvoGlobalParams* const params = RvoElement_GlobalParams(view->element);
    RvoSensorConfig* const config = RvoElement_SensorConfig(view->element);
    const z32s shown = RvoGlobalParams_SensorDisplayMode(params); // a bit for each sensor; -1: none
    if (shown <= 0 || !config) return 1;
    const RvoTransform3D toPixels = view->toPixels(view->worldToScreen());
    const z64f depthFactor = view->zoom / view->frame.scale.z;
    z32s pickIndex = 500;
    for (z32s s = 0; s < std::min(RvoGlobalParams_SensorCount(params), 16); ++s) {
        if (RvoSensorConfig_SensorType(config, s) <= 0 || !(shown >> s & 1)) continue;
        const zPoint3d64f size = RvoSensorConfig_SensorDimension(config, s);
        const z64f side = size.y / 2 - RvoSensorConfig_SensorLaserPlaneX(config, s);
        const z64f above = RvoSensorConfig_SensorClearanceDistance(config, s) +
                           RvoSensorConfig_SensorZRange(config, s) / 2 + size.z / 2;
        RvoTransform3D field = RvoSensorConfig_SensorDisplayTransformMatrix(config, s);
        const zPoint3d64f origin =
            originOf(field) + originOf(RvoSensorConfig_SensorAxisPosition(config, s, 0));
        field = transformOf(axisX(field), axisY(field), axisZ(field), origin);
        const z64f sideways = RvoSensorConfig_SensorXReversed(config, s) ? -side : side;
        const RvoTransform3D housing =
            toPixels * transformOf(axisX(field), axisY(field), axisZ(field),
                                   origin + sideways * axisY(field) + above * axisZ(field));
        TRY(RvoDisplay_DrawPolygonBox(view->displayMap, view->picture, config, s, &housing, depthFactor,
                                      pickIndex++));
        const RvoTransform3D fieldToPixels = toPixels * field;
        TRY(RvoDisplay_DrawMeasuringField(view->displayMap, view->picture, config, s, &fieldToPixels,
                                          depthFactor, opacity, pickIndex++));
    }
    return 1;
}

static zResult drawBorder(RvoSurfaceDraw* view) {
    const Map<z8u> picture = mapOf<z8u>(view->picture);
    const z64s rowSize = picture.columns;
    zMemSet(picture.row(0), 255, z64u(rowSize));
    zMemSet(picture.row(picture.rows - 1), 255, z64u(rowSize));
    for (z64s y = 0; y < picture.rows; ++y) {
        putColour(picture.row(y), 0xFFFFFF);
        putColour(picture.row(y) + rowSize - 3, 0xFFFFFF);
    }
    return 1;
}

// ---- the picture

zResult RvoSurfaceDraw_UpdateBmp(RvoSurfaceDraw* view) {
    CHECK(view);
    TRY(view->refresh());
    if (!view->isReady()) return 1;
    using Step = zResult (*)(RvoSurfaceDraw*);
    constexpr Step none = nullptr;
    constexpr Step views[][3] = {
        {drawTopView, none, none},
        {drawSpaceView, RvoSurfaceDraw_DrawCoordinateAxes, none},
        {drawSensorView, RvoSurfaceDraw_DrawSensors, RvoSurfaceDraw_DrawCoordinateAxes}};
    constexpr Step overlays[] = {RvoSurfaceDraw_DrawElementItems, RvoSurfaceDraw_DrawMarkings, drawBorder};
    // What can't be drawn doesn't keep the rest from being seen.
    zResult status = 1;
    const auto run = [&](Step step) {
        const zResult result = step ? step(view) : 1;
        if (status == 1) status = result;
    };
    for (const Step step : views[z32s(view->kind)]) run(step);
    for (const Step step : overlays) run(step);
    return status;
}
