#include "Utilities/Drawing/RvoGeomFacet.h"
#include "Utilities/GeomChecks.h"

namespace {

TEST(GeomFacetTest, SortsCornersByX) {
    // The y values tell the corners apart.
    const struct {
        z32f x[3];
        int sorted[3], ordered[3];
    } cases[] = {{{1, 2, 3}, {0, 1, 2}, {0, 1, 2}}, {{1, 3, 2}, {0, 2, 1}, {0, 2, 1}},
                 {{2, 1, 3}, {1, 0, 2}, {1, 0, 2}}, {{3, 1, 2}, {1, 2, 0}, {1, 2, 0}},
                 {{2, 3, 1}, {2, 0, 1}, {2, 0, 1}}, {{3, 2, 1}, {2, 1, 0}, {2, 1, 0}},
                 {{1, 1, 0}, {2, 1, 0}, {2, 0, 1}}, {{0, 0, 5}, {0, 1, 2}, {0, 1, 2}},
                 {{5, 0, 0}, {1, 2, 0}, {2, 1, 0}}, {{2, 2, 2}, {0, 1, 2}, {2, 0, 1}},
                 {{0, 5, 0}, {0, 2, 1}, {2, 0, 1}}};
    for (const auto& [x, sorted, ordered] : cases) {
        SCOPED_TRACE(testing::Message() << x[0] << x[1] << x[2]);
        zPoint3d32f corners[] = {{x[0], 0, 0}, {x[1], 1, 0}, {x[2], 2, 0}}, a, b, c;
        const z32s facet[] = {0, 1, 2};
        const z8u values[] = {10, 11, 12};
        z8u valueA = 0, valueB = 0, valueC = 0;
        ASSERT_TRUE(RvoGeomCommon_OrderFacetCornersWithValues(&a, &b, &c, &valueA, &valueB, &valueC, values,
                                                              corners, facet, 0, 0, 9, 9));
        EXPECT_TRUE(a.y == z32f(ordered[0]) && b.y == z32f(ordered[1]) && c.y == z32f(ordered[2]));
        EXPECT_TRUE(valueA == 10 + ordered[0] && valueB == 10 + ordered[1] && valueC == 10 + ordered[2]);
        RvoGeomCommon_SortTriangle(corners);
        for (int i = 0; i < 3; ++i) EXPECT_EQ(corners[i].y, z32f(sorted[i]));
    }
}

TEST(GeomFacetTest, LeavesOutFacetsBesideTheWindow) {
    const zPoint3d32f points[] = {{99, 99, 9}, {2, 12, 0}, {5, 10, 0}, {3, 15, 0}};
    const z32s facet[] = {1, 2, 3};
    const struct {
        z32s left, top, right, bottom;
        bool isInside;
    } cases[] = {{0, 0, 20, 20, true},   {5, 0, 20, 20, true}, {6, 0, 20, 20, false},
                 {0, 0, 3, 20, true},    {0, 0, 2, 20, false}, {0, 15, 20, 20, true},
                 {0, 16, 20, 20, false}, {0, 0, 20, 11, true}, {0, 0, 20, 10, false}};
    for (const auto& w : cases) {
        zPoint3d32f a = {7, 7, 7}, b = a, c = a;
        EXPECT_EQ(
            RvoGeomCommon_OrderFacetCorners(&a, &b, &c, points, facet, w.left, w.top, w.right, w.bottom),
            w.isInside);
        EXPECT_EQ(a.x, w.isInside ? 2 : 7);
        EXPECT_EQ(b.x, w.isInside ? 3 : 7);
    }
    EXPECT_EQ(RvoGeomCommon_NearestTriangleCorner(points, facet, 5, 11), 2);
    EXPECT_EQ(RvoGeomCommon_NearestTriangleCorner(points, facet, 3, 20), 3);
    const zPoint3d32f tie[] = {{0, 0, 0}, {4, 0, 0}, {2, 9, 0}};
    const z32s tied[] = {1, 0, 2};
    EXPECT_EQ(RvoGeomCommon_NearestTriangleCorner(tie, tied, 2, 0), 1);
}

TEST(GeomFacetTest, GivesNormalsAndAreas) {
    const zPoint3d32f points[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {0, 1, 1}};
    const auto normal = [&](z32s a, z32s b, z32s c) {
        const z32s facet[] = {a, b, c};
        return toDouble(RvoGeomCommon_FacetNormal(points, facet));
    };
    expectNear(normal(0, 1, 3), {0, 0, 1}, 0);
    expectNear(normal(0, 3, 1), {0, 0, -1}, 0);
    expectNear(normal(2, 2, 2), {0, 0, 1}, 0);
    expectNear(normal(0, 1, 4), {0, -std::sqrt(0.5), std::sqrt(0.5)}, 1e-7);

    const zPoint3d32f tilted[] = {points[0], points[1], points[4]};
    expectNear(toDouble(RvoGeomCommon_AffineSurfaceNormal3(tilted, {1, 1, 0})), {0, 0, 1}, 0);
    expectNear(toDouble(RvoGeomCommon_AffineSurfaceNormal3(tilted, {5, 1, 2})), normalized({0, -2, 1}), 1e-7);

    zPoint3d64f n = {};
    z64f area = 7;
    const z32s square[] = {0, 1, 2, 3};
    expectNear(RvoGeomCommon_PolygonNormal(&n, points, square, &area, 4), {0, 0, 1}, 0);
    expectNear(n, {0, 0, 1}, 0);
    EXPECT_EQ(area, 1);
    expectNear(RvoGeomCommon_PolygonNormal(&n, points, square, &area, 2), {}, 0);
    EXPECT_EQ(area, 0);

    EXPECT_NEAR(RvoGeomCommon_VertexAngle({0, 0, 1}, {}, {1, 0, 5}, {0, 1, -3}), 90, 1e-12);
    EXPECT_EQ(RvoGeomCommon_VertexAngle({0, 0, 1}, {}, {0, 0, 5}, {0, 1, -3}), 0);
}

}
