#include "OutputManage/RvoTransOutMap.h"

#include "DataManage/Strays.h"
#include "InfoManage/Items/RegionItem.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "OutputManage/TurnedSurface.x.h"
#include "Platform/Class.h"

#include <algorithm>

struct RvoTransOutMap : zObject {
    RvoTransform3D transformation = unitTransform;
    bool isSet = false;
    z32s projectionMode = 0;
    z32s outputMode = 0; // of the last slot that the last run looked at
};
DEFINE_CLASS(RvoTransOutMap)

zResult RvoTransOutMap_Construct(RvoTransOutMap** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}

zResult RvoTransOutMap_SetTransformation(RvoTransOutMap* tool, const RvoTransform3D& transformation) {
    CHECK(tool);
    tool->transformation = transformation;
    tool->isSet = true;
    return 1;
}

DEFINE_SETTER(RvoTransOutMap, ProjectionMode, z32s, projectionMode);

namespace {

// The frame of the outputs. The pose of the surface data's item is one in the job's coordinates, which may
// lie turned over the maps.
RvoTransform3D outputFrame(const RvoTransOutMap* tool, RVOElementSurfaceData* surface, bool useItem) {
    if (tool->isSet) return tool->transformation;
    const z32s last = tool->outputMode;
    const bool follows = useItem || last == RvoSurfaceOutputType_Transformed ||
                         last == RvoSurfaceOutputType_Processed || last == RvoSurfaceOutputType_PointCloud;
    RvoElementItem* item = surface->TransItem;
    if (!follows || !item || !RvoElementItem_IsMeasured(item)) return unitTransform;
    const RvoTransform3D& grid = surface->RotationTrans;
    return rigidInverse(grid) * RvoGeomCommon_Transform3d(RvoElementItem_Coordinate(item)) * grid;
}

// ---- regions

struct Band {
    z64s first, end;

