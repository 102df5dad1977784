#include "Display/ContourView/RvoContourCad2D.x.h"

#include "ElementTree/RVOElement.h"
#include "InfoManage/Items/RvoElementMapIO.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "MeshData/RvoGeomBcd.h"

#include <algorithm>

DEFINE_CLASS(RvoContourCad2D)

zResult RvoContourCad2D_Construct(RvoContourCad2D** view, zAlloc* allocator) {
    return construct(view, allocator, [](RvoContourCad2D& made) -> zResult {
        TRY(RvoContourDrawing_Construct(made.drawing.out(), nullptr));
        TRY(makeList<RvoCad2DMarkPoint>(made.marks));
        TRY(makeList<RvoElementItem*>(made.selection));
        TRY(RvoContourDrawing_SetMarkPoint(made.drawing, made.marks));
        TRY(RvoContourDrawing_SetNewItemMap(made.drawing, made.selection));
        made.drawing->isViews = true;
        return RvoContourDrawing_SetDrawingRange(made.drawing, made.x0, made.y0, made.x1, made.y1);
    });
}

// ---- the contour

zResult clearMarks(RvoContourCad2D* view) {
    view->picks.clear();
    return zArrayList_Clear(view->marks);
}

zArrayList* elementsOf(RvoContourCad2D* view) {
    return view->otherElements || !view->element ? view->otherElements : RvoElement_ElementMap(view->element);
}

namespace {

Items<zPoint3d32f> screenOf(RvoContourCad2D* view) { return itemsOf<zPoint3d32f>(view->screen.get()); }

z32f stateOf(const RvoProfilePoint& sample, z32s state) { return z32f(sample.segment * 100.0 + state); }

void project(RvoContourCad2D* view) {
    const PixelFrame frame = pixelFrameOf(view->drawing);
    const auto& samples = view->contour.samples;
    const auto screen = screenOf(view);
    const auto isFound = [](const RvoProfilePoint& p) { return p.segment >= 0; };
    const RvoProfilePoint* const first = std::find_if(samples.begin(), samples.end(), isFound);
    if (first == samples.end()) return;
    zPoint32f pixel = frame.toPixel({first->x, first->y});
    for (z64s i = 0; i < samples.count; ++i) {
        if (isFound(samples[i])) pixel = frame.toPixel({samples[i].x, samples[i].y});
        screen[i].x = pixel.x;
        screen[i].y = pixel.y;
    }
}

void selectNothing(RvoContourCad2D* view) {
    const auto& samples = view->contour.samples;
    const auto screen = screenOf(view);
    for (z64s i = 0; i < samples.count; ++i) screen[i].z = stateOf(samples[i], view->plainState);
}

zResult showContour(RvoContourCad2D* view, RvoElementItem* item) {
    bool isNew = false;
    TRY(view->contour.read(item, isNew));
    if (!isNew) return 1;
    TRY(clearMarks(view));
    TRY(makeArray<zPoint3d32f>(view->screen, view->contour.samples.count));
    selectNothing(view);
    project(view);
    return 1;
}

zResult showNothing(RvoContourCad2D* view) {
    view->shown = {};
    view->otherElements = nullptr;
    view->drawing->others = nullptr;
    TRY(showContour(view, nullptr));
    return showNothing(view->drawing.get());
}

}

zResult refresh(RvoContourCad2D* view) {
    if (view->shown.wasDeleted(view->element)) return showNothing(view);
    TRY(showContour(view, view->shown.in(view->element)));
    return refresh(view->drawing.get());
}

zResult RvoContourCad2D_SetElement(RvoContourCad2D* view, RvoElement* element) {
    CHECK(view);
    if (element != view->element) TRY(showNothing(view));
    view->element = element;
    TRY(RvoContourDrawing_SetElement(view->drawing, element));
    return RvoContourCad2D_SetBcdFile(view, view->mesh);
}

zResult RvoContourCad2D_SetBcdFile(RvoContourCad2D* view, RvoGeomBcd* mesh) {
    CHECK(view);
    view->mesh = mesh;
    view->followsElement = mesh && view->element && RvoElement_MeasuredBcdFile(view->element) == mesh;
    return 1;
}

