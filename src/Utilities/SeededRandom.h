// Random numbers by place: the same for a seed and an index, whichever worker asks first.
#pragma once

#include "Platform/zBase.h"

constexpr z64u randomBits(z64u seed, z64u index) {
    z64u x = (seed * 0x9E3779B97F4A7C15 ^ index) + 0x9E3779B97F4A7C15;
    x = (x ^ x >> 30) * 0xBF58476D1CE4E5B9;
    x = (x ^ x >> 27) * 0x94D049BB133111EB;
    return x ^ x >> 31;
}
// From 0 to below 1.
constexpr z64f randomAt(z64u seed, z64u index) { return z64f(randomBits(seed, index) >> 11) * 0x1p-53; }
