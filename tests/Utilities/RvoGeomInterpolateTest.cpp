#include "Utilities/Maps/RvoGeomInterpolate.h"
#include "Maps.h"

namespace {

// Parabolas in both directions reproduce this one; lines don't.
z64f surface(z64f x, z64f y) { return 3 + 2 * x - y + x * x / 2 + 2 * y * y - x * y; }

TEST(GeomInterpolateTest, FollowsParabolasInMaps) {
    const auto item = [](z64s y, z64s x) { return 2 * surface(z64f(x), z64f(y)); };
    const Owned<zArray2> floats = mapFrom<z32f>(5, 7, item), whole = mapFrom<z32s>(5, 7, item),
                         points = mapFrom<zPoint3d32f>(5, 7,
                                                       [&](z64s y, z64s x) {
                                                           const z32f value = z32f(item(y, x));
                                                           return zPoint3d32f{value, 10 + value, -value};
                                                       }),
                         smallPoints = mapFrom<zPoint3d16s>(5, 7, [&](z64s y, z64s x) {
                             const z16s value = z16s(item(y, x));
                             return zPoint3d16s{value, z16s(10 + value), z16s(-value)};
                         });
    for (const auto& [fx, fy] : {std::pair(0.f, 0.f), {1.f, 0.f}, {0.25f, 0.75f}, {-0.5f, 0.125f}}) {
        const z64f value = 2 * surface(4 + fx, 2 + fy);
        EXPECT_NEAR(RvoGeomCommon_InterpolateFromArray2k32f(floats, 4, 2, fx, fy), value, 1e-4);
        EXPECT_NEAR(RvoGeomCommon_InterpolateFromArray2k32s(whole, 4, 2, fx, fy), value, 1e-4);
        EXPECT_NEAR(RvoGeomCommon_InterpolateFromArray2RestrictK32s(whole, 4, 2, fx, fy), value, 1e-4);
        const z64f components[] = {value, 10 + value, -value, 0};
        for (z32s i = 0; i < 4; ++i) {
            EXPECT_NEAR(RvoGeomCommon_InterpolatePoint3d32f(points, 4, 2, fx, fy, i), components[i], 1e-4);
            EXPECT_NEAR(RvoGeomCommon_InterpolatePoint3d16s(smallPoints, 4, 2, fx, fy, i), components[i],
                        1e-4);
        }
    }
}

TEST(GeomInterpolateTest, UsesValidPixelsOnly) {
    // The four pixels from (2, 3) on are a 10, b 20, c 40 and d 80.
    const Owned<zArray2> map =
        mapFrom<z32s>(5, 4, [](z64s y, z64s x) { return 10 << (((y - 3) * 2 + x - 2) & 3); });
    EXPECT_EQ(RvoGeomCommon_InterpolateFromArray2k32s1(map, 2, 3, 0.25f, 0.5f), 31.25f);
    const struct {
        const char* valid;
        z32f value;
    } cases[] = {{"abcd", 31.25f}, {"abc", 12.5f}, {"abd", 12.5f}, {"ac", 25}, {"acd", 25},
                 {"ad", 10},       {"bcd", 20},    {"cd", 40},     {"d", 80},  {"", 10}};
    for (const auto& [letters, value] : cases) {
        const std::string valid = letters;
        const Owned<zArray2> mask = mapFrom<z8u>(5, 4, [&](z64s y, z64s x) {
            return y >= 3 && x >= 2 && valid.find(char('a' + (y - 3) * 2 + x - 2)) != valid.npos;
        });
        EXPECT_EQ(RvoGeomCommon_InterpolateFromValidArray232s1(map, mask, 2.25f, 3.5f), value) << letters;
    }
}

TEST(GeomInterpolateTest, FollowsParabolasInLines) {
    Owned<zArray1> numbers, pairs, points;
    ASSERT_EQ(makeArray<z64f>(numbers, 5), 1);
    ASSERT_EQ(makeArray<zPoint64f>(pairs, 5), 1);
    ASSERT_EQ(makeArray<zPoint3d64f>(points, 5), 1);
    for (z64s i = 0; i < 5; ++i) {
        const z64f x = surface(z64f(i), 0), y = surface(0, z64f(i)), z = surface(z64f(i), z64f(i));
        itemsOf<z64f>(numbers)[i] = x;
        itemsOf<zPoint64f>(pairs)[i] = {x, y};
        itemsOf<zPoint3d64f>(points)[i] = {x, y, z};
    }
    const z64f x = surface(2.3, 0), y = surface(0, 2.3), z = surface(2.3, 2.3);
    EXPECT_NEAR(RvoGeomCommon_InterpolateFromArray1K64f(numbers, 2, 0.3), x, 1e-12);
    EXPECT_NEAR(RvoGeomCommon_InterpolateFromArray1KPoint64fX(pairs, 2, 0.3), x, 1e-12);
    EXPECT_NEAR(RvoGeomCommon_InterpolateFromArray1KPoint64fY(pairs, 2, 0.3), y, 1e-12);
    const z64f components[] = {y, x, y, z, y};
    for (z32s i = 0; i < 5; ++i)
        EXPECT_NEAR(RvoGeomCommon_InterpolateFromArray1KPoint3d64f(points, 2, 0.3, i), components[i], 1e-12)
            << i;
}

}
