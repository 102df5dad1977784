#pragma once

#include "Platform/Numbers.h"
#include "Platform/zBase.h"

// A way from the middle of a cloud, counted in steps. The caller chooses these so wide that 16 bits suffice.
inline zPoint3d16s packPoint(const zPoint3d64f& way, const zPoint3d64f& step) {
    return {z16s(roundInt32(way.x / step.x)), z16s(roundInt32(way.y / step.y)),
            z16s(roundInt32(way.z / step.z))};
}
