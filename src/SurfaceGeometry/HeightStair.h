// The step that a sensor rounds heights to, where it is wider than that of the map: slanting faces then
// consist of terraces.
#pragma once

#include "Platform/Class.h"

// In the map's steps, 1 when there is no wider one. The mask is above 0 where there is data.
zResult findHeightStair(const Map<z32s>& heights, const Map<z16s>& mask, const zPoint3d64f& scale,
                        z64f* stair);

// How near to a plane its points lie at best, in the map's steps.
constexpr z64f accuracyOf(z64f stair) {
    constexpr z64f ofRounding = 0.3; // its deviation
    return ofRounding * stair > 1 ? ofRounding * stair : 1;
}
