// Which way round cones stand.
#pragma once

#include "Platform/zBase.h"

// A cone item lies in the cone's middle, its z axis along the axis. Its dimension holds the diameter of the
// end at -z, that of the end at +z, and the length between them.
struct ConeShape {
    z64f lower = 0, upper = 0, length = 0; // radii and mm

    static ConeShape of(const zPoint3d64f& dimension) {
        return {dimension.x / 2, dimension.y / 2, dimension.z};
    }
    zPoint3d64f dimension() const { return {2 * lower, 2 * upper, length}; }

    z64f slope() const { return length != 0 ? (upper - lower) / length : 0; }
    z64f radiusAt(z64f z) const { return (lower + upper) / 2 + slope() * z; }
};
