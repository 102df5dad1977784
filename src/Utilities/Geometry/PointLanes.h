// Points and directions in one register each, for loops that fetch them from all over a mesh.
#pragma once

#include "Utilities/Geometry/Vector.h"

// x, y, z, and a fourth lane without a meaning: what follows the point in memory. Arrays and buffers have
// room for it behind their last item; single points don't.
using PointLanes [[gnu::vector_size(16), gnu::aligned(4), gnu::may_alias]] = z32f;

#if defined(__SANITIZE_THREAD__) // another thread may just be writing what follows
inline PointLanes lanesOf(const zPoint3d32f& p) { return PointLanes{p.x, p.y, p.z, 0}; }
#else
inline const PointLanes& lanesOf(const zPoint3d32f& p) { return reinterpret_cast<const PointLanes&>(p); }
#endif
inline zPoint3d32f pointOf(const PointLanes& p) { return {p[0], p[1], p[2]}; }

// The same in double precision.
struct WidePoint {
    using Lanes [[gnu::vector_size(32)]] = z64f;

    explicit WidePoint(const zPoint3d32f& point) {
        const PointLanes& p = lanesOf(point);
        lanes = Lanes{p[0], p[1], p[2], p[3]};
    }
    Lanes lanes;
};
