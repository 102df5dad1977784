// The view's links, its selection, sizes and ranges.
#include "SurfaceGeometry/MapView/RvoSurfaceDraw.x.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "ElementTree/RVOElement.h"
#include "InfoManage/Items/RvoElementMapIO.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/Names/RVOElemUtilities.h"

DEFINE_CLASS(RvoSurfaceDraw)

zResult RvoSurfaceDraw_Construct(RvoSurfaceDraw** view, zAlloc* allocator) {
    return construct(view, allocator,
                     [](RvoSurfaceDraw& made) { return makeList<zPoint3d32s>(made.polygon); });
}

// ---- links

static zResult selectGroup(RvoSurfaceDraw* view) {
    RvoElementMapIO* const store = RvoElement_ElementMapIO(view->element);
    return RvoElementMapIO_AddSensorGroupItem(store, &view->activeItem, view->sensorIndex);
}

zResult RvoSurfaceDraw_SetElement(RvoSurfaceDraw* view, RvoElement* element) {
    CHECK(view, element);
    view->element = element;
    TRY(selectGroup(view));
    view->surface = RvoElement_SurfaceData(element);
    view->palette = RvoElement_Palette(element);
    view->givenQueue = nullptr;
    RvoSensorConfig* const config = RvoElementMapIO_SensorConfig(RvoElement_ElementMapIO(element));
    view->hasAxis = RvoSensorConfig_HasAxisUsed(config);
    return 1;
}

DEFINE_SETTER(RvoSurfaceDraw, Surface, RVOElementSurfaceData*, surface);
DEFINE_SETTER(RvoSurfaceDraw, JobQueue, RvoJobQueue*, givenQueue);
DEFINE_SETTER(RvoSurfaceDraw, Palette, RvoPalette*, palette);

// An element replaces its queue when its settings change.
RvoJobQueue* RvoSurfaceDraw::queue() const { return givenQueue ? givenQueue : RvoElement_JobQueue(element); }

// ---- selection

namespace {

enum class Index { Sensor, Frame };

// The first selection shows its maps even if it changes nothing.
zResult select(RvoSurfaceDraw* view, z32s& index, z32s value) {
    if (view->isSelected && index == value) return 1;
    view->isSelected = true;
    index = value;
    if (view->element) TRY(selectGroup(view));
    return RvoSurfaceDraw_Setup(view, 1);
}

}

zResult RvoSurfaceDraw_SetSensorIndex(RvoSurfaceDraw* view, z32s sensor) {
    CHECK(view);
    return select(view, view->sensorIndex, sensor);
}
zResult RvoSurfaceDraw_SetFrameIndex(RvoSurfaceDraw* view, z32s frame) {
    CHECK(view);
    return select(view, view->frameIndex, frame);
}

zResult RvoSurfaceDraw_Setup(RvoSurfaceDraw* view, z32s reset) {
    CHECK(view);
    dropMaps(view->frame);
    RvoGeomCommon_SetEmptySensorFrameBaseParams(&view->frame);
    view->status = 0;
    view->scan = 0;
    view->isResetDue |= reset != 0;
    if (!view->surface) return 1;
    const SelectionKept kept(view->surface);
    if (view->frameIndex < 0)
        TRY(RVOElementSurfaceData_CreateOutputBaseParams(view->surface, &view->frame, 0, view->frameIndex));
    else
        TRY(RVOElementSurfaceData_GetSensorFrameBaseParams(view->surface, &view->frame, view->sensorIndex,
                                                           view->frameIndex));
    if (!view->takeMaps()) return view->picture ? zArray2_Zero(view->picture) : 1; // of another sensor
    view->unitX = RVOElementSurfaceData_UnitX(view->surface);
    view->unitY = RVOElementSurfaceData_UnitY(view->surface);
    view->unitZ = RVOElementSurfaceData_UnitZ(view->surface);
    return view->fitToSize();
}

// True when there are maps; the range is due when their size is new.
bool RvoSurfaceDraw::takeMaps() {
    const FrameMaps maps(frame);
    status = bool(maps);
    isResetDue |= maps.heights.rows != rows || maps.heights.columns != columns;
    rows = maps.heights.rows;
    columns = maps.heights.columns;
    RvoSurfaceDraw_UpdateViewMatrix(this);
    return status != 0;
}

zResult RvoSurfaceDraw::refresh() {
    if (!status || frameIndex < 0) return 1; // maps of outputs are the view's own
    const SelectionKept kept(surface);
    dropMaps(frame);
    TRY(RVOElementSurfaceData_GetSensorFrameBaseParams(surface, &frame, sensorIndex, frameIndex));
    return takeMaps() && isResetDue ? fitToSize() : 1;
}

