// The colour space of JPEG images, in integers with 12 fractional bits.
#pragma once

#include "Platform/zBase.h"

// For loops over pixels; all values are 0 to 255.
constexpr z32s clampToByte(z32s value) { return value < 0 ? 0 : value > 255 ? 255 : value; }
constexpr z32s redOf(z32s y, z32s, z32s cr) { return clampToByte(y + ((5743 * (cr - 128) + 2048) >> 12)); }
constexpr z32s greenOf(z32s y, z32s cb, z32s cr) {
    return clampToByte(y - ((1410 * (cb - 128) + 2925 * (cr - 128) + 2048) >> 12));
}
constexpr z32s blueOf(z32s y, z32s cb, z32s) { return clampToByte(y + ((7258 * (cb - 128) + 2048) >> 12)); }
constexpr z32s lumaOf(z32s r, z32s g, z32s b) {
    return clampToByte((1225 * r + 2404 * g + 467 * b + 2048) >> 12);
}
constexpr z32s blueChromaOf(z32s r, z32s g, z32s b) {
    return clampToByte((526336 - 691 * r - 1357 * g + 2048 * b) >> 12);
}
constexpr z32s redChromaOf(z32s r, z32s g, z32s b) {
    return clampToByte((526336 + 2048 * r - 1715 * g - 333 * b) >> 12);
}

SXL_API z8u RvoGeomMath_YCbCrToR(z32s y, z32s cb, z32s cr);
SXL_API z8u RvoGeomMath_YCbCrToG(z32s y, z32s cb, z32s cr);
SXL_API z8u RvoGeomMath_YCbCrToB(z32s y, z32s cb, z32s cr);
SXL_API z8u RvoGeomMath_RGBToY(z8u r, z8u g, z8u b);
SXL_API z8u RvoGeomMath_RGBToCb(z8u r, z8u g, z8u b);
SXL_API z8u RvoGeomMath_RGBToCr(z8u r, z8u g, z8u b);