    // In pixels, of a length around a centre.
    Band(z64f centre, z64f length, z64f offset, z64f scale)
        : first(roundInt32((centre - length / 2 - offset) / scale)),
          end(first + roundInt32(length / scale)) {}
};

// 0 when less than two pixels are left.
zBool limit(const Band& band, z64s size, z64s& first, z64s& end) {
    z32s start = z32s(band.first), stop = z32s(std::min(band.end, size));
    const zBool isLarge = RvoGeomCommon_CheckRangeLimit(z32s(size), &start, &stop);
    first = start;
    end = stop;
    return isLarge;
}

// Limits the window and takes the mask from the heights above and below the region.
zResult applyRegion(RVOElementSurfaceData* surface, RvoElementItem* region, MapWindow& window) {
    const RvoSurfaceDataFrame& frame = surface->frame();
    const zPoint3d64f centre = positionOf(RvoElementItem_Coordinate(region));
    const zPoint3d64f size = RvoElementItem_Dimension(region), offset = frame.Offset - surface->Anchor;
    const bool fitsX = limit({centre.x, size.x, offset.x, frame.Scale.x}, window.x1, window.x0, window.x1);
    const bool fitsY = limit({centre.y, size.y, offset.y, frame.Scale.y}, window.y1, window.y0, window.y1);
    if (!fitsX || !fitsY) return 0;

    const Band heights(centre.z, size.z, offset.z, frame.Scale.z);
    const auto map = mapOf<z32s>(frame.HeightMap);
    const auto mask = mapOf<z16s>(frame.MaskMap);
    return runInBands(surface->JobQueue, map.rows, [&](z64s begin, z64s end) -> zResult {
        for (z64s i = begin * map.columns; i < end * map.columns; ++i) {
            const bool isInside = map.data[i] >= heights.first && map.data[i] <= heights.end;
            mask.data[i] = isInside ? mask.data[i] : z16s(0);
        }
        return 1;
    });
}

// ---- outputs

zResult giveOutput(RVOElementSurfaceData* surface, z32s slot, Owned<zArray2>& map, Owned<zArray2>& intensity,
                   zPoint3d64f scale, zPoint3d64f offset) {
    const zPoint3d64f range = {z64f(zArray_Length(map, 1)) * scale.x, z64f(zArray_Length(map, 0)) * scale.y,
                               65535 * scale.z};
    if (intensity) TRY(RVOElementSurfaceData_SetIntensityUsed(surface, 1));
    TRY(RVOElementSurfaceData_SetSurfaceOutputMap(surface, map.release(), slot));
    TRY(RVOElementSurfaceData_SetIntensityOutputMap(surface, intensity.release(), slot));
    TRY(RVOElementSurfaceData_SetOutputScale(surface, scale, slot));
    TRY(RVOElementSurfaceData_SetOutputOffset(surface, offset, slot));
    return RVOElementSurfaceData_SetOutputRange(surface, range, slot);
}

// A frame that isn't turned moves only the offset.
zResult outputWindow(RVOElementSurfaceData* surface, const MapWindow& window, zPoint3d64f origin, z32s slot) {
    constexpr z64s smallest = 4;
    const RvoSurfaceDataFrame& frame = surface->frame();
    const auto heights = mapOf<z32s>(frame.HeightMap);
    const auto mask = mapOf<z16s>(frame.MaskMap);
    const auto grey = mapOf<z8u>(frame.IntensityMap);
    HeightRange range;
    TRY(findHeightRange(surface, window, range));
    const bool isEmpty = range.lowest > range.highest;
    const bool fits = isEmpty || (range.lowest >= -32767 && range.highest <= 32767);
    const z64s middle = fits ? 0 : (z64s(range.lowest) + range.highest) / 2;

    Owned<zArray2> map, intensity;
    const z64s rows = std::max(window.height(), smallest), columns = std::max(window.width(), smallest);
    TRY(blankOutput(surface, map, rows, columns));
    if (surface->IntensityOutputMode == 1 && grey) TRY(makeMap<z8u>(intensity, rows, columns));
    const auto output = mapOf<z16s>(map);
    const auto texture = mapOf<z8u>(intensity);
    TRY(runInBands(surface->JobQueue, window.height(), [&](z64s begin, z64s end) -> zResult {
        for (z64s y = begin; y < end; ++y) {
            const z32s* from = heights.row(window.y0 + y) + window.x0;
            const z16s* valid = mask.row(window.y0 + y) + window.x0;
            z16s* to = output.row(y);
            for (z64s x = 0; x < window.width(); ++x)
                to[x] = valid[x] ? outputHeight(from[x] - middle) : noHeight;
            if (texture) std::copy_n(grey.row(window.y0 + y) + window.x0, window.width(), texture.row(y));
        }
        return 1;
    }));
    TRY(leaveOutStrays(surface->JobQueue, output, frame.Scale));
    const zPoint3d64f first = {z64f(window.x0) * frame.Scale.x, z64f(window.y0) * frame.Scale.y,
                               z64f(middle) * frame.Scale.z};
    return giveOutput(surface, slot, map, intensity, frame.Scale, frame.Offset + first - origin);
}

// Keeps what lies on one side of the frame's x-y plane. The rest is missing, or lies in the plane.
zResult cutAtPlane(RVOElementSurfaceData* surface, z32s mode, z32s index) {
    if (mode < 1 || mode > 4) return 1;
    const RvoSurfaceDataSlot& slot = surface->sensor().slots[index];
    const z32s plane = toInt32(-slot.Offset.z / slot.Scale.z);
    const bool keepsAbove = mode == 1 || mode == 3;
    const z16s rest = mode <= 2 ? noHeight : outputHeight(plane);
    const auto map = mapOf<z16s>(slot.SurfaceMap);
    return runInBands(surface->JobQueue, map.rows, [&](z64s begin, z64s end) -> zResult {
        for (z64s i = begin * map.columns; i < end * map.columns; ++i) {
            const z16s height = map.data[i];
            const bool isCut = height == noHeight || (keepsAbove ? height < plane : height > plane);
            map.data[i] = isCut ? rest : height;
        }
        return 1;
    });
}

}

zResult RvoTransOutMap_Run(RvoTransOutMap* tool, RvoElementItem* item, zBool useItemTransformation) {
    CHECK(tool);
    if (!item) return 1;
    RVOElementSurfaceData* surface = RvoElementItem_Surface(item);
    const z32s count = std::min(RVOElementSurfaceData_SurfaceOutCount(surface), surfaceSlots);
    if (count < 1) return 1;
    const RvoSurfaceDataFrame& frame = surface->frame();
    const auto heights = mapOf<z32s>(frame.HeightMap);
    if (!heights || !mapOf<z16s>(frame.MaskMap)) return 1;
    if (!haveSameSize(frame.HeightMap, frame.MaskMap)) return zFailure_BadArgument;

    const RvoTransform3D turned = outputFrame(tool, surface, useItemTransformation != 0);
    const bool isTurned = RvoGeomCommon_CheckTransformNotZero(turned, 1);
    MapWindow window = {0, 0, heights.columns, heights.rows};
    if (RvoElementItem_Type(item) == RvoItemType_Region && regionItem::isUsed.of(item))
        TRY(applyRegion(surface, item, window));
    for (z32s i = 0; i < count; ++i) {
        const z32s mode = tool->outputMode = surface->SurfaceOuts[i].Mode;
        const bool isShown =
            mode == RvoSurfaceOutputType_Transformed || mode == RvoSurfaceOutputType_Processed;
        if (!isShown || !surface->SurfaceOuts[i].Enabled) continue;
        TRY(isTurned ? outputTurned(surface, window, turned, i)
                     : outputWindow(surface, window, originOf(turned), i));
        TRY(cutAtPlane(surface, tool->projectionMode, i));
        TRY(RVOElementSurfaceData_SetOutputTransformed(surface, 1, i));
    }
    return 1;
}

