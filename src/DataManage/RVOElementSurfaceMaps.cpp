// The working maps of a frame: how they are made and how they are finished after heights have been filled in.
#include "DataManage/RVOElementSurfaceData.x.h"

#include "Filtering/EdgeMeans.h"
#include "Filtering/GapBridges.h"
#include "Filtering/SurfaceOutliers.h"
#include "Filtering/SurfaceSmoothing.h"
#include "Platform/Class.h"
#include "Platform/WideLoops.h"

zResult emptyOutput(RVOElementSurfaceData* surface, z32s sensorIndex, z32s slotIndex) {
    RvoSurfaceDataSensor& sensor = surface->sensors[sensorIndex];
    RvoSurfaceDataSlot& slot = sensor.slots[slotIndex];
    slot.IntensityMap.reset();
    slot.Exists = 1;
    return blankOutput(surface, slot.SurfaceMap, sensor.OutputSizeY, sensor.OutputSizeX);
}

bool seesSurface(const RvoSurfaceDataFrame& frame) {
    const Items<z16s> mask = itemsOf<z16s>(frame.MaskMap.get());
    return std::any_of(mask.begin(), mask.end(), [](z16s valid) { return valid > 0; });
}
bool seesSurface(RVOElementSurfaceData* surface) {
    for (z32s s = 0; s < std::max(surface->usedSensors(), 1); ++s)
        if (seesSurface(surface->frameOf(s))) return true;
    return false;
}

zResult fitWorkingMaps(RVOElementSurfaceData* surface) {
    RvoSurfaceDataSensor& sensor = surface->sensor();
    RvoSurfaceDataFrame& frame = surface->frame();
    surface->IntensityUsed = sensor.pointIntensity() != nullptr;
    frame.WorkingDataExists = 0;
    frame.ValidPixelCount = 0;
    frame.NormalMap.reset();
    if (!surface->IntensityUsed) frame.IntensityMap.reset();
    TRY(fitMap<z16s>(frame.MaskMap, frame.ImageSizeY, frame.ImageSizeX));
    TRY(fitMap<z32s>(frame.HeightMap, frame.ImageSizeY, frame.ImageSizeX));
    if (surface->IntensityUsed) TRY(fitMap<z8u>(frame.IntensityMap, frame.ImageSizeY, frame.ImageSizeX));

    for (z32s i = 0; i < std::min(surface->SurfaceOutCount, surfaceSlots); ++i) {
        if (!isHeightOutput(surface->SurfaceOuts[i].Mode)) continue;
        RvoSurfaceDataSlot& slot = sensor.slots[i];
        TRY(blankOutput(surface, slot.SurfaceMap, sensor.OutputSizeY, sensor.OutputSizeX));
        slot.IntensityMap.reset();
        slot.Exists = 0;
    }
    frame.TimeStamp = timeStampNow();
    frame.IsFiltered = 0;
    frame.AffineCorrected = 0;
    frame.OwnGrid = 0;
    frame.CameAsMap = 0;
    frame.WorkingDataExists = 1;
    surface->OutputTransformed = 0;
    return 1;
}

zResult RVOElementSurfaceData_CreateWorkingMaps(RVOElementSurfaceData* surface) {
    CHECK(surface);
    TRY(fitWorkingMaps(surface));
    const RvoSurfaceDataFrame& frame = surface->frame();
    TRY(fillMap<z16s>(surface, frame.MaskMap, 0));
    TRY(fillMap<z32s>(surface, frame.HeightMap, 0));
    return fillMap<z8u>(surface, frame.IntensityMap, 0);
}

// Gives the pixels without data this height and counts the others. Most blocks have none of them.
WIDE_LOOPS static z32s markRow(z32s* heights, const z16s* mask, z64s width, z32s below) {
    constexpr z64s blockSize = 256;
    z64s count = 0;
    for (z64s begin = 0; begin < width; begin += blockSize) {
        const z64s end = std::min(begin + blockSize, width);
        z16s valid = 0;
        for (z64s x = begin; x < end; ++x) valid += mask[x] != 0;
        count += valid;
        if (valid == end - begin) continue;
        for (z64s x = begin; x < end; ++x) heights[x] = mask[x] != 0 ? heights[x] : below;
    }
    return z32s(count);
}

zResult RVOElementSurfaceData_MarkInvalidPixels(RVOElementSurfaceData* surface) {
    CHECK(surface);
    RvoSurfaceDataFrame& frame = surface->frame();
    const auto heights = mapOf<z32s>(frame.HeightMap);
    const auto mask = mapOf<z16s>(frame.MaskMap);
    if (!haveSameSize(frame.HeightMap, frame.MaskMap)) return 1;
    const z32s below = --frame.ValidMinZ - 1;
    Buffer<z32s> counts; // of the rows
    TRY(counts.allocate(heights.rows));
    TRY(runInBands(surface->JobQueue, heights.rows, [&](z64s begin, z64s end) -> zResult {
        for (z64s y = begin; y < end; ++y)
            counts[y] = markRow(heights.row(y), mask.row(y), heights.columns, below);
        return 1;
    }));
    frame.ValidPixelCount = 0;
    for (const z32s count : counts) frame.ValidPixelCount += count;
    return 1;
}

// Some tasks filter the maps that they make themselves.
static bool filtersItself(z32s task) {
    return task == RvoCommand_AffineMaps || task == RvoCommand_AffineMapsExternal ||
           task == RvoCommand_AxesCorrection || task == RvoCommand_AxesCorrectionExternal;
}