zResult RvoContourCad2D_ProfileExists(RvoContourCad2D* view) {
    CHECK(view);
    if (view->followsElement) view->mesh = RvoElement_MeasuredBcdFile(view->element);
    RvoElementItem* const item = view->mesh ? RvoGeomBcd_CurrentActiveElement(view->mesh) : nullptr;
    const bool isContour = item && item->block.Type == RvoItemType_Contour && item->ProfileData &&
                           item->block.Status & RvoItemStatus_Measured &&
                           item->block.ProfileDataType == RvoItemDataType_ProfilePoint;
    if (!isContour) {
        TRY(showNothing(view));
        return 0;
    }
    view->shown.set(item, view->element);
    zArrayList* const elements = RvoGeomBcd_ElementMap(view->mesh);
    const bool areElements = view->element && RvoElement_ElementMap(view->element) == elements;
    view->otherElements = areElements ? nullptr : elements;
    view->drawing->others = view->otherElements;
    TRY(showContour(view, item));
    if (view->contour.samples.count == 0) {
        TRY(showNothing(view));
        return 0;
    }
    const zResult status = RvoContourDrawing_SetActiveItem(view->drawing, item);
    if (status < 0) return status;
    if (status == 0) TRY(showNothing(view->drawing.get())); // the contour holds something else than drawings
    TRY(RvoContourDrawing_SetFeatureMap(view->drawing, RvoGeomBcd_FeatureMap(view->mesh)));
    return view->needsZoom ? RvoContourCad2D_SetOptimalZoom(view) : 1;
}

zResult RvoContourCad2D_SetMarkIndex(RvoContourCad2D* view, z32s selected, z32s unselected) {
    CHECK(view);
    view->selectedState = selected;
    view->plainState = unselected;
    return 1;
}

RvoElementItem* RvoContourCad2D_ActiveElementItem(RvoContourCad2D* view) {
    CHECK(view);
    return refresh(view) == 1 ? view->shown.in(view->element) : nullptr;
}

// ---- the picture

namespace {

z64f widthOf(const RvoContourCad2D* view) { return std::abs(z64f(view->x1) - view->x0); }
z64f heightOf(const RvoContourCad2D* view) { return std::abs(z64f(view->y1) - view->y0); }

// After each change of the scale or of the middle.
zResult updateZoom(RvoContourCad2D* view) {
    const zPoint64f half = {std::floor(widthOf(view) / 2) / view->scale,
                            std::floor(heightOf(view) / 2) / view->scale};
    view->low = view->centre - half;
    view->high = view->centre + half;
    const zPoint32f low = toFloat(view->low), high = toFloat(view->high), centre = toFloat(view->centre);
    TRY(RvoContourDrawing_SetOffset(view->drawing, centre.x, centre.y, z32f(view->scale)));
    return RvoContourDrawing_SetZoomRange(view->drawing, low.x, low.y, high.x, high.y);
}

zPoint64f worldAt(const RvoContourCad2D* view, zPoint32s pixel) {
    return pixelFrameOf(view->drawing).toPlane(pixel.x, pixel.y);
}

bool canZoomTo(const RvoContourCad2D* view, z64f scale) {
    constexpr z64f least = 0.5, most = 1000; // times the scale that shows the whole contour
    return scale > least * view->baseScale && scale < most * view->baseScale;
}

}

zResult RvoContourCad2D_SetDrawingRange(RvoContourCad2D* view, z32s x0, z32s y0, z32s x1, z32s y1) {
    CHECK(view);
    view->x0 = x0;
    view->y0 = y0;
    view->x1 = x1;
    view->y1 = y1;
    TRY(RvoContourDrawing_SetDrawingRange(view->drawing, x0, y0, x1, y1));
    return RvoContourCad2D_SetOptimalZoom(view);
}

