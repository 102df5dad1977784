// Arithmetic with points and directions.
#pragma once

#include "Platform/zBase.h"

#include <cmath>

constexpr zPoint3d64f operator+(zPoint3d64f a, zPoint3d64f b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
constexpr zPoint3d64f operator-(zPoint3d64f a, zPoint3d64f b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
constexpr zPoint3d64f operator-(zPoint3d64f a) { return {-a.x, -a.y, -a.z}; }
constexpr zPoint3d64f operator*(z64f factor, zPoint3d64f a) {
    return {factor * a.x, factor * a.y, factor * a.z};
}
constexpr zPoint3d64f& operator+=(zPoint3d64f& a, zPoint3d64f b) { return a = a + b; }

constexpr z64f dot(zPoint3d64f a, zPoint3d64f b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
constexpr zPoint3d64f cross(zPoint3d64f a, zPoint3d64f b) {
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}
inline z64f lengthOf(zPoint3d64f a) { return std::sqrt(dot(a, a)); }
inline zPoint3d64f normalized(zPoint3d64f a) { // a zero vector stays zero
    const z64f length = lengthOf(a);
    return length > 0 ? zPoint3d64f{a.x / length, a.y / length, a.z / length} : a;
}

constexpr zPoint3d64f toDouble(zPoint3d32f p) { return {p.x, p.y, p.z}; }
constexpr zPoint3d32f toFloat(zPoint3d64f p) { return {z32f(p.x), z32f(p.y), z32f(p.z)}; }