static zResult smoothInput(RvoJobQueue* queue, RvoSurfaceDataFrame& frame, z32s width) {
    const Map<z16s> mask = mapOf<z16s>(frame.MaskMap);
    Owned<zArray2> before;
    TRY(makeMap<z32s>(before, mask.rows, mask.columns));
    std::swap(before, frame.HeightMap);
    const Map<z32s> heights = mapOf<z32s>(frame.HeightMap);
    const z32s* const measured = mapOf<z32s>(before).data;
    TRY(smoothSurface(queue, heights, mask, measured, width));
    return keepEdges(queue, heights, mask, measured, width);
}

zResult filterInput(RVOElementSurfaceData* surface) {
    RvoGlobalParams* const job = surface->GlobalParams;
    RvoSurfaceDataFrame& frame = surface->frame();
    if (!job || !RvoGlobalParams_FilteringUsed(job) ||
        filtersItself(RvoGlobalParams_ProfileRecordingMode(job)))
        return 1;
    const RvoFilterSettings settings = RvoGlobalParams_Filter(job);
    if (!settings.OutlierEliminatingUsed && !settings.SmoothingUsed && !settings.GapsFillingUsed) return 1;
    if (!haveSameSize(frame.HeightMap, frame.MaskMap)) return zFailure_BadArgument;
    frame.NormalMap.reset(); // it belongs to the old heights
    const Map<z16s> mask = mapOf<z16s>(frame.MaskMap);
    constexpr z32s single = 1; // smoothed, reflections would spread over their neighbours
    if (settings.OutlierEliminatingUsed || settings.SmoothingUsed)
        TRY(replaceOutliers(surface->JobQueue, mapOf<z32s>(frame.HeightMap), mask,
                            settings.OutlierEliminatingUsed ? settings.OutlierEliminatingWidth : single));
    if (settings.SmoothingUsed) TRY(smoothInput(surface->JobQueue, frame, settings.SmoothingWidth));
    if (settings.GapsFillingUsed) // between smooth heights, so nothing is left to filter
        TRY(bridgeGaps(surface->JobQueue, mapOf<z32s>(frame.HeightMap), mask, frame.Scale,
                       settings.GapsFillingWidth));
    TRY(frame.measureHeights(surface->JobQueue));
    ++frame.ValidMinZ; // the next step takes it from the lowest height
    TRY(RVOElementSurfaceData_MarkInvalidPixels(surface));
    frame.IsFiltered = 1;
    return 1;
}

// A reversed axis changes the sign of that coordinate of every point. The grid still runs from its smallest
// to its largest one.
zResult RVOElementSurfaceData_ReverseWorkingMaps(RVOElementSurfaceData* surface) {
    CHECK(surface);
    RvoSurfaceDataFrame& frame = surface->frame();
    if (frame.YReversed) {
        TRY(mirrorRows(surface, frame));
        frame.Offset.y = -(frame.Offset.y + (frame.ImageSizeY - 1) * frame.Scale.y);
    }
    if (frame.XReversed) {
        TRY(mirrorColumns(surface, frame));
        frame.Offset.x = -(frame.Offset.x + (frame.ImageSizeX - 1) * frame.Scale.x);
    }
    if (frame.ZReversed) {
        TRY(negateHeights(surface, frame));
        frame.Offset.z = -frame.Offset.z;
    }
    return 1;
}

// ---- mirrors

// Calls mirror(map) with the typed view of each map that shows the surface.
template <class Mirror> static zResult mirrorMaps(RvoSurfaceDataFrame& frame, Mirror&& mirror) {
    frame.NormalMap.reset();
    TRY(mirror(mapOf<z32s>(frame.HeightMap)));
    TRY(mirror(mapOf<z16s>(frame.MaskMap)));
    return mirror(mapOf<z8u>(frame.IntensityMap));
}

zResult mirrorColumns(RVOElementSurfaceData* surface, RvoSurfaceDataFrame& frame) {
    return mirrorMaps(frame, [&](auto map) {
        return runInBands(surface->JobQueue, map.rows, [&](z64s begin, z64s end) -> zResult {
            for (z64s y = begin; y < end; ++y) std::reverse(map.row(y), map.row(y) + map.columns);
            return 1;
        });
    });
}

zResult mirrorRows(RVOElementSurfaceData* surface, RvoSurfaceDataFrame& frame) {
    return mirrorMaps(frame, [&](auto map) {
        return runInBands(surface->JobQueue, map.rows / 2, [&](z64s begin, z64s end) -> zResult {
            for (z64s y = begin; y < end; ++y)
                std::swap_ranges(map.row(y), map.row(y) + map.columns, map.row(map.rows - 1 - y));
            return 1;
        });
    });
}

zResult negateHeights(RVOElementSurfaceData* surface, RvoSurfaceDataFrame& frame) {
    frame.NormalMap.reset();
    const auto heights = mapOf<z32s>(frame.HeightMap);
    const auto mask = mapOf<z16s>(frame.MaskMap);
    if (!haveSameSize(frame.HeightMap, frame.MaskMap) || !mask) return 1;
    return runInBands(surface->JobQueue, heights.rows, [&](z64s begin, z64s end) -> zResult {
        z32s* height = heights.row(begin);
        const z16s* valid = mask.row(begin);
        const z64s count = (end - begin) * heights.columns;
        for (z64s i = 0; i < count; ++i) height[i] = valid[i] > 0 ? z32s(-z32u(height[i])) : height[i];
        return 1;
    });
}