zResult RvoContourCad2D_SetOptimalZoom(RvoContourCad2D* view) {
    CHECK(view);
    TRY(refresh(view));
    constexpr z64f share = 0.8, least = 0.001; // of the picture; mm
    zPoint64f low = {}, high = {};
    bool isFirst = true;
    for (const RvoProfilePoint& sample : view->contour.samples) {
        if (sample.segment < 0) continue;
        const zPoint64f p = placeOf(sample);
        low = isFirst ? p : zPoint64f{std::min(low.x, p.x), std::min(low.y, p.y)};
        high = isFirst ? p : zPoint64f{std::max(high.x, p.x), std::max(high.y, p.y)};
        isFirst = false;
    }
    view->needsZoom = isFirst;
    view->centre = 0.5 * (low + high);
    view->scale = view->baseScale =
        isFirst ? 1
                : std::min(std::max(widthOf(view), 1.0) * share / (high.x - low.x + least),
                           std::max(heightOf(view), 1.0) * share / (high.y - low.y + least));
    if (!isFirst) {
        const zPoint32f first = toFloat(low), last = toFloat(high);
        TRY(RvoContourDrawing_SetWorldRange(view->drawing, first.x, first.y, last.x, last.y));
    }
    TRY(updateZoom(view));
    view->worldLow = toFloat(view->low);
    view->worldHigh = toFloat(view->high);
    return 1;
}

zResult RvoContourCad2D_ResetMask(RvoContourCad2D* view) {
    CHECK(view);
    TRY(refresh(view));
    selectNothing(view);
    return 1;
}

zArray1* RvoContourCad2D_DrawLine(RvoContourCad2D* view) {
    CHECK(view);
    if (refresh(view) != 1 || view->contour.samples.count == 0) return nullptr;
    selectNothing(view);
    const auto screen = screenOf(view);
    for (const ContourStretch& pick : view->picks)
        view->contour.forEach(pick, [&](z64s i) {
            if (i != pick.first) screen[i].z = stateOf(view->contour.samples[i], view->selectedState);
        });
    project(view);
    return view->screen;
}

zResult RvoContourCad2D_SetScaleRange(RvoContourCad2D* view) {
    CHECK(view);
    TRY(RvoGeomCommon_FitScaleRange(&view->scaleX, view->low.x, view->high.x, "mm"));
    return RvoGeomCommon_FitScaleRange(&view->scaleY, view->low.y, view->high.y, "mm");
}

DEFINE_GETTER(RvoContourCad2D, ScaleX, RvoScaleRange, scaleX);
DEFINE_GETTER(RvoContourCad2D, ScaleY, RvoScaleRange, scaleY);
DEFINE_GETTER(RvoContourCad2D, XMin, z32f, worldLow.x);
DEFINE_GETTER(RvoContourCad2D, XMax, z32f, worldHigh.x);
DEFINE_GETTER(RvoContourCad2D, YMin, z32f, worldLow.y);
DEFINE_GETTER(RvoContourCad2D, YMax, z32f, worldHigh.y);
DEFINE_GETTER(RvoContourCad2D, ContourDrawing, RvoContourDrawing*, drawing);
DEFINE_GETTER(RvoContourCad2D, DrawMode, z32s, drawMode);
DEFINE_GETTER(RvoContourCad2D, ChangeMode, z32s, changes);

zResult RvoContourCad2D_ResetChangeMode(RvoContourCad2D* view) {
    CHECK(view);
    view->changes = 1;
    return 1;
}

// ---- marks and picks

RvoCad2DMarkPoint markOf(const PlaneContour& contour, z64s sample) {
    const RvoProfilePoint& p = contour.samples[sample];
    return {p.x, p.y, p.z, p.nx, p.ny, p.nz, z32s(sample), p.segment};
}

