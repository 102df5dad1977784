#include "SurfaceGeometry/PartsOnTable/RvoGeomSegment.h"

#include "Filtering/TestMaps.h"
#include "InfoManage/Items/RvoElementItem.h"

#include <cmath>

namespace {

constexpr z64s side = 120;

struct Masks {
    Masks() { EXPECT_EQ(RvoGeomSegment_Construct(tool.out(), nullptr), 1); }
    template <class Value> void fill(Value&& value) {
        mask = mapFrom<z16s>(side, side, value);
        heights = mapFrom<z32s>(side, side, [&](z64s y, z64s x) { return 100 * value(y, x); });
    }
    z64s count(z16s value) const {
        const Items<z16s> items = itemsOf<z16s>(mask.get());
        return std::count(items.begin(), items.end(), value);
    }
    Owned<RvoGeomSegment> tool;
    Owned<zArray2> mask, heights;
};

// A spiral that winds about the middle, a small hole, and a bay that is open to the border round a corner.
TEST(RvoGeomSegmentMasksTest, LeavesOneHole) {
    const auto valueAt = [](z64s y, z64s x) {
        const z64f u = z64f(x) - 60, v = z64f(y) - 60, radius = std::hypot(u, v);
        const z64f arm = radius / 8 + std::atan2(v, u) / 6.283185307;
        const bool isBay = y < 8 && x < 90 && (y > 4 || x < 4);
        const bool isSpiral = radius > 10 && radius < 48 && arm - std::floor(arm) < 0.4;
        return x >= 110 && x < 114 && y >= 5 && y < 10 ? 0 : isBay ? 4 : isSpiral ? 0 : 1;
    };
    const struct {
        z32s target;
        z64s least, most;
    } cases[] = {{0, 2750, 2809}, {18, 20, 20}, {5000, 2750, 2809}, {1200, 20, 20}};
    for (const auto& test : cases) {
        Masks masks;
        masks.fill([&](z64s y, z64s x) { return valueAt(y, x) % 4; });
        ASSERT_EQ(RvoGeomSegment_FillMaxInvalidArea(masks.tool, masks.heights, masks.mask, test.target, 50),
                  1);
        EXPECT_GE(masks.count(51), test.least) << test.target;
        EXPECT_LE(masks.count(51), test.most) << test.target;
        EXPECT_EQ(masks.count(0), side * side - masks.count(51));
    }
}

TEST(RvoGeomSegmentMasksTest, FindsCirclesInPixels) {
    Masks masks;
    Owned<RvoElementItem> item;
    ASSERT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
    const auto valueAt = [](z64s y, z64s x) {
        if (std::hypot(z64f(x) - 70, z64f(y) - 50.5) < 20) return 3;
        return std::hypot(z64f(x) - 25, z64f(y) - 80) < 15 ? 1 : 2;
    };
    for (const bool isHole : {false, true}) {
        masks.fill(valueAt);
        ASSERT_EQ(
            RvoGeomSegment_CalculateKreis(masks.tool, item, masks.heights, masks.mask, 0, 0, 50, isHole), 1);
        EXPECT_TRUE(RvoElementItem_IsMeasured(item));
        EXPECT_NEAR(RvoElementItem_Coordinate(item).X, isHole ? 25 : 70, 0.1);
        EXPECT_NEAR(RvoElementItem_Coordinate(item).Y, isHole ? 80 : 50.5, 0.1);
        EXPECT_NEAR(RvoElementItem_Dimension(item).y, isHole ? 30 : 40, 0.3);
        EXPECT_NEAR(z64f(masks.count(51)), 3.14159 * (isHole ? 225 : 400), 20);
    }
}

}
