// The default output, a copy of the working heights, and working maps on the output grid.
#include "DataManage/RVOElementSurfaceCorr.x.h"

#include "Platform/Class.h"

#include <algorithm>
#include <cmath>
#include <span>

zResult findHeightRange(RVOElementSurfaceData* surface, const MapWindow& window, HeightRange& range) {
    constexpr HeightRange none = {std::numeric_limits<z32s>::max(), std::numeric_limits<z32s>::min()};
    const auto heights = mapOf<z32s>(surface->frame().HeightMap);
    const auto mask = mapOf<z16s>(surface->frame().MaskMap);
    Buffer<HeightRange> ranges; // of the rows
    TRY(ranges.allocate(window.height()));
    TRY(runInBands(surface->JobQueue, window.height(), [&](z64s begin, z64s end) -> zResult {
        for (z64s y = begin; y < end; ++y) {
            const z32s* height = heights.row(window.y0 + y);
            const z16s* valid = mask.row(window.y0 + y);
            z32s lowest = none.lowest, highest = none.highest;
            for (z64s x = window.x0; x < window.x1; ++x) {
                lowest = std::min(lowest, valid[x] ? height[x] : none.lowest);
                highest = std::max(highest, valid[x] ? height[x] : none.highest);
            }
            ranges[y] = {lowest, highest};
        }
        return 1;
    }));
    range = none;
    for (const HeightRange& row : ranges)
        range = {std::min(range.lowest, row.lowest), std::max(range.highest, row.highest)};
    return 1;
}

zResult RVOElementSurfaceData_ResetSurfaceOutMap(RVOElementSurfaceData* surface) {
    CHECK(surface);
    const z32s count = std::min(surface->SurfaceOutCount, surfaceSlots);
    for (z32s i = 0; i < count; ++i) {
        RvoSurfaceDataSlot& slot = surface->sensor().slots[i];
        const z32s mode = surface->SurfaceOuts[i].Mode;
        const auto map = mapOf<z16s>(slot.SurfaceMap);
        slot.Exists = 0;
        if (map && mode >= RvoSurfaceOutputType_Processed && mode <= RvoSurfaceOutputType_Mask) {
            std::fill_n(map.data, map.count(), noHeight);
        } else if (slot.SurfaceMap) {
            slot.SurfaceMap.reset();
            slot.IntensityMap.reset();
        }
    }
    surface->OutputTransformed = 0;
    return 1;
}

// Copies the current sensor's heights to its first output for them that no tool has filled. One of a fit or
// of differences stays empty: the input heights are neither.
static zResult showScan(RVOElementSurfaceData* surface) {
    for (z32s i = 0; i < std::min(surface->SurfaceOutCount, surfaceSlots); ++i) {
        const z32s mode = surface->SurfaceOuts[i].Mode;
        const bool isForScan =
            mode == RvoSurfaceOutputType_Transformed || mode == RvoSurfaceOutputType_Processed;
        if (isForScan && !surface->sensor().slots[i].Exists)
            return RVOElementSurfaceData_CopyOutputSurface(surface, i);
    }
    return 1;
}

zResult RVOElementSurfaceData_CheckOutputSurface(RVOElementSurfaceData* surface) {
    CHECK(surface);
    if (surface->OutputTransformed) return 1;
    const auto sensors = std::span(surface->sensors).first(z64u(surface->usedSensors()));
    const bool hasOutput = std::ranges::any_of(sensors, [](const RvoSurfaceDataSensor& sensor) {
        return std::ranges::any_of(sensor.slots, [](const RvoSurfaceDataSlot& slot) { return slot.Exists; });
    });
    if (hasOutput || sensors.size() < 2) return showScan(surface); // what tools show is that of all sensors
    const SelectionKept kept(surface);
    for (z64u s = 0; s < sensors.size(); ++s) {
        surface->SensorIndex = z32s(s);
        TRY(showScan(surface));
    }
    return 1;
}

