// Directions that lie evenly over the sphere, and what finds the one nearest to a vector by a look-up.
#pragma once

#include "Platform/Class.h"
#include "Utilities/Geometry/Vector.h"

#include <algorithm>
#include <cmath>
#include <numbers>

// Splits each triangle of a closed surface into four, at points that middle(a, b) gives for the ends of an
// edge. The parts of triangle t are 4t to 4t + 3: the middle one, then those at its corners b, c and a. At
// most six edges meet in a point, and so it stays.
template <class Triangle, class Middle>
zResult splitTriangles(Buffer<zPoint3d64f>& points, Buffer<Triangle>& triangles, Middle&& middle) {
    struct Edges { // from a point to those with higher numbers
        z32s count = 0;
        z32s other[6] = {}, middle[6] = {};
    };
    Buffer<Edges> edges;
    Buffer<Triangle> parts;
    TRY(edges.allocate(points.size()));
    TRY(parts.reserve(triangles.size() * 4));
    TRY(points.reserve(points.size() + triangles.size() * 3 / 2));
    const auto split = [&](z32s a, z32s b) {
        Edges& known = edges[std::min(a, b)];
        const z32s other = std::max(a, b);
        for (z32s i = 0; i < known.count; ++i)
            if (known.other[i] == other) return known.middle[i];
        const z32s number = z32s(points.size());
        points.appendReserved(middle(points[a], points[b]));
        known.other[known.count] = other;
        return known.middle[known.count++] = number;
    };
    for (const auto [a, b, c] : triangles) {
        const z32s ab = split(a, b), ac = split(a, c), bc = split(b, c);
        for (const Triangle& part : {Triangle{bc, ac, ab}, {ab, b, bc}, {ac, bc, c}, {a, ab, ac}})
            TRY(parts.append(part));
    }
    triangles = std::move(parts);
    return 1;
}

// An icosahedron whose triangles are split into four, level by level, with all corners on the unit sphere:
// 10 * 4^levels + 2 directions and 20 * 4^levels triangles. Levels 4 to 7 have steps of 4.3, 2.2, 1.1 and 0.5
// degrees. Direction 0 is +z, and direction 11 -z.
class DirectionSphere {
public:
    // The directions around another one, counter-clockwise seen from outside.
    struct Ring {
        z32s count = 0; // 5 around the icosahedron's corners, which are the directions 0 to 11; else 6
        z32s direction[6] = {};
        z32s triangle[6] = {}; // between the direction in this place and the next
    };
    struct SecondRing {
        z32s count = 0; // 10 to 12
        z32s direction[12] = {};
    };

    zResult build(z32s levels); // 0 to 8

    const Buffer<zPoint3d32f>& directions() const { return directions_; }
    // Three directions each, counter-clockwise seen from outside; in the order of splitTriangles.
    const Buffer<zPoint3d32s>& triangles() const { return triangles_; }
    const Ring& around(z32s direction) const { return rings_[direction]; }
    SecondRing secondAround(z32s direction) const; // the neighbours' other neighbours

    // Goes from neighbour to neighbour: quick when it starts close by.
    z32s nearest(zPoint3d32f vector, z32s start) const;

private:
    zResult linkNeighbours();

    Buffer<zPoint3d32f> directions_;
    Buffer<zPoint3d32s> triangles_;
    Buffer<Ring> rings_;
};

// The sphere as the faces of a cube, each with a grid of cells that name a direction or triangle of it.
class DirectionMap {
public:
    enum class Content { Directions, Triangles };
    // `cells` for the edge of a face: 90 / cells is about the size of a cell in degrees.
    zResult build(const DirectionSphere& sphere, Content content, z32s cells);

    // The vector may have any length; one of length 0 gives an item, too.
    z32s at(zPoint3d32f vector) const { return items_[cellOf(vector)]; }

private:
    z64s cellOf(zPoint3d32f v) const {
        const z32f x = std::abs(v.x), y = std::abs(v.y), z = std::abs(v.z);
        const bool alongZ = z >= x && z >= y, alongY = !alongZ && y >= x;
        const z32f depth = alongZ ? v.z : alongY ? v.y : v.x;
        const z32f across = alongZ || alongY ? v.x : v.y, up = alongZ ? v.y : v.z;
        const z32f scale = z32f(cells_) / 2 / std::max(std::abs(depth), 1e-30f);
        const z64s face = (alongZ ? 0 : alongY ? 2 : 4) + (depth < 0);
        return (face * cells_ + cellAlong(up * scale)) * cells_ + cellAlong(across * scale);
    }
    z64s cellAlong(z32f place) const {
        return z64s(std::min(std::max(place + z32f(cells_) / 2, 0.f), z32f(cells_ - 1)));
    }
    zPoint3d32f middleOf(z32s face, z32s row, z32s column) const;

    z32s cells_ = 0;
    Buffer<z32s> items_;
};

// ---- how it is made

namespace directionSphere {

constexpr zPoint3d32s icosahedron[20] = {{0, 1, 2},  {0, 2, 3},  {0, 3, 4},  {0, 4, 5},   {0, 5, 1},
                                         {1, 6, 2},  {2, 6, 7},  {2, 7, 3},  {3, 7, 8},   {3, 8, 4},
                                         {4, 8, 9},  {4, 9, 5},  {5, 9, 10}, {5, 10, 1},  {10, 6, 1},
                                         {11, 7, 6}, {11, 8, 7}, {11, 9, 8}, {11, 10, 9}, {11, 6, 10}};

// Two rings of five between the poles; each edge between the rings spans 36 degrees around the axis.
inline zPoint3d64f cornerOf(z32s index) {
    if (index == 0) return {0, 0, 1};
    if (index == 11) return {0, 0, -1};
    const bool isLower = index > 5;
    const z64f angle = (isLower ? 36 + 72 * (index - 6) : 72 * (index - 1)) * std::numbers::pi / 180;
    const z64f z = 1 / std::sqrt(5.0), radius = 2 * z;
    return {radius * std::cos(angle), radius * std::sin(angle), isLower ? -z : z};
}

inline z32f dot(zPoint3d32f a, zPoint3d32f b) { return a.x * b.x + a.y * b.y + a.z * b.z; }

}

