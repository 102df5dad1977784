#include "Utilities/RvoGeomMath.h"

#include <cmath>
#include <limits>
#include <numbers>

z64f RvoGeomMath_Atan2(z64f y, z64f x) {
    if (std::abs(x) > 0) return std::atan2(y, x);
    if (std::abs(y) > std::numeric_limits<z64f>::min()) return std::copysign(std::numbers::pi / 2, y);
    return 0;
}

z64f RvoGeomMath_Atan2InDeg(z64f y, z64f x) { return RvoGeomMath_Atan2(y, x) * 180 / std::numbers::pi; }