// ---- sizes

zResult RvoSurfaceDraw_SetViewSize(RvoSurfaceDraw* view, z32s width, z32s height) {
    CHECK(view);
    view->viewWidth = width;
    view->viewHeight = height;
    return 1;
}

zResult RvoSurfaceDraw_SetScaleSize(RvoSurfaceDraw* view, z32s width, z32s height) {
    CHECK(view);
    view->scaleWidth = width;
    view->scaleHeight = height;
    return view->palette ? RvoSurfaceDraw_UpdateScaleArray(view) : 1;
}

zResult RvoSurfaceDraw_Resize(RvoSurfaceDraw* view, z32s reset) {
    CHECK(view);
    view->isResetDue |= reset != 0;
    if (!view->status) return RvoSurfaceDraw_Setup(view, reset);
    TRY(view->refresh());
    return view->fitToSize();
}

zResult RvoSurfaceDraw::fitToSize() {
    if (!status || viewWidth < smallestView || viewHeight < smallestView) return 1;
    if (isResetDue) TRY(RvoSurfaceDraw_UpdateDataRange(this));
    TRY(RvoSurfaceDraw_AllocateBuffers(this));
    return RvoSurfaceDraw_UpdateScaleArray(this);
}

zResult RvoSurfaceDraw_AllocateBuffers(RvoSurfaceDraw* view) {
    CHECK(view);
    const z32s width = view->viewWidth, height = view->viewHeight;
    if (!view->status || std::min(width, height) < RvoSurfaceDraw::smallestView) return 1;
    TRY(fitMap<z8u>(view->picture, height, 3 * z64s(width)));
    return fitMap<RvoDisplayMapRecord>(view->displayMap, height, width);
}

bool RvoSurfaceDraw::isReady() const {
    return status && palette && picture && displayMap && zArray_Length(displayMap, 0) == viewHeight &&
           zArray_Length(displayMap, 1) == viewWidth && zArray_Length(picture, 0) == viewHeight &&
           zArray_Length(picture, 1) == 3 * z64s(viewWidth);
}

zResult RvoSurfaceDraw_Sleep(RvoSurfaceDraw* view) {
    CHECK(view);
    view->status = 0;
    view->displayMap.reset();
    view->seenPoints.reset();
    return 1;
}

zArray2* RvoSurfaceDraw_BmpArray(RvoSurfaceDraw* view) {
    CHECK(view);
    RvoSurfaceDraw_UpdateBmp(view);
    return view->picture;
}

zResult RvoSurfaceDraw_UpdateScaleArray(RvoSurfaceDraw* view) {
    CHECK(view);
    const z64s width = view->scaleWidth, height = view->scaleHeight;
    if (!view->palette || width < 1 || height < 1) return 1;
    TRY(fitMap<z8u>(view->scaleBar, height, 3 * width));
    const z8u* const colours = mapOf<z8u>(RvoPalette_RgbArray(view->palette, paletteDepth)).data;
    const Map<z8u> bar = mapOf<z8u>(view->scaleBar);
    for (z64s y = 0; y < height; ++y) {
        const z8u* const colour = colours + y * (paletteEntries - 1) / height * 3;
        for (z64s x = 0; x < width; ++x) {
            const bool isBorder = x == 0 || y == 0 || x == width - 1 || y == height - 1;
            for (z64s i = 0; i < 3; ++i) bar.at(y, 3 * x + i) = isBorder ? 255 : colour[i];
        }
    }
    return 1;
}

// ---- ranges

zResult RvoSurfaceDraw_ResetDataRange(RvoSurfaceDraw* view) {
    CHECK(view);
    if (!view->status) return 1;
    const zPoint3d64f scale = view->frame.scale, offset = view->frame.offset;
    const z64f sizeX = z64f(view->columns) * scale.x, sizeY = z64f(view->rows) * scale.y;
    view->centerX = offset.x + sizeX / 2;
    view->centerY = offset.y + sizeY / 2;
    view->panX = view->panY = view->angle = 0;
    view->zoom = std::max(sizeX / std::max(view->viewWidth, 1), sizeY / std::max(view->viewHeight, 1));
    const auto moved = [](z64f x, z64f y, z64f z) {
        return RvoTransform3D{1, 0, 0, x, 0, 1, 0, y, 0, 0, 1, z};
    };
    view->spaceMatrix = view->kind == ViewKind::Sensor ? view->frame.transform * moved(0, 0, -offset.z)
                                                       : moved(-view->centerX, -view->centerY, -offset.z);
    TRY(RvoSurfaceDraw_SetZoomScaleXY(view, 0, 0, 1));
    TRY(RvoSurfaceDraw_SetRangeZ(view, view->display.low * scale.z + offset.z,
                                 view->display.high * scale.z + offset.z));
    view->isRangeAutomatic = true;
    return 1;
}

