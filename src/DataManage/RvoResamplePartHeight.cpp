// The working maps of a sensor that has only some columns of the input heights: one of several sensors that
// lie side by side in a map.
#include "DataManage/RVOSurfaceResampleUniform.x.h"

#include "Platform/Class.h"

// The unnamed number has no effect: the pitches come from the surface's mode and its two resample
// rates.
zResult RVOElementSurfaceData_ResamplePartHeightMap(RVOElementSurfaceData* surface, z64f, zBool addItem) {
    CHECK(surface);
    const RvoSurfaceDataSensor& sensor = surface->sensor();
    RvoSurfaceDataFrame& frame = surface->frame();
    // Without working data there is nothing to fill, which counts as success.
    if (!frame.WorkingDataExists) return 1;
    const zPoint3d64f input = sensor.InputScale;
    // Comes before the pitch and the steps further down, which divide by input.x and input.y.
    TRY(checkScale(surface, input, sensor.InputOffset));
    const zPoint3d64f pitch = pitchOfMode(input, surface->ResampleMode);
    TRY(makeUniformGrids(surface, withLateral(pitch, surface->WorkingResampleRate),
                         withLateral(pitch, surface->OutputResampleRate), frame.PartColumns, frame.PartRows));

    // A new point needs both of its neighbours.
    const auto place = [](GridAxis& axis, z32s count, z32s first, z32s oldCount, z64f step) {
        // The comparison is exact: a step of 1.0001 is spread, not copied.
        return step == 1 ? axis.copy(count, first, oldCount)
                         : axis.spread(count, first, step, oldCount, GridAxis::End::Open);
    };
    GridAxis columns, rows;
    // The step is the working pitch in input pixels: 0.2 over 0.1 gives 2.
    TRY(place(columns, frame.ImageSizeX, frame.PartColumn, sensor.PartSizeX, frame.Scale.x / input.x));
    TRY(place(rows, frame.ImageSizeY, frame.PartRow, sensor.PartSizeY, frame.Scale.y / input.y));

    HeightRange range;
    // The input's size is given rows first, but the axes go columns first; both axes have one
    // type, so a swap would still compile.
    TRY(fillWorkingMaps(
        surface, {{sensor.InputHeight, sensor.PartSizeY, sensor.PartSizeX}, sensor.pointIntensity(), true},
        columns, rows, range));
    // The range holds the lowest height only once the maps are filled.
    frame.ValidMinZ = range.lowest;
    TRY(RVOElementSurfaceData_MarkInvalidPixels(surface));
    TRY(RVOElementSurfaceData_ReverseWorkingMaps(surface));
    // An error result here would keep finishMaps from running.
    TRY(RVOElementSurfaceData_DebugExportPartHeightMap(surface));
    return finishMaps(surface, addItem);
}

zResult RVOElementSurfaceData_DebugExportPartHeightMap(RVOElementSurfaceData* surface) {
    CHECK(surface);
    return 1;
}
zResult RVOElementSurfaceData_ResamplePartPointCloud(RVOElementSurfaceData* surface) {
    CHECK(surface);
    return 1;
}
zResult RVOElementSurfaceData_ResamplePartRawData(RVOElementSurfaceData* surface) {
    CHECK(surface);
    return 1;
}
