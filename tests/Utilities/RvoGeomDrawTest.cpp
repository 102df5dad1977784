#include "Utilities/Drawing/RvoGeomDraw.h"
#include "Maps.h"
#include "Utilities/Drawing/RvoGeomFacet.h"

#include <algorithm>
#include <cmath>
#include <random>

namespace {

using Rows = std::vector<std::vector<z16s>>;

// Whether a pixel lies in a triangle with whole corners or within half a pixel above or below it. 0 stands
// for a pixel on the very border of that, where rounding decides.
int covers(const zPoint32f (&corners)[3], z64f x, z64f y) {
    z64f top = 1e9, bottom = -1e9;
    for (int i = 0; i < 3; ++i) {
        const zPoint32f p = corners[i], q = corners[(i + 1) % 3];
        if (x < std::min(p.x, q.x) || x > std::max(p.x, q.x)) continue;
        for (const z64f t :
             {p.x == q.x ? 0 : (x - p.x) / (q.x - p.x), p.x == q.x ? 1 : (x - p.x) / (q.x - p.x)}) {
            top = std::min(top, p.y + t * (q.y - p.y));
            bottom = std::max(bottom, p.y + t * (q.y - p.y));
        }
    }
    const z64f inside = std::min(y - top, bottom - y) + 0.5;
    return std::abs(inside) < 1e-4 ? 0 : inside > 0 ? 1 : -1;
}

class GeomDrawTest : public testing::Test {
protected:
    zPoint32f corner() { return {z32f(z32s(random() % 90) - 15), z32f(z32s(random() % 70) - 15)}; }