zResult RvoSurfaceDraw_SetRangeZ(RvoSurfaceDraw* view, z64f low, z64f high) {
    CHECK(view);
    const auto heightOf = [&](z64f z) {
        return roundInt32((z - view->frame.offset.z) / view->frame.scale.z);
    };
    view->low.z = low;
    view->high.z = high;
    view->colours = {heightOf(low), heightOf(high)};
    view->isRangeAutomatic = false;
    return 1;
}

void RvoSurfaceDraw::takeRange(ShownHeights drawn) {
    if (!isRangeAutomatic || drawn.high <= drawn.low) return;
    low.z = drawn.low * frame.scale.z + frame.offset.z;
    high.z = drawn.high * frame.scale.z + frame.offset.z;
    colours = drawn;
}

static void updateWindow(RvoSurfaceDraw* view, z64f x, z64f y) {
    const z64f halfX = (view->viewWidth / 2) * view->zoom, halfY = (view->viewHeight / 2) * view->zoom;
    view->low = {x - halfX, y - halfY, view->low.z};
    view->high = {x + halfX, y + halfY, view->high.z};
}

zResult RvoSurfaceDraw_SetZoomScaleXY(RvoSurfaceDraw* view, z32s dx, z32s dy, z64f factor) {
    CHECK(view);
    // A sample is at most 200 pixels wide, and a pixel at most 50 samples.
    const auto [finer, coarser] = std::minmax({view->frame.scale.x, view->frame.scale.y});
    view->zoom = std::min(std::max(view->zoom * factor, 0.005 * finer), 50 * coarser);

    const zPoint3d64f step = {dx * view->zoom, dy * view->zoom, 0};
    const zPoint3d64f mapStep = vectorToOuter(view->topMatrix, step);
    view->centerX -= mapStep.x;
    view->centerY -= mapStep.y;
    view->panX -= step.x;
    view->panY -= step.y;
    updateWindow(view, view->panX, view->panY);
    return RvoSurfaceDraw_UpdateViewMatrix(view);
}

zResult RvoSurfaceDraw_ChangeCenter(RvoSurfaceDraw* view, z64f, z64f) {
    CHECK(view);
    updateWindow(view, view->centerX, view->centerY);
    return 1;
}

zResult RvoSurfaceDraw_UpdateViewMatrix(RvoSurfaceDraw* view) {
    CHECK(view);
    view->topMatrix = aboutZ(view->angle * radiansPerDegree);
    view->topMatrix.tx = view->centerX;
    view->topMatrix.ty = view->centerY;
    view->topMatrix.tz = view->frame.offset.z;
    return 1;
}

zResult RvoSurfaceDraw_SetScaleRange(RvoSurfaceDraw* view) {
    CHECK(view);
    const auto fit = [](RvoScaleRange& range, z64f low, z64f high, z32s unit) {
        return RvoGeomCommon_FitScaleRange(&range, low, high, RVOElemUtilities_FeatureUnitLabel(unit));
    };
    TRY(fit(view->scaleRangeX, view->low.x, view->high.x, view->unitX));
    TRY(fit(view->scaleRangeY, view->low.y, view->high.y, view->unitY));
    return fit(view->scaleRangeZ, view->low.z, view->high.z, view->unitZ);
}

// ---- references

zResult RvoSurfaceDraw_SetAsReference(RvoSurfaceDraw* view) {
    CHECK(view);
    return RvoGlobalParams_AddReferenceSensorFrame(RvoElement_GlobalParams(view->element), view->sensorIndex,
                                                   view->frameIndex);
}
zResult RvoSurfaceDraw_RemoveReference(RvoSurfaceDraw* view) {
    CHECK(view);
    return RvoGlobalParams_RemoveReferenceSensorFrame(RvoElement_GlobalParams(view->element),
                                                      view->sensorIndex, view->frameIndex);
}

Items<RvoSensorFrameBaseParams> RvoSurfaceDraw::references() const {
    RvoGlobalParams* const params = element ? RvoElement_GlobalParams(element) : nullptr;
    return itemsOf<RvoSensorFrameBaseParams>(params ? RvoGlobalParams_ReferenceSensorFrame(params) : nullptr);
}

