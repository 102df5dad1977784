#include "Utilities/RvoGeomCommon.h"

#include "Platform/Numbers.h"

#include <cmath>
#include <span>

z32s RvoGeomCommon_FFTWidth(z32u length) {
    z32s width = 2;
    while (width < 65536 && z32u(width) < length) width *= 2;
    return width;
}

zResult RvoGeomCommon_CalculateRange64s(z64s* low, z64s* high, z64s sum, z64s squareSum, z32s count,
                                        z64f factor) {
    if (!low || !high) return zFailure_BadArgument;
    *low = *high = 0;
    if (count <= 0) return 1;
    const z64f mean = z64f(sum) / count;
    const z64f deviation = factor * std::sqrt(std::abs(z64f(squareSum) / count - mean * mean));
    *low = toInt64(mean - deviation);
    *high = toInt64(mean + deviation);
    return 1;
}

zResult RvoGeomCommon_SetEmptySensorFrameBaseParams(RvoSensorFrameBaseParams* frame) {
    if (!frame) return zFailure_BadArgument;
    *frame = {};
    return 1;
}

zResult RvoGeomCommon_CheckScale(z64f* scale) {
    if (!scale) return zFailure_BadArgument;
    for (z64f& factor : std::span(scale, 3))
        if (!(factor > 1e-9)) factor = 1e-9; // also for what is no number
    return 1;
}
