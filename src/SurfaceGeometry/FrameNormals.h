// The surface normals of a height map, and those that a frame keeps for all tools.
#pragma once

#include "DataManage/RVOElementSurfaceData.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "SurfaceGeometry/MainPlane.h"
#include "SurfaceGeometry/RVONormalMap.h"
#include "Utilities/Median.h"

// A map of normals: unit length is 1024, z is above 0. Where z is 0 there is none: at pixels without data, at
// single ones that lie far off their neighbours, and within 4 pixels of the border.
struct SurfaceNormals {
    Owned<zArray2> map; // zPoint3d16s
    z32s wanted = -1;   // width of the smoothing, as for RvoNormalMap_SetSmoothWidth
    z32s width = 0;     // that it had, pixels to either side
    z64f noise = 0;     // of single heights, steps; at least 1
};

namespace frameNormals {

constexpr z32s ofNormals = 1; // the mode of a map of normals

constexpr z64s isolated = std::numeric_limits<z64s>::max();

// How far a pixel lies from the mean of two opposite neighbours, in half steps: the least of the four pairs.
// `isolated` when none is complete.
inline z64s oddness(const Map<z32s>& heights, const Map<z16s>& mask, z64s y, z64s x) {
    const z64s columns = heights.columns;
    const z16s* const valid = &mask.at(y, x);
    const z32s* const height = &heights.at(y, x);
    z64s least = isolated;
    for (const z64s step : {z64s(1), columns - 1, columns, columns + 1}) {
        const z64s distance = std::abs(2 * z64s(*height) - height[-step] - height[step]);
        least = std::min(least, valid[-step] > 0 && valid[step] > 0 ? distance : isolated);
    }
    return least;
}

}

// A mask with 1 in the valid pixels but isolated ones and single ones that lie far off: each would tilt the
// normals all around it. On edges and steps pixels have neighbours at their height. Also finds the noise.
// Without any, small round bodies bend by more from pixel to pixel: up to `bend`, in steps.
inline zResult leaveOutOutliers(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& given,
                                Owned<zArray2>& made, z64f* noise, z64f bend = 0) {
    constexpr z64s sampleSize = 10000;
    constexpr z64f medianOddness = 0.55, mostOddness = 8; // of normal noise with a deviation of 1
    const z64s rows = heights.rows, columns = heights.columns;
    Draw draw;
    Buffer<z64s> sample;
    TRY(sample.reserve(sampleSize));
    for (z64s i = 0; i < sampleSize; ++i) {
        const z64s y = 1 + draw(rows - 2), x = 1 + draw(columns - 2);
        const z64s found =
            given.at(y, x) > 0 ? frameNormals::oddness(heights, given, y, x) : frameNormals::isolated;
        if (found != frameNormals::isolated) TRY(sample.append(found));
    }
    *noise = std::max(z64f(medianOf(sample)) / medianOddness, 1.0);
    const z64s limit = toInt64(std::max(mostOddness * *noise, bend));

    TRY(makeMap<z16s>(made, rows, columns));
    const Map<z16s> mask = mapOf<z16s>(made);
    return runInBands(queue, 1, rows - 1, [&](z64s begin, z64s end) -> zResult {
        for (z64s y = begin; y < end; ++y)
            for (z64s x = 1; x < columns - 1; ++x)
                mask.at(y, x) = given.at(y, x) > 0 && frameNormals::oddness(heights, given, y, x) <= limit;
        return 1;
    });
}

// Pixels with a mask above 0 are valid. `scale` is the size of a column, a row and a step.
inline zResult findNormals(RvoJobQueue* queue, zArray2* heights, const Map<z16s>& mask,
                           const zPoint3d64f& scale, SurfaceNormals& normals) {
    const Map<z32s> given = mapOf<z32s>(heights);
    if (given.rows < 3 || given.columns < 3) return zFailure_BadArgument;
    if (mask.rows != given.rows || mask.columns != given.columns) return zFailure_BadArgument;
    Owned<zArray2> regular;
    constexpr z64f mostBent = 0.3; // of a column: on a ball 20 columns wide, at a slope of 45 degrees
    TRY(leaveOutOutliers(queue, given, mask, regular, &normals.noise, mostBent * scale.x / scale.z));
    Owned<RvoNormalMap> tool;
    TRY(RvoNormalMap_Construct(tool.out(), nullptr));
    TRY(RvoNormalMap_SetJobQueue(tool, queue));
    TRY(RvoNormalMap_SetMaskMap(tool, regular, 1));
    TRY(RvoNormalMap_SetSmoothWidth(tool, normals.wanted));
    TRY(makeMap<zPoint3d16s>(normals.map, given.rows, given.columns));
    TRY(RvoNormalMap_NormalVectorMap(tool, heights, normals.map, &scale));
    normals.width = RvoNormalMap_SmoothWidth(tool);
    return 1;
}

// Gives the selected frame these normals.
inline zResult keepFrameNormals(RVOElementSurfaceData* surface, SurfaceNormals& normals) {
    TRY(RVOElementSurfaceData_SetNormalMap(surface, normals.map.release()));
    TRY(RVOElementSurfaceData_SetNormalWidth(surface, normals.wanted));
    return RVOElementSurfaceData_SetNormalMode(surface, frameNormals::ofNormals);
}

// The normals of the selected frame, for all of its valid pixels and with the usual smoothing. They are found
// once, and again when the heights have changed. The surface keeps them.
inline zResult useFrameNormals(RVOElementSurfaceData* surface, Map<zPoint3d16s>* normals) {
    CHECK(surface);
    zArray2* const heights = RVOElementSurfaceData_HeightMap(surface);
    const Map<z32s> given = mapOf<z32s>(heights);
    if (!given) return zFailure_BadArgument;
    *normals = mapOf<zPoint3d16s>(RVOElementSurfaceData_NormalMap(surface));
    const bool fits = *normals && normals->rows == given.rows && normals->columns == given.columns &&
                      RVOElementSurfaceData_NormalMode(surface) == frameNormals::ofNormals &&
                      RVOElementSurfaceData_NormalWidth(surface) == SurfaceNormals{}.wanted;
    if (fits) return 1;
    SurfaceNormals found;
    const zPoint3d64f scale =
        RVOElementSurfaceData_Scale(surface, RVOElementSurfaceData_SensorIndex(surface));
    TRY(findNormals(RVOElementSurfaceData_JobQueue(surface), heights,
                    mapOf<z16s>(RVOElementSurfaceData_MaskMap(surface)), scale, found));
    *normals = mapOf<zPoint3d16s>(found.map);
    return keepFrameNormals(surface, found);
}