// ---- all sensors

namespace {

struct TopView {
    z64s columns = 0, rows = 0;
    zPoint3d64f scale = {};
    zPoint64f corner = {}; // mm, in the first sensor's frame
    z64s middle = 0;       // of the heights
};

// The view lies as the first sensor does. From another one's frame to that one's:
RvoTransform3D fromSensor(RVOElementSurfaceData* surface, z32s sensor) {
    return rigidInverse(RvoGeomCommon_Transform3d(surface->sensors[0].Coordinate)) *
           RvoGeomCommon_Transform3d(surface->sensors[sensor].Coordinate);
}

// Clouds are resampled around their sensor's origin. Maps lie where the host says.
bool isMap(RVOElementSurfaceData* surface, z32s sensor) {
    return !surface->sensors[sensor].PointCloud; // it may come from a file, without an input
}

// A sensor's heights as the view counts them: it may stand higher than the first one, and have other steps.
struct HeightsInView {
    z64f steps, lift;

    HeightsInView(RVOElementSurfaceData* surface, z32s sensor, const TopView& view) {
        const RvoSurfaceDataFrame& frame = surface->frameOf(sensor);
        steps = frame.Scale.z / view.scale.z;
        lift =
            (fromSensor(surface, sensor).tz + (isMap(surface, sensor) ? frame.Offset.z : 0)) / view.scale.z;
    }
    z32s of(z32s height) const {
        return steps == 1 && lift == 0 ? height : roundInt32(height * steps + lift);
    }
};

bool hasMaps(const RvoSurfaceDataFrame& frame) {
    return mapOf<z32s>(frame.HeightMap) && mapOf<z16s>(frame.MaskMap) &&
           haveSameSize(frame.HeightMap, frame.MaskMap);
}

zPoint64f cornerOf(RVOElementSurfaceData* surface, z32s sensor) {
    const RvoSurfaceDataFrame& frame = surface->frameOf(sensor);
    const auto heights = mapOf<z32s>(frame.HeightMap);
    const RvoTransform3D pose = fromSensor(surface, sensor);
    if (isMap(surface, sensor)) return {pose.tx + frame.Offset.x, pose.ty + frame.Offset.y};
    return {pose.tx + z64f(-heights.columns / 2) * frame.Scale.x,
            pose.ty + z64f(-heights.rows / 2) * frame.Scale.y};
}

struct FirstPixel { // of a sensor's maps, in the view
    z64s column, row;