namespace {

// At the sample that was seen nearest.
zResult addMark(RvoContourCad2D* view, zPoint32s pixel) {
    const auto screen = screenOf(view);
    const PlaneContour& contour = view->contour;
    z64s found = -1;
    z64f least = 0;
    for (z64s i = 0; i < contour.samples.count; ++i) {
        if (contour.samples[i].segment < 0) continue;
        const z64f x = z64f(screen[i].x) - pixel.x, y = z64f(screen[i].y) - pixel.y;
        if (found >= 0 && !(x * x + y * y < least)) continue;
        found = i;
        least = x * x + y * y;
    }
    if (found < 0) return 1;
    const RvoCad2DMarkPoint mark = markOf(contour, found);
    return zArrayList_Add(view->marks, &mark);
}

zResult tellNoWay(RvoContourCad2D* view) {
    RvoGlobalParams* const params = view->element ? RvoElement_GlobalParams(view->element) : nullptr;
    if (!params) return 1;
    return RvoGlobalParams_SetErrorMessage(
        params, RvoMessageKind_Warning, "Nothing was picked: no contour leads from one point to the other.");
}

// Both ways from one mark to the other: the shorter one first.
zResult pickBetween(RvoContourCad2D* view, const RvoCad2DMarkPoint& a, const RvoCad2DMarkPoint& b,
                    bool isLonger) {
    const PlaneContour& contour = view->contour;
    if (!contour.segmentOf(contour.samples[a.sample]) || !contour.segmentOf(contour.samples[b.sample]))
        return 1;
    Buffer<ContourStretch> ways[2];
    const auto [first, last] = std::minmax(a.sample, b.sample);
    for (const bool back : {false, true}) {
        const zResult status = contour.connect(back ? last : first, back ? first : last, ways[back]);
        if (status < 0) return status;
    }
    const auto countOf = [&](const Buffer<ContourStretch>& way) {
        z64s count = 0;
        for (const ContourStretch& stretch : way) contour.forEach(stretch, [&](z64s) { ++count; });
        return count;
    };
    const z64s inside = countOf(ways[0]), outside = countOf(ways[1]);
    if (inside == 0 && outside == 0) return tellNoWay(view);
    const bool takesInside = outside == 0 || (inside > 0 && (inside <= outside) != isLonger);
    for (const ContourStretch& stretch : ways[takesInside ? 0 : 1]) TRY(view->picks.append(stretch));
    return 1;
}

zResult pick(RvoContourCad2D* view, zPoint32s pixel) {
    const z64s before = zArrayList_Count(view->marks);
    TRY(addMark(view, pixel));
    const auto marks = itemsOf<RvoCad2DMarkPoint>(view->marks.get());
    if (marks.count == before) return 1;
    const RvoCad2DMarkPoint last = marks[marks.count - 1];
    if (view->drawMode == RvoDrawMode_PickSegment) {
        if (view->contour.segmentOf(view->contour.samples[last.sample]))
            TRY(view->contour.goRound(last.segment, view->picks));
        return zArrayList_Shorten(view->marks, marks.count - 1);
    }
    if (marks.count % 2 != 0) return 1;
    TRY(pickBetween(view, marks[marks.count - 2], last, view->drawMode == RvoDrawMode_PickLonger));
    return zArrayList_Shorten(view->marks, marks.count - 2);
}

// ---- the mouse

zResult zoomTo(RvoContourCad2D* view, zPoint64f middle, z64f scale) {
    if (!canZoomTo(view, scale)) return 1;
    view->centre = middle;
    view->scale = scale;
    return updateZoom(view);
}

zResult zoomToRectangle(RvoContourCad2D* view, zPoint32s corner) {
    constexpr z64f fewest = 10, least = 0.001; // pixels; mm
    const zPoint32s start = view->pressedAt;
    if (!(std::abs(z64f(corner.x) - start.x) > fewest && std::abs(z64f(corner.y) - start.y) > fewest))
        return 1;
    const zPoint64f a = worldAt(view, start), b = worldAt(view, corner);
    return zoomTo(view, 0.5 * (a + b),
                  std::min(widthOf(view) / (std::abs(b.x - a.x) + least),
                           heightOf(view) / (std::abs(b.y - a.y) + least)));
}

constexpr z32s leftButton = 1, rightButton = 2;

zResult removePick(Buffer<ContourStretch>& picks) { // the last one, with its gaps
    z64s left = std::max<z64s>(picks.size() - 1, 0);
    while (left > 0 && picks[left - 1].goesOn) --left;
    return picks.resize(left);
}

zResult releaseRight(RvoContourCad2D* view) {
    switch (view->drawMode) {
    case RvoDrawMode_Pan:
    case RvoDrawMode_Zoom:
        return RvoContourCad2D_SetOptimalZoom(view);
    case RvoDrawMode_Mark:
        return zArrayList_Shorten(view->marks, std::max<z64s>(zArrayList_Count(view->marks) - 1, 0));
    case RvoDrawMode_PickShorter:
    case RvoDrawMode_PickLonger:
    case RvoDrawMode_PickSegment:
        return removePick(view->picks);
    default:
        return 1;
    }
}

zResult releaseLeft(RvoContourCad2D* view, zPoint32s at) {
    switch (view->drawMode) {
    case RvoDrawMode_Pan:
        return 1;
    case RvoDrawMode_Zoom:
        return zoomToRectangle(view, at);
    case RvoDrawMode_Mark:
        return addMark(view, at);
    case RvoDrawMode_PickShorter:
    case RvoDrawMode_PickLonger:
    case RvoDrawMode_PickSegment:
        return pick(view, at);
    default: {
        const zResult flags = RvoContourDrawing_MouseUp(view->drawing, at.x, at.y);
        if (flags < 0) return flags;
        view->changes = flags;
        return 1;
    }
    }
}

}