zResult RvoSurfaceDraw_CheckReferenceExists(RvoSurfaceDraw* view) {
    CHECK(view);
    if (!view->element || !view->surface || view->frameIndex < 0) return 0;
    const SelectionKept kept(view->surface);
    zResult exists = 0;
    for (RvoSensorFrameBaseParams& record : view->references()) {
        if (view->isShown(record)) continue;
        dropMaps(record);
        TRY(RVOElementSurfaceData_GetSensorFrameBaseParams(view->surface, &record, record.sensorIndex,
                                                           record.frameIndex));
        if (FrameMaps(record)) exists = 1;
    }
    return exists;
}

// ---- the sensor

namespace {

constexpr z32s takePose = 18, mirrorY = 53, mirrorX = 59, mirrorZ = 60;

}

zResult RvoSurfaceDraw_SetSensorConfig(RvoSurfaceDraw* view, z32s command) {
    CHECK(view);
    if (!view->surface) return 1;
    TRY(RVOElementSurfaceData_SetSensorIndex(view->surface, view->sensorIndex));
    if (command != takePose)
        return RVOElementSurfaceData_ChangeSensorReverse(view->surface, command, view->sensorIndex);
    if (view->kind == ViewKind::Top) return 1;
    TRY(RVOElementSurfaceData_UpdateSensorPose(view->surface, view->spaceMatrix, view->sensorIndex));
    return view->refresh();
}

z32s RvoSurfaceDraw_SensorConfig(RvoSurfaceDraw* view, z32s command) {
    CHECK(view);
    RvoSensorConfig* const config = RVOElementSurfaceData_RvoSensorConfig(view->surface);
    if (command == mirrorY) return RvoSensorConfig_SensorYReversed(config, view->sensorIndex);
    if (command == mirrorX) return RvoSensorConfig_SensorXReversed(config, view->sensorIndex);
    return command == mirrorZ ? RvoSensorConfig_SensorZReversed(config, view->sensorIndex) : 0;
}

// ---- what is shown

DEFINE_GETTER(RvoSurfaceDraw, ScaleArray, zArray2*, scaleBar);
DEFINE_GETTER(RvoSurfaceDraw, MinX, z64f, low.x);
DEFINE_GETTER(RvoSurfaceDraw, MaxX, z64f, high.x);
DEFINE_GETTER(RvoSurfaceDraw, MinY, z64f, low.y);
DEFINE_GETTER(RvoSurfaceDraw, MaxY, z64f, high.y);
DEFINE_GETTER(RvoSurfaceDraw, MinZ, z64f, low.z);
DEFINE_GETTER(RvoSurfaceDraw, MaxZ, z64f, high.z);
DEFINE_GETTER(RvoSurfaceDraw, ScaleRangeX, RvoScaleRange, scaleRangeX);
DEFINE_GETTER(RvoSurfaceDraw, ScaleRangeY, RvoScaleRange, scaleRangeY);
DEFINE_GETTER(RvoSurfaceDraw, ScaleRangeZ, RvoScaleRange, scaleRangeZ);
DEFINE_GETTER(RvoSurfaceDraw, Status, z32s, status);
DEFINE_GETTER(RvoSurfaceDraw, ActiveItem, RvoElementItem*, activeItem);
DEFINE_GETTER(RvoSurfaceDraw, ValidPointCount, z32s, validPointCount);
DEFINE_GETTER(RvoSurfaceDraw, DrawMode, z32s, drawMode);
DEFINE_GETTER(RvoSurfaceDraw, ChangeMode, z32s, changeMode);
DEFINE_GETTER(RvoSurfaceDraw, SurfacePosition, zPoint3d64f, cursor);
DEFINE_GETTER(RvoSurfaceDraw, Polygon, zArrayList*, polygon);

const char* RvoSurfaceDraw_Label(RvoSurfaceDraw* view) {
    return view && view->status ? RVOElementSurfaceData_Label(view->surface) : "";
}

z32s RvoSurfaceDraw_ImageSizeX(RvoSurfaceDraw* view) {
    CHECK(view);
    return view->refresh() == 1 && view->status ? z32s(view->columns) : 0;
}
z32s RvoSurfaceDraw_ImageSizeY(RvoSurfaceDraw* view) {
    CHECK(view);
    return view->refresh() == 1 && view->status ? z32s(view->rows) : 0;
}

z64f RvoSurfaceDraw_ZoomValue(RvoSurfaceDraw* view) {
    CHECK(view);
    return 1 / (std::abs(view->zoom) + 1e-9);
}

z32s RvoSurfaceDraw::bandCount() const {
    RvoJobQueue* const workers = queue();
    return workers ? z32s(std::clamp<z64s>(RvoJobQueue_ThreadCount(workers), 1, mostBands)) : 1;
}
