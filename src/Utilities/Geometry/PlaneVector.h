// Arithmetic with points and directions of a plane, as Vector.h has it for space.
#pragma once

#include "Utilities/Geometry/Vector.h"

constexpr zPoint64f operator+(zPoint64f a, zPoint64f b) { return {a.x + b.x, a.y + b.y}; }
constexpr zPoint64f operator-(zPoint64f a, zPoint64f b) { return {a.x - b.x, a.y - b.y}; }
constexpr zPoint64f operator*(z64f factor, zPoint64f a) { return {factor * a.x, factor * a.y}; }

constexpr z64f dot(zPoint64f a, zPoint64f b) { return a.x * b.x + a.y * b.y; }
constexpr z64f cross(zPoint64f a, zPoint64f b) {
    return a.x * b.y - a.y * b.x;
} // above 0: b lies to the left
inline z64f lengthOf(zPoint64f a) { return std::sqrt(dot(a, a)); }
inline zPoint64f normalized(zPoint64f a) { // a zero vector stays zero
    const z64f length = lengthOf(a);
    return length > 0 ? zPoint64f{a.x / length, a.y / length} : a;
}

constexpr zPoint64f toDouble(zPoint32f p) { return {p.x, p.y}; }
constexpr zPoint32f toFloat(zPoint64f p) { return {z32f(p.x), z32f(p.y)}; }