zResult RvoContourCad2D_SetMouseDown(RvoContourCad2D* view, z32s x, z32s y, z32s button) {
    CHECK(view);
    view->pressedAt = view->lastAt = {x, y};
    view->button = button;
    view->isPressed = true;
    return 1;
}

zResult RvoContourCad2D_SetMouseMove(RvoContourCad2D* view, z32s x, z32s y) {
    CHECK(view);
    if (!view->isPressed || view->button != leftButton) return 1;
    if (x < view->x0 || x > view->x1 || y < view->y0 || y > view->y1) {
        view->isPressed = false;
        view->lastAt = {-1, -1};
        return 1;
    }
    const zPoint32s last = view->lastAt;
    if (last.x < view->x0 || last.x >= view->x1 || last.y < view->y0 || last.y >= view->y1) return 1;
    if (view->drawMode == RvoDrawMode_Pan) {
        view->centre = view->centre + 1 / view->scale * zPoint64f{z64f(last.x - x), z64f(y - last.y)};
        TRY(updateZoom(view));
    } else {
        TRY(RvoContourDrawing_SetCursor(view->drawing, x, y));
    }
    view->lastAt = {x, y};
    return 1;
}

zResult RvoContourCad2D_SetMouseUp(RvoContourCad2D* view, z32s x, z32s y) {
    CHECK(view);
    TRY(refresh(view));
    constexpr z32s changedView = 4;
    view->lastAt = {x, y};
    view->changes = changedView;
    if (view->isPressed && view->button == rightButton) TRY(releaseRight(view));
    if (view->isPressed && view->button == leftButton) TRY(releaseLeft(view, {x, y}));
    view->lastAt = {-1, -1};
    view->isPressed = false;
    return view->changes;
}

zResult RvoContourCad2D_SetMouseWheel(RvoContourCad2D* view, z32s x, z32s y, z16s delta) {
    CHECK(view);
    constexpr z64f step = 1.05; // times, at each notch of the wheel
    const z64f factor = delta > 0 ? step : 1 / step;
    const zPoint64f mouse = worldAt(view, {x, y});
    return zoomTo(view, mouse + 1 / factor * (view->centre - mouse), view->scale * factor);
}

// ---- the selection and the draw mode

zResult RvoContourCad2D_ClearActiveElements(RvoContourCad2D* view) {
    CHECK(view);
    TRY(refresh(view));
    TRY(zArrayList_Clear(view->selection));
    return RvoElementMapIO_ResetActiveStatus(elementsOf(view));
}

zResult RvoContourCad2D_AddActiveElements(RvoContourCad2D* view, z32s index) {
    CHECK(view);
    TRY(refresh(view));
    const auto elements = itemsOf<RvoElementItem*>(elementsOf(view));
    if (index < 0 || index >= elements.count || !elements[index]) return 1;
    TRY(RvoElementItem_SetActiveStatus(elements[index], 1));
    return zArrayList_Add(view->selection, &elements[index]);
}

zResult RvoContourCad2D_SetDrawMode(RvoContourCad2D* view, z32s mode) {
    CHECK(view);
    TRY(refresh(view));
    TRY(runConstruction(view, mode));
    RvoContourDrawing_SetDrawMode(view->drawing, mode); // a mode that doesn't fit the selection draws nothing
    view->drawMode = mode;
    return mode;
}
