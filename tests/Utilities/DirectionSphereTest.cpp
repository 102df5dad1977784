/*
 * Checks angles counted in turns, evenly spaced directions, and a sphere of directions with the
 * maps that look things up on it. Expected values come from the standard arctangent, from the
 * counts of a split icosahedron and from searches through all directions. A sphere has to be built
 * before its maps, which are made from it.
 */
#include "Library.h"

#include "Utilities/Geometry/AngleTable.h"
#include "Utilities/Geometry/DirectionSphere.h"
#include "Utilities/Geometry/RvoGeomMath.h"
#include "Utilities/Geometry/Vector.h"

#include <set>

namespace {

TEST(AngleTableTest, TurnsOfAreThoseOfTheArctangentInAllDirections) {
    z64f worst = 0;
    for (int i = 0; i < 100000; ++i) {
        const z64f angle = i * 2 * std::numbers::pi / 100000, radius = 1e-3 * std::pow(10, i % 7);
        const z32f x = z32f(radius * std::cos(angle)), y = z32f(radius * std::sin(angle));
        // The exact angle is taken from the rounded x and y, so that their rounding doesn't count
        // as an error of turnsOf.
        const z64f exact = std::atan2(z64f(y), z64f(x)) / (2 * std::numbers::pi);
        const z64f error = turnsOf(y, x) - exact;
        // Whole turns don't count: straight down, atan2 gives -0.25 and turnsOf 0.75, and the
        // difference of 1 is rounded away.
        worst = std::max(worst, std::abs(error - std::round(error)));
    }
    EXPECT_LT(worst, 1e-7);
    // The result can be a full 1: an angle just below zero rounds up to it, whereas a y of -0
    // gives 0. Code that makes an index of the turns has to allow for both ends.
    const struct {
        z32f x, y, turns;
    } cases[] = {{1, 0, 0}, {0, 1, 0.25f}, {-1, 0, 0.5f},  {0, -1, 0.75f},
                 {0, 0, 0}, {1, -0.f, 0},  {1, -1e-20f, 1}};
    for (const auto& [x, y, turns] : cases) EXPECT_EQ(turnsOf(y, x), turns) << x << " " << y;
}

TEST(AngleTableTest, DirectionsGoRoundInEqualSteps) {
    zPoint32f directions[360];
    fillDirections(directions, 360);
    for (int i = 1; i < 360; ++i) EXPECT_NEAR(turnsOf(directions[i].y, directions[i].x), i / 360., 1e-6) << i;
}

TEST(DirectionSphereTest, IsClosedAndEvenWithItsNeighboursInOrder) {
    for (const z32s levels : {0, 1, 4}) {
        DirectionSphere sphere;
        ASSERT_EQ(sphere.build(levels), 1);
        // Each level splits a triangle into four. Level 4 has 256 parts for each of the 20 first
        // triangles, which makes 5120 triangles and 2562 directions.
        const z64s parts = z64s(1) << 2 * levels;
        ASSERT_EQ(sphere.directions().size(), 10 * parts + 2);
        ASSERT_EQ(sphere.triangles().size(), 20 * parts);

        const auto point = [&](z32s i) { return toDouble(sphere.directions()[i]); };
        std::set<std::pair<z32s, z32s>> edges;
        for (const auto [a, b, c] : sphere.triangles()) {
            // A positive product means that the corners run counterclockwise when seen from
            // outside.
            EXPECT_GT(dot(cross(point(a), point(b)), point(c)), 0);
            // Edges are kept with their direction. One that came twice would belong to two
            // triangles of opposite sense; the reverse of each, looked for below, shows that there
            // is no gap.
            for (const auto& edge : {std::pair(a, b), {b, c}, {c, a}}) EXPECT_TRUE(edges.insert(edge).second);
        }
        for (const auto& [a, b] : edges) EXPECT_TRUE(edges.count({b, a}));

        for (z32s d = 0; d < sphere.directions().size(); ++d) {
            const DirectionSphere::Ring& ring = sphere.around(d);
            // The 12 corners of the icosahedron come first and have five neighbours. Those added
            // by splitting have six.
            ASSERT_EQ(ring.count, d < 12 ? 5 : 6);
            std::set<z32s> close = {d};
            for (z32s i = 0; i < ring.count; ++i) {
                // Triangle i of a ring lies between neighbours i and i + 1, and the last one
                // closes the ring with neighbour 0.
                const z32s next = ring.direction[(i + 1) % ring.count];
                EXPECT_TRUE(edges.count({ring.direction[i], next})) << d;
                const auto [a, b, c] = sphere.triangles()[ring.triangle[i]];
                EXPECT_EQ(std::set({a, b, c}), std::set({d, ring.direction[i], next}));
                close.insert(next);
            }
            const DirectionSphere::SecondRing second = sphere.secondAround(d);
            std::set<z32s> further;
            for (const auto& [a, b] : edges)
                if (close.count(a) && a != d && !close.count(b)) further.insert(b);
            EXPECT_EQ(std::set(second.direction, second.direction + second.count), further) << d;
            // The sets hide repeated entries, so the count is compared as well.
            EXPECT_EQ(second.count, z32s(further.size()));
        }
    }
    EXPECT_NE(DirectionSphere().build(9), 1);
}

TEST(DirectionSphereTest, MapsNameTheNearestDirectionAndTheTriangleAround) {
    DirectionSphere sphere;
    DirectionMap directions, triangles;
    ASSERT_EQ(sphere.build(4), 1);
    ASSERT_EQ(directions.build(sphere, DirectionMap::Content::Directions, 180), 1);
    ASSERT_EQ(triangles.build(sphere, DirectionMap::Content::Triangles, 180), 1);
    for (int i = 0; i < 3000; ++i) {
        // A spiral from pole to pole: equal steps in z with a constant turn spread the points
        // evenly over the sphere.
        const z64f z = 1 - (i + 0.5) / 1500, angle = 2.399963 * i, radius = std::sqrt(1 - z * z);
        const zPoint3d64f v = {radius * std::cos(angle), radius * std::sin(angle), z};
        // The lengths run from 0.1 to 4.1, as the lookups must not depend on unit vectors.
        const zPoint3d32f scaled = toFloat((i % 5 + 0.1) * v);
        const auto closeness = [&](z32s d) { return dot(v, toDouble(sphere.directions()[d])); };
        z64f best = -1;
        for (z32s d = 0; d < sphere.directions().size(); ++d) best = std::max(best, closeness(d));
        // Closeness is compared, not the index, so either of two equally near directions will do.
        EXPECT_EQ(closeness(sphere.nearest(scaled, 0)), best);
        // A cell is half a degree wide.
        EXPECT_LT(std::acos(closeness(directions.at(scaled))) - std::acos(best), 0.013) << i;

        const auto [a, b, c] = sphere.triangles()[triangles.at(scaled)];
        for (const auto& [from, to] : {std::pair(a, b), {b, c}, {c, a}}) {
            const zPoint3d64f inwards =
                normalized(cross(toDouble(sphere.directions()[from]), toDouble(sphere.directions()[to])));
            // The point may lie outside an edge of the named triangle by 0.009 radians, about half
            // a degree, since a whole cell of the map shares one triangle.
            EXPECT_GT(dot(inwards, v), -0.009) << i;
        }
    }
}

}
