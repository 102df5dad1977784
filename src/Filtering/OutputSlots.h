// The output slots of tools that take a form or waves off a height map.
#pragma once

#include "DataManage/RVOElementSurfaceData.h"
#include "InfoManage/RvoGlobalParams.h"
#include "Platform/Class.h"

struct DifferenceOutputs {
    zArray2 *heights, *differences;
    z16s firstMark, endMark; // of the pixels that are shown
};

// Fills the slots that ask for one of the maps. Heights lie where the frame does, differences around 0.
inline zResult writeDifferences(RVOElementSurfaceData* surface, z32s sensor, const DifferenceOutputs& maps) {
    const zPoint3d64f offset = RVOElementSurfaceData_Offset(surface, sensor);
    for (z32s slot = 0; slot < RVOElementSurfaceData_SurfaceOutCount(surface); ++slot) {
        if (!RVOElementSurfaceData_SurfaceOutEnabled(surface, slot)) continue;
        const z32s mode = RVOElementSurfaceData_SurfaceOutMode(surface, slot);
        const bool isHeights = mode == RvoSurfaceOutputType_Function;
        if (!isHeights && mode != RvoSurfaceOutputType_Difference) continue;
        TRY(RVOElementSurfaceData_OutputDifferenceMap(surface, isHeights ? maps.heights : maps.differences,
                                                      RVOElementSurfaceData_MaskMap(surface), maps.firstMark,
                                                      maps.endMark, slot));
        TRY(RVOElementSurfaceData_SetOutputOffset(surface, {offset.x, offset.y, isHeights ? offset.z : 0},
                                                  slot));
    }
    return 1;
}
