#include "SurfaceGeometry/MainPlane.h"

#include "Platform/WideLoops.h"

#include <cmath>

WIDE_LOOPS z64s countCloser(const FittedPlane& plane, const z64f* x, const z64f* y, const z64f* z, z64s size,
                            z64f distance) {
    z64s count = 0;
    for (z64s i = 0; i < size; ++i) count += std::abs(z[i] - plane.at(x[i], y[i])) < distance;
    return count;
}
