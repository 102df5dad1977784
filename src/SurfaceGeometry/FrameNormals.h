// The surface normals of a height map, and those that a frame keeps for all tools.
#pragma once

#include "DataManage/RVOElementSurfaceData.h"
#include "Platform/Class.h"
#include "SurfaceGeometry/RegularPixels.h"
#include "SurfaceGeometry/RVONormalMap.h"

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

}

// Pixels with a mask above 0 are valid. `scale` is the size of a column, a row and a step.
inline zResult findNormals(RvoJobQueue* queue, zArray2* heights, const Map<z16s>& mask,
                           const zPoint3d64f& scale, SurfaceNormals& normals) {
    const Map<z32s> given = mapOf<z32s>(heights);
    if (given.rows < 3 || given.columns < 3) return zFailure_BadArgument;
    if (mask.rows != given.rows || mask.columns != given.columns) return zFailure_BadArgument;
    Owned<zArray2> regular;
    constexpr z64f mostBent = 0.3; // of a column: on a ball 20 columns wide, at a slope of 45 degrees
    TRY(findRegularPixels(queue, given, mask, mostBent * scale.x / scale.z, regular, &normals.noise));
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