// Heights count from the middle of their range. When 16 bits are too few for it, the scale becomes coarser.
zResult RVOElementSurfaceData_CopyOutputSurface(RVOElementSurfaceData* surface, z32s index) {
    CHECK(surface);
    constexpr z64f widestRange = 64000; // steps, of the 65536 that 16 bits hold
    RvoSurfaceDataSensor& sensor = surface->sensor();
    const RvoSurfaceDataFrame& frame = surface->frame();
    RvoSurfaceDataSlot* slot = checked(sensor.slots, index);
    const auto heights = mapOf<z32s>(frame.HeightMap);
    const auto mask = mapOf<z16s>(frame.MaskMap);
    if (!slot) return zFailure_BadArgument;
    if (!heights || !mask) return 1;
    if (!haveSameSize(frame.HeightMap, frame.MaskMap)) return zFailure_BadArgument;

    HeightRange range;
    TRY(findHeightRange(surface, {0, 0, heights.columns, heights.rows}, range));
    const bool isEmpty = range.lowest > range.highest;
    const z64s middle = isEmpty ? 0 : (z64s(range.lowest) + range.highest) / 2;
    const z64f extent = isEmpty ? 0 : z64f(range.highest) - range.lowest;
    const bool isScaled = extent > widestRange;
    const z64f factor = isScaled ? widestRange / extent : 1;

    Owned<zArray2> outputMap, intensityMap;
    TRY(makeMap<z16s>(outputMap, heights.rows, heights.columns));
    if (sensor.MaskIntensityUsed) TRY(makeMap<z8u>(intensityMap, heights.rows, heights.columns));
    z16s* output = mapOf<z16s>(outputMap).data;
    z8u* intensity = mapOf<z8u>(intensityMap).data;
    TRY(runInBands(surface->JobQueue, heights.rows, [&](z64s begin, z64s end) -> zResult {
        for (z64s i = begin * heights.columns; i < end * heights.columns; ++i) {
            const z16s value = mask.data[i];
            const bool isValid = isScaled ? value > 0 : value != 0;
            output[i] = isValid ? z16s(roundInt32(z64f(heights.data[i] - middle) * factor)) : noHeight;
            if (intensity && isValid) intensity[i] = z8u(std::min(std::abs(value), 255));
        }
        return 1;
    }));

    slot->Offset = frame.Offset;
    slot->Offset.z += z64f(middle) * frame.Scale.z;
    slot->Scale = frame.Scale;
    slot->Scale.z /= factor;
    slot->IntensityMap = std::move(intensityMap);
    TRY(RVOElementSurfaceData_SetSurfaceOutputMap(surface, outputMap.release(), index));
    slot->State = sensor.MaskIntensityUsed;
    if (!sensor.MaskIntensityUsed && surface->IntensityUsed && sensor.InputIntensity) {
        TRY(RVOElementSurfaceData_ResampleOutputTexture(surface));
        slot->State = 1;
    }
    surface->Width = z64f(heights.columns) * frame.Scale.x;
    surface->Length = z64f(heights.rows) * frame.Scale.y;
    return RVOElementSurfaceData_SetOutputTransformed(surface, 1, index);
}

zResult RVOElementSurfaceData_ResampleWorkingMap(RVOElementSurfaceData* surface) {
    CHECK(surface);
    const RvoSurfaceDataSensor& sensor = surface->sensor();
    RvoSurfaceDataFrame& frame = surface->frame();
    const auto oldHeights = mapOf<z32s>(frame.HeightMap);
    const auto oldMask = mapOf<z16s>(frame.MaskMap);
    const MapGrid old = {oldHeights.columns, oldHeights.rows, frame.Scale};
    const MapGrid grid = {sensor.OutputSizeX, sensor.OutputSizeY, sensor.slots[0].Scale};
    if (old.columns == grid.columns && old.rows == grid.rows) return 1;
    if (!oldHeights || !oldMask || grid.columns < 1 || grid.rows < 1) return 1;
    if (!haveSameSize(frame.HeightMap, frame.MaskMap)) return zFailure_BadArgument;

    GridMatch match;
    TRY(match.set(grid, old));
    Owned<zArray2> heightMap, maskMap;
    TRY(makeMap<z32s>(heightMap, grid.rows, grid.columns));
    TRY(makeMap<z16s>(maskMap, grid.rows, grid.columns));
    z32s* heights = mapOf<z32s>(heightMap).data;
    z16s* mask = mapOf<z16s>(maskMap).data;
    const auto isValid = [&](z64s i) { return oldMask.data[i] != 0; };
    TRY(match.forEach(surface, [&](z64s i, auto at) {
        mask[i] = oldMask.data[at.a];
        heights[i] = isValid(at.a) ? sampleWithGaps(oldHeights.data, at, isValid) : 0;
    }));

    frame.takeHeights(heightMap.release());
    frame.takeMask(maskMap.release());
    frame.OwnGrid = 0;
    frame.Scale = grid.scale;
    if (!frame.XReversed && !frame.YReversed && !frame.ZReversed) // these have an offset of their own
        frame.Offset = sensor.slots[0].Offset;
    surface->WorkingResampleRate = surface->OutputResampleRate;
    return 1;
}
