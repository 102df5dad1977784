/*
 * Small stateless helpers for numbers, ranges, bits and texts, together with the setup and release
 * of a sensor frame's record. Where a result goes through a pointer, null is refused before
 * anything is written.
 */
#include "Utilities/Maps/RvoGeomCommon.h"

#include "Platform/Class.h"
#include "Platform/Numbers.h"

#include <algorithm>
#include <bit>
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
    // The variance is the mean of the squares minus the square of the mean. Rounding can push it
    // slightly below 0 for nearly equal numbers, hence the absolute value. The numbers 2 and 4
    // with factor 2 have mean 3 and variance 10 - 9 = 1, so the range is 1 to 5.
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

void dropMaps(RvoSensorFrameBaseParams& frame) {
    for (zArray2** map : {&frame.height, &frame.mask, &frame.intensity}) {
        if (frame.ownsMaps) xzObject_DestroyImpl(*map);
        *map = nullptr;
    }
    frame.ownsMaps = 0;
}

zResult RvoGeomCommon_CheckScale(z64f* scale) {
    if (!scale) return zFailure_BadArgument;
    for (z64f& factor : std::span(scale, 3))
        if (!(factor > 1e-9)) factor = 1e-9; // also for what is no number
    return 1;
}

z32s RvoGeomCommon_MedianValue32S(z32s a, z32s b, z32s c) {
    return std::max(std::min(a, b), std::min(std::max(a, b), c));
}

z32s RvoGeomCommon_GetBit(z32s n) { return n > 0 ? std::bit_width(z32u(n)) - 1 : 0; }

z32s RvoGeomCommon_Polyn2dOrder(z32s coefficientCount) {
    // Order n has (n + 1)(n + 2) / 2 coefficients, and the loop tests the count of the next order:
    // 6 coefficients pass 3 and 6 but not 10, which gives order 2.
    z32s order = 0;
    while (order < 8 && (order + 2) * (order + 3) / 2 <= coefficientCount) ++order;
    return order;
}

zBool RvoGeomCommon_CheckRangeLimit(z32s size, z32s* start, z32s* end) {
    if (!start || !end) return 0;
    *start = std::max(*start, 0);
    *end = std::min(*end, size);
    // The 64-bit difference can't overflow, and a reversed range counts as too narrow.
    if (z64s(*end) - *start >= 2) return 1;
    *start = 0;
    *end = size;
    return 0;
}

zResult RvoGeomCommon_AdjustStartAndSizeForSamplingStep(z32s index, z64u blockSize, z32s step, z32u* start,
                                                        z32u* size) {
    if (!start || !size) return zFailure_BadArgument;
    if (step < 2) return 1;
    // Block 1 of size 10 with step 4 begins at 10, which is 2 past a multiple, so it moves by 2 to
    // 12. The outer remainder turns a full step into 0 for blocks that begin on a sample.
    const z64u width = z64u(step), offset = (width - z64u(index) * blockSize % width) % width;
    *start += z32u(offset);
    *size -= std::min(z32u(offset), *size); // a block between two samples has none
    return 1;
}

z32f RvoGeomCommon_CheckPhaseRange(z32f value, z32f halfPeriod) {
    if (value > halfPeriod) return value - 2 * halfPeriod;
    return value < -halfPeriod ? value + 2 * halfPeriod : value;
}

z8u RvoGeomCommon_SetBitStatus8u(z8u status, z8u flag, z32u set) {
    if (set) return status | flag;
    return status & flag ? z8u(status - flag) : status;
}

zResult RvoGeomCommon_SetBitToString(z8u value, char* text) {
    if (!text) return zFailure_BadArgument;
    // Fills text[1] to text[8], highest bit first, and adds no terminator: 5 gives 00000101.
    for (z32s i = 1; i <= 8; ++i) text[i] = value >> (8 - i) & 1 ? '1' : '0';
    return 1;
}

zResult RvoGeomCommon_StrUpper(char* text) {
    if (!text) return zFailure_BadArgument;
    for (; *text; ++text)
        if (*text >= 'a' && *text <= 'z') *text += 'A' - 'a';
    return 1;
}

zResult RvoGeomCommon_RegionInit(RvoRegion3d* region, z64f x, z64f y, z64f z, z64f sizeX, z64f sizeY,
                                 z64f sizeZ) {
    if (!region) return zFailure_BadArgument;
    *region = {{x, y, z}, {sizeX, sizeY, sizeZ}, 0};
    return 1;
}