inline zResult DirectionSphere::build(z32s levels) {
    if (levels < 0 || levels > 8) return zFailure_BadArgument;
    const z64s last = 10 * (z64s(1) << 2 * levels) + 2;
    Buffer<zPoint3d64f> points;
    TRY(points.reserve(last));
    for (z32s i = 0; i < 12; ++i) TRY(points.append(directionSphere::cornerOf(i)));
    triangles_.clear();
    for (const zPoint3d32s& triangle : directionSphere::icosahedron) TRY(triangles_.append(triangle));
    for (z32s level = 0; level < levels; ++level)
        TRY(splitTriangles(points, triangles_,
                           [](zPoint3d64f a, zPoint3d64f b) { return normalized(a + b); }));

    TRY(directions_.allocate(points.size()));
    std::transform(points.begin(), points.end(), directions_.begin(), toFloat);
    return linkNeighbours();
}

inline zResult DirectionSphere::linkNeighbours() {
    TRY(rings_.allocate(directions_.size()));
    for (z32s t = 0; t < triangles_.size(); ++t) {
        const auto [a, b, c] = triangles_[t];
        for (const zPoint3d32s& from : {zPoint3d32s{a, b, c}, {b, c, a}, {c, a, b}}) {
            Ring& ring = rings_[from.x];
            ring.direction[ring.count] = from.y;
            ring.triangle[ring.count++] = t;
        }
    }
    // Each triangle leads from one neighbour to the next.
    for (z32s d = 0; d < rings_.size(); ++d) {
        Ring& ring = rings_[d];
        for (z32s i = 0; i + 1 < ring.count; ++i) {
            const auto [a, b, c] = triangles_[ring.triangle[i]];
            const z32s next = a == d ? c : b == d ? a : b;
            const z32s place =
                z32s(std::find(ring.direction + i + 1, ring.direction + ring.count, next) - ring.direction);
            std::swap(ring.direction[i + 1], ring.direction[place]);
            std::swap(ring.triangle[i + 1], ring.triangle[place]);
        }
    }
    return 1;
}

inline DirectionSphere::SecondRing DirectionSphere::secondAround(z32s direction) const {
    SecondRing second;
    const Ring& first = around(direction);
    for (z32s i = 0; i < first.count; ++i) {
        // Around a neighbour follow the centre, the neighbour before, those further out, and the neighbour
        // after. The last one further out is the next neighbour's first.
        const Ring& ring = around(first.direction[i]);
        const z32s centre =
            z32s(std::find(ring.direction, ring.direction + ring.count, direction) - ring.direction);
        for (z32s k = 2; k < ring.count - 2; ++k)
            second.direction[second.count++] = ring.direction[(centre + k) % ring.count];
    }
    return second;
}

inline z32s DirectionSphere::nearest(zPoint3d32f vector, z32s start) const {
    z32s best = start;
    z32f closeness = directionSphere::dot(directions_[start], vector);
    for (z32s from = -1; from != best;) {
        from = best;
        const Ring& ring = rings_[from];
        for (z32s i = 0; i < ring.count; ++i) {
            const z32f other = directionSphere::dot(directions_[ring.direction[i]], vector);
            if (other <= closeness) continue;
            closeness = other;
            best = ring.direction[i];
        }
    }
    return best;
}

namespace directionSphere {

// The triangle at the nearest direction in which the vector lies.
inline z32s triangleAt(const DirectionSphere& sphere, z32s nearest, zPoint3d32f vector) {
    const DirectionSphere::Ring& ring = sphere.around(nearest);
    const auto closeness = [&](z32s i) {
        return dot(sphere.directions()[ring.direction[i % ring.count]], vector);
    };
    z32s best = 0;
    for (z32s i = 1; i < ring.count; ++i)
        if (closeness(i) + closeness(i + 1) > closeness(best) + closeness(best + 1)) best = i;
    return ring.triangle[best];
}

}

inline zPoint3d32f DirectionMap::middleOf(z32s face, z32s row, z32s column) const {
    const z32f depth = face % 2 ? -1.f : 1.f;
    const z32f across = (2 * z32f(column) + 1) / z32f(cells_) - 1,
               up = (2 * z32f(row) + 1) / z32f(cells_) - 1;
    return face < 2   ? zPoint3d32f{across, up, depth}
           : face < 4 ? zPoint3d32f{across, depth, up}
                      : zPoint3d32f{depth, across, up};
}

inline zResult DirectionMap::build(const DirectionSphere& sphere, Content content, z32s cells) {
    if (cells < 1 || cells > 10000 || sphere.directions().empty()) return zFailure_BadArgument;
    cells_ = cells;
    TRY(items_.allocate(z64s(6) * cells * cells));
    z32s nearest = 0;
    z32s* item = items_.data();
    for (z32s face = 0; face < 6; ++face)
        for (z32s row = 0; row < cells; ++row)
            for (z32s column = 0; column < cells; ++column) {
                const zPoint3d32f middle = middleOf(face, row, column);
                nearest = sphere.nearest(middle, nearest);
                *item++ = content == Content::Directions
                              ? nearest
                              : directionSphere::triangleAt(sphere, nearest, middle);
            }
    return 1;
}