    static constexpr z32s width = 61, height = 40;
    std::mt19937 random{3};
};

TEST_F(GeomDrawTest, ClipsRegionsToTheMap) {
    const RvoPixelRect cases[][2] = {{{-5, -5, 20, 20}, {0, 0, 10, 10}},
                                     {{3, 4, 4, 3}, {3, 4, 4, 3}},
                                     {{3, 4, 100, 100}, {3, 4, 7, 6}},
                                     {{12, 0, 5, 5}, {0, 0, 10, 10}},
                                     {{0, 0, 0, 5}, {0, 0, 10, 10}}};
    for (const auto& [given, expected] : cases) {
        RvoPixelRect region = given;
        RvoGeomCommon_CheckRegion(&region, 10, 10);
        EXPECT_TRUE(region.x == expected.x && region.y == expected.y && region.width == expected.width &&
                    region.height == expected.height)
            << region.x << ' ' << region.y << ' ' << region.width << ' ' << region.height;
    }
}

TEST_F(GeomDrawTest, FillsTriangles) {
    for (int round = 0; round < 500; ++round) {
        const zPoint32f a = corner(), b = corner(), c = corner();
        SCOPED_TRACE(testing::Message()
                     << a.x << ',' << a.y << "  " << b.x << ',' << b.y << "  " << c.x << ',' << c.y);
        const Owned<zArray2> mask =
            mapFrom<z16s>(height, width, [](z64s y, z64s x) { return (x + y) % 7 ? 1 : -1; });
        const Map<z16s> pixels = mapOf<z16s>(mask);
        RvoGeomCommon_DrawMaskTriangle(pixels.data, width, height, a, b, c, 5);
        z32s wrong = 0;
        for (z64s y = 0; y < height; ++y)
            for (z64s x = 0; x < width; ++x) {
                const int inside = covers({a, b, c}, z64f(x), z64f(y));
                const z16s drawn = (x + y) % 7 ? 5 : -1, kept = (x + y) % 7 ? 1 : -1;
                if (inside && pixels.at(y, x) != (inside > 0 ? drawn : kept)) ++wrong;
            }
        ASSERT_EQ(wrong, 0);
    }
}

TEST_F(GeomDrawTest, DrawsRectangles) {
    const auto draw = [](zPoint32s start, zPoint32s end, z64f angle) {
        const Owned<zArray2> mask = mapFrom<z16s>(7, 9, [](z64s y, z64s x) { return x == 3 ? 0 : 1; });
        EXPECT_EQ(RvoGeomCommon_DrawRotateMaskRect(mask, start, end, angle, 5), 1);
        return rowsOf<z16s>(mask);
    };
    const auto expected = [](z64s x0, z64s y0, z64s x1, z64s y1) { // with its ends
        return rowsOf<z16s>(mapFrom<z16s>(7, 9, [=](z64s y, z64s x) {
            return x == 3 ? 0 : x >= x0 && x <= x1 && y >= y0 && y <= y1 ? 5 : 1;
        }));
    };
    EXPECT_EQ(draw({2, 1}, {6, 3}, 0.005), expected(2, 1, 5, 2));
    EXPECT_EQ(draw({-4, 5}, {99, 99}, 0), expected(0, 5, 8, 6));
    EXPECT_EQ(draw({2, 1}, {6, 5}, 90), expected(2, 1, 6, 5));
    EXPECT_EQ(draw({1, 2}, {7, 4}, 90), expected(3, 0, 5, 6)); // about (4, 3)

    // By 30 degrees the corner at the right goes up.
    const Rows turned = draw({0, 3}, {8, 3}, 30);
    EXPECT_EQ(turned[1][7], 5);
    EXPECT_EQ(turned[5][1], 5);
    EXPECT_EQ(turned[5][7], 1);
}

TEST_F(GeomDrawTest, DrawsPlanesWhereTheyAreHigher) {
    const Owned<zArray2> heights =
        mapFrom<z32s>(height, width, [](z64s, z64s x) { return x < 30 ? 100 : 1000; });
    const Owned<zArray2> mask = mapFrom<z16s>(height, width, [](z64s y, z64s) { return y < 20 ? 0 : 1; });
    // z = 200 + 3 x - 2 y on a rectangle
    const auto plane = [](z32f x, z32f y) { return zPoint3d32f{x, y, 200 + 3 * x - 2 * y}; };
    const zPoint3d32f corners[] = {plane(10, 5), plane(50, 5), plane(50, 30), plane(10, 30)};
    EXPECT_EQ(RvoGeomCommon_DrawHeightRect(heights, mask, corners, 7), 1);
    const Owned<zArray2> expected = mapFrom<z32s>(height, width, [](z64s y, z64s x) {
        const bool isDrawn = x >= 10 && x <= 50 && y >= 5 && y <= 30 && (y < 20 || x < 30);
        return isDrawn ? 200 + 3 * x - 2 * y : x < 30 ? 100 : 1000;
    });
    EXPECT_EQ(rowsOf<z32s>(heights), rowsOf<z32s>(expected));
    EXPECT_EQ(mapOf<z16s>(mask).at(5, 50), 7);
    EXPECT_EQ(mapOf<z16s>(mask).at(30, 50), 1);

    zPoint3d32f line[] = {{55, 10, 30}, {55, 14, 60}, {55, 12, 90}}; // without a plane: the mean height
    RvoGeomCommon_DrawHeightTriangle(heights, mask, line, 9);
    for (z64s y = 9; y <= 15; ++y)
        EXPECT_EQ(mapOf<z32s>(heights).at(y, 55), y >= 10 && y <= 14 ? 60 : 1000) << y;
}

TEST_F(GeomDrawTest, LeavesOutWhatLiesAboveTheMap) {
    const Owned<zArray2> mask = mapFrom<z16s>(5, 9, [](z64s, z64s) { return 1; });
    RvoGeomCommon_DrawMaskTriangle(mapOf<z16s>(mask).data, 9, 5, {0, -9}, {4, -1}, {8, -1}, 5);
    EXPECT_EQ(rowsOf<z16s>(mask), Rows(5, std::vector<z16s>(9, 1)));
}

TEST_F(GeomDrawTest, DrawsTheUpperHalfOfSpheres) {
    const zPoint3d64f centre{1.2, -0.9, 0.5}, scale{0.1, 0.2, 0.01};
    const z64f radius = 2.1;
    const Owned<zArray2> heights = mapFrom<z32s>(20, 60, [](z64s, z64s x) { return x < 45 ? 0 : 200; });
    const Owned<zArray2> mask = mapFrom<z16s>(20, 60, [](z64s, z64s) { return 1; });
    RvoGeomCommon_DrawHeightSphereSurface(heights, mask, &centre, radius, &scale, 4);
    z32s drawn = 0;
    for (z64s y = 0; y < 20; ++y)
        for (z64s x = 0; x < 60; ++x) {
            const z64f dx = z64f(x - 30) * scale.x - centre.x, dy = z64f(y - 10) * scale.y - centre.y;
            const z64f square = radius * radius - dx * dx - dy * dy;
            if (std::abs(square) < 0.5) continue; // the outline
            const z32s before = x < 45 ? 0 : 200,
                       z = square > 0 ? z32s(std::lround((std::sqrt(square) + 0.5) / 0.01)) : 0;
            EXPECT_EQ(mapOf<z32s>(heights).at(y, x), std::max(before, z)) << x << ' ' << y;
            EXPECT_EQ(mapOf<z16s>(mask).at(y, x), z > before ? 4 : 1) << x << ' ' << y;
            drawn += z > before;
        }
    EXPECT_GT(drawn, 100);
}

}
