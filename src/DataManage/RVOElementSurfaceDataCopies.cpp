// Height maps of other kinds as working maps of the current frame.
#include "DataManage/RVOElementSurfaceData.x.h"
#include "Platform/Class.h"
#include "SurfaceGeometry/Files/RvoSurfaceOmc.h"

// These functions fill the selected frame of a surface from height maps that did not come out of a
// scan: a surface map with its own mask, a 16-bit map with gaps, or the sensor's raw input buffer.
// The first two build finished maps aside, call leaveScanOfSensor, and then hand the maps to the
// frame, so a failed allocation or copy returns with the frame as it was. The third sets
// directions, scale and sizes in the frame first, has the working maps created, and copies
// straight into them. Row work runs in bands on the surface's job queue.
zResult RVOElementSurfaceData_CopyOmc(RVOElementSurfaceData* surface, RvoSurfaceOmc* map) {
    CHECK(surface, map);
    const auto source = mapOf<z32s>(RvoSurfaceOmc_Data(map));
    if (!source || !mapOf<z16s>(RvoSurfaceOmc_MaskMap(map)) ||
        !haveSameSize(RvoSurfaceOmc_Data(map), RvoSurfaceOmc_MaskMap(map)))
        return zFailure_BadArgument;
    Owned<zArray2> heights, mask;
    TRY(makeMap<z32s>(heights, 0, 0));
    TRY(makeMap<z16s>(mask, 0, 0));
    TRY(zArray2_Assign(heights, RvoSurfaceOmc_Data(map)));
    TRY(zArray2_Assign(mask, RvoSurfaceOmc_MaskMap(map)));

    leaveScanOfSensor(surface);
    RvoSurfaceDataFrame& frame = surface->frame();
    frame.takeHeights(heights.release());
    frame.takeMask(mask.release());
    frame.CameAsMap = 1;
    frame.Scale = RvoSurfaceOmc_Scale(map);
    // The middle pixel is the origin.
    frame.Offset = {z64f(-frame.ImageSizeX / 2) * frame.Scale.x, z64f(-frame.ImageSizeY / 2) * frame.Scale.y,
                    0};
    return frame.measureHeights(surface->JobQueue);
}

namespace {

// What a row of heights with gaps holds.
struct RowHeights {
    // The start values are the opposite ends of the 16-bit range, so a row of nothing but gaps
    // changes neither extreme when the rows are merged.
    z32s lowest = 32767, highest = -32768;
    z32s count = 0;
};

RowHeights copyRow(const z16s* source, z64s width, z32s* heights, z16s* mask) {
    RowHeights row;
    for (z64s x = 0; x < width; ++x) {
        const bool valid = source[x] != noHeight;
        heights[x] = valid ? source[x] : 0;
        mask[x] = valid;
        // A gap counts as 32767 here, so it cannot pull the minimum down.
        row.lowest = std::min(row.lowest, valid ? z32s(source[x]) : 32767);
        row.highest = std::max(row.highest, z32s(source[x])); // gaps are the lowest number
        row.count += valid;
    }
    return row;
}

}

// Works in two passes, because the number that fills the gaps depends on the lowest height of the
// whole map. For a map 5, gap, 9 the first pass writes 5, 0, 9 with mask 1, 0, 1, and the second
// turns the 0 into 4. The valid range is then stored as 4 to 9 with a count of 2.
zResult RVOElementSurfaceData_CopyInputData16s(RVOElementSurfaceData* surface, const zArray2* heights,
                                               const zArray2*, zPoint3d64f scale, zPoint3d64f offset,
                                               RvoCoordinate) {
    CHECK(surface);
    const auto source = mapOf<z16s>(heights);
    if (!source) return zFailure_BadArgument;
    Owned<zArray2> heightMap, maskMap;
    TRY(makeMap<z32s>(heightMap, source.rows, source.columns));
    TRY(makeMap<z16s>(maskMap, source.rows, source.columns));
    const auto height = mapOf<z32s>(heightMap);
    const auto mask = mapOf<z16s>(maskMap);
    Buffer<RowHeights> rows;
    TRY(rows.allocate(source.rows));
    TRY(runInBands(surface->JobQueue, source.rows, [&](z64s begin, z64s end) -> zResult {
        // Each band writes just its own rows and its own entries of rows, so the bands share no
        // running totals and need no lock.
        for (z64s y = begin; y < end; ++y)
            rows[y] = copyRow(source.row(y), source.columns, height.row(y), mask.row(y));
        return 1;
    }));
    RowHeights all;
    for (const RowHeights& row : rows) {
        all.lowest = std::min(all.lowest, row.lowest);
        all.highest = std::max(all.highest, row.highest);
        all.count += row.count;
    }
    // Computed in 32 bits, so a lowest height of -32767 gives -32768 without wrapping round.
    const z32s below = all.lowest - 1; // marks invalid pixels
    TRY(runInBands(surface->JobQueue, source.rows, [&](z64s begin, z64s end) -> zResult {
        // Runs over the pixels as one flat index, which relies on the rows lying one after another
        // without padding.
        for (z64s i = begin * source.columns; i < end * source.columns; ++i)
            if (!mask.data[i]) height.data[i] = below;
        return 1;
    }));

    leaveScanOfSensor(surface);
    RvoSurfaceDataFrame& frame = surface->frame();
    frame.takeHeights(heightMap.release());
    frame.takeMask(maskMap.release());
    frame.CameAsMap = 1;
    frame.Scale = scale;
    frame.Offset = offset;
    frame.ValidMinZ = below;
    frame.ValidMaxZ = all.highest;
    frame.ValidPixelCount = all.count;
    return 1;
}

zResult RVOElementSurfaceData_CopyInputHeightmap(RVOElementSurfaceData* surface) {
    CHECK(surface);
    RvoSurfaceDataSensor& sensor = surface->sensor();
    if (!sensor.InputHeight) return refuseEmptyInput(surface);
    RvoSurfaceDataFrame& frame = surface->frame();
    surface->orientFrame(surface->SensorIndex);
    frame.Scale = sensor.InputScale;
    frame.Offset = sensor.InputOffset;
    // The sizes have to stand in the frame before the working maps are created, as that call is
    // given nothing but the surface.
    frame.ImageSizeX = sensor.OutputSizeX = sensor.InputSizeX;
    frame.ImageSizeY = sensor.OutputSizeY = sensor.InputSizeY;
    TRY(RVOElementSurfaceData_CreateWorkingMaps(surface));

    const auto heights = mapOf<z32s>(frame.HeightMap);
    const auto intensity = mapOf<z8u>(frame.IntensityMap);
    const z8u* inputIntensity = sensor.pointIntensity();
    return runInBands(surface->JobQueue, heights.rows, [&](z64s begin, z64s end) -> zResult {
        for (z64s y = begin; y < end; ++y) {
            // With YReversed the rows are read from the bottom up: of 100 rows, row 0 takes input
            // row 99. Heights and intensity use the same start, so they stay aligned.
            const z64s source = (frame.YReversed ? heights.rows - 1 - y : y) * heights.columns;
            std::copy_n(sensor.InputHeight + source, heights.columns, heights.row(y));
            if (intensity) std::copy_n(inputIntensity + source, heights.columns, intensity.row(y));
        }
        return 1;
    });
}