    FirstPixel(RVOElementSurfaceData* surface, z32s sensor, const TopView& view) {
        const zPoint64f corner = cornerOf(surface, sensor);
        column = toInt64(std::round((corner.x - view.corner.x) / view.scale.x));
        row = toInt64(std::round((corner.y - view.corner.y) / view.scale.y));
    }
};

// Sensors that see nothing take no room, unless there are no others.
zResult layOut(RVOElementSurfaceData* surface, z32s sensors, TopView& view) {
    constexpr z64s mostPixels = 1 << 28;
    constexpr z64f farthest = std::numeric_limits<z64f>::max();
    const bool isAnySeen = seesSurface(surface);
    const auto isShown = [&](z32s sensor) {
        const RvoSurfaceDataFrame& frame = surface->frameOf(sensor);
        return hasMaps(frame) && (!isAnySeen || seesSurface(frame));
    };
    view.corner = {farthest, farthest};
    for (z32s s = 0; s < sensors; ++s) {
        if (!isShown(s)) continue;
        const zPoint64f corner = cornerOf(surface, s);
        view.corner = {std::min(view.corner.x, corner.x), std::min(view.corner.y, corner.y)};
        view.scale = surface->frameOf(s).Scale;
    }
    for (z32s s = 0; s < sensors; ++s) {
        if (!isShown(s)) continue;
        const FirstPixel first(surface, s, view);
        if (std::min(first.column, first.row) < 0 || std::max(first.column, first.row) > mostPixels)
            return zFailure_BadArgument;
        const auto heights = mapOf<z32s>(surface->frameOf(s).HeightMap);
        view.columns = std::max(view.columns, first.column + heights.columns);
        view.rows = std::max(view.rows, first.row + heights.rows);
    }
    return view.columns * view.rows <= mostPixels ? 1 : zFailure_BadArgument;
}

zResult measureTopView(RVOElementSurfaceData* surface, z32s sensors, TopView& view) {
    TRY(layOut(surface, sensors, view));
    z64s lowest = std::numeric_limits<z64s>::max(), highest = std::numeric_limits<z64s>::min();
    for (z32s s = 0; s < sensors; ++s) {
        surface->SensorIndex = s;
        const RvoSurfaceDataFrame& frame = surface->frame();
        if (!hasMaps(frame)) continue;
        const auto heights = mapOf<z32s>(frame.HeightMap);
        HeightRange range;
        TRY(findHeightRange(surface, {0, 0, heights.columns, heights.rows}, range));
        if (range.lowest > range.highest) continue;
        const HeightsInView inView(surface, s, view);
        lowest = std::min<z64s>(lowest, inView.of(range.lowest));
        highest = std::max<z64s>(highest, inView.of(range.highest));
    }
    view.middle = lowest > highest ? 0 : (lowest + highest) / 2;
    return 1;
}

// Draws the current sensor's frame into the output, where it is the highest.
zResult addToTopView(RVOElementSurfaceData* surface, const TopView& view, const Map<z16s>& output,
                     const Map<z8u>& texture) {
    const RvoSurfaceDataFrame& frame = surface->frame();
    if (!hasMaps(frame)) return 1;
    const auto heights = mapOf<z32s>(frame.HeightMap);
    const auto mask = mapOf<z16s>(frame.MaskMap);
    const auto grey = mapOf<z8u>(frame.IntensityMap);
    const auto [left, top] = FirstPixel(surface, surface->SensorIndex, view);
    const HeightsInView inView(surface, surface->SensorIndex, view);
    return runInBands(surface->JobQueue, heights.rows, [&](z64s begin, z64s end) -> zResult {
        for (z64s y = begin; y < end; ++y)
            for (z64s x = 0; x < heights.columns; ++x) {
                if (mask.at(y, x) < 1) continue;
                const z16s height = outputHeight(inView.of(heights.at(y, x)) - view.middle);
                if (height <= output.at(y + top, x + left)) continue;
                output.at(y + top, x + left) = height;
                if (texture && grey) texture.at(y + top, x + left) = grey.at(y, x);
            }
        return 1;
    });
}

}

zResult RvoTransOutMap_TopViewRun(RvoTransOutMap* tool, RvoElementItem* item) {
    CHECK(tool);
    if (!item) return 1;
    RVOElementSurfaceData* surface = RvoElementItem_Surface(item);
    const z32s count = std::min(RVOElementSurfaceData_SurfaceOutCount(surface), surfaceSlots);
    if (count < 1) return 1;
    const z32s sensors = std::max(surface->usedSensors(), 1);
    TopView view;
    TRY(measureTopView(surface, sensors, view));
    if (view.columns < 1) return 1;
    const zPoint3d64f offset = {view.corner.x, view.corner.y, z64f(view.middle) * view.scale.z};
    for (z32s i = 0; i < count; ++i) {
        if (surface->SurfaceOuts[i].Mode != RvoSurfaceOutputType_Transformed) continue;
        Owned<zArray2> map, intensity;
        TRY(blankOutput(surface, map, view.rows, view.columns));
        if (surface->IntensityOutputMode == 1) TRY(makeMap<z8u>(intensity, view.rows, view.columns));
        for (z32s s = 0; s < sensors; ++s) {
            surface->SensorIndex = s;
            TRY(addToTopView(surface, view, mapOf<z16s>(map), mapOf<z8u>(intensity)));
        }
        TRY(leaveOutStrays(surface->JobQueue, mapOf<z16s>(map), view.scale));
        TRY(giveOutput(surface, i, map, intensity, view.scale, offset));
        TRY(RVOElementSurfaceData_SetOutputTransformed(surface, 1, i));
    }
    return 1;
}
