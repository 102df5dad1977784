/*
 * Hands out the normals of a surface's height map. A map that the surface already holds is reused
 * if it fits; otherwise one is computed from heights, mask and scale, and stored there for the
 * next call.
 */
#include "SurfaceGeometry/FrameNormals.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "SurfaceGeometry/RVONormalMap.h"

zResult findFrameNormals(RVOElementSurfaceData* surface, zArray2** normals) {
    constexpr z32s ofNormals = 1; // the mode of a map of normals
    zArray2* const heights = RVOElementSurfaceData_HeightMap(surface);
    const z64s rows = zArray_Length(heights, 0), columns = zArray_Length(heights, 1);
    *normals = RVOElementSurfaceData_NormalMap(surface);
    const Map<zPoint3d16s> present = mapOf<zPoint3d16s>(*normals);
    // A map of another size, say 480 rows for 512 rows of heights, or in another mode is replaced.
    if (present && present.rows == rows && present.columns == columns &&
        RVOElementSurfaceData_NormalMode(surface) == ofNormals)
        return 1;

    const zPoint3d64f scale =
        RVOElementSurfaceData_Scale(surface, RVOElementSurfaceData_SensorIndex(surface));
    Owned<RvoNormalMap> tool;
    Owned<zArray2> made;
    TRY(RvoNormalMap_Construct(tool.out(), nullptr));
    TRY(RvoNormalMap_SetJobQueue(tool, RVOElementSurfaceData_JobQueue(surface)));
    TRY(RvoNormalMap_SetMaskMap(tool, RVOElementSurfaceData_MaskMap(surface), 1));
    TRY(makeMap<zPoint3d16s>(made, rows, columns));
    TRY(RvoNormalMap_NormalVectorMap(tool, heights, made, &scale));
    *normals = made;
    // The surface takes over the map, so the caller only borrows the pointer, copied before `made`
    // gives it up.
    TRY(RVOElementSurfaceData_SetNormalMap(surface, made.release()));
    // Without this mode the test above would turn the stored map down.
    return RVOElementSurfaceData_SetNormalMode(surface, ofNormals);
}
