// Conversions that give the same result with every compiler.
#pragma once

#include "Platform/zBase.h"

#include <limits>

// Truncates toward zero. Values outside the range, and those that are no number, give the lowest integer.
inline z32s toInt32(z64f value) {
    return value > -2147483649.0 && value < 2147483648.0 ? z32s(value) : std::numeric_limits<z32s>::min();
}
// Rounds halves away from zero.
inline z32s roundInt32(z64f value) { return toInt32(value > 0 ? value + 0.5 : value - 0.5); }
inline z64s toInt64(z64f value) {
    return value >= -9223372036854775808.0 && value < 9223372036854775808.0
               ? z64s(value)
               : std::numeric_limits<z64s>::min();
}

// Truncates toward zero. Values outside the range give the nearest integer. Loops with it are vectorised.
inline z32s clampToInt32(z64f value) {
    constexpr z64f most = 2147483647;
    value = value > -most ? value : -most;
    return z32s(value < most ? value : most);
}

// From -most to most. Loops with it are vectorised, those with std::clamp aren't.
inline z32s clampAround0(z32s value, z32s most) {
    value = value < most ? value : most;
    return value > -most ? value : -most;
}
