#include "Library.h"

#include "ProfileGeometry/RVOEllipseContour.h"

#include <cmath>
#include <numbers>
#include <random>

namespace {

constexpr z64f perDegree = std::numbers::pi / 180;

constexpr z64f centreX = 10, centreY = 20;

struct Flaws {
    z64f arc = 360, noise = 0; // degrees, mm
    z32s strays = 0;
};
struct Case {
    const char* name;
    z64f shorter, longer, direction; // the last one of the shorter axis
    Flaws flaws = {};
    z64f error = 1e-5; // below 0: there is no ellipse
};
void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

class EllipseContours : public testing::TestWithParam<Case> {};

TEST_P(EllipseContours, AreFitted) {
    constexpr z32s count = 400;
    const Case& c = GetParam();
    std::mt19937 random(5);
    std::normal_distribution<z64f> normal;
    std::uniform_real_distribution<z64f> anywhere(-3 * c.longer, 3 * c.longer);
    Owned<zArray1> points;
    ASSERT_EQ(makeArray<RvoContourFitPoint>(points, count), 1);
    const Items<RvoContourFitPoint> all = itemsOf<RvoContourFitPoint>(points.get());
    for (z32s i = 0; i < count; ++i) {
        const z64f t = c.flaws.arc * perDegree * i / count, a = c.direction * perDegree;
        const z64f u = c.shorter * std::cos(t) + c.flaws.noise * normal(random),
                   v = c.longer * std::sin(t) + c.flaws.noise * normal(random);
        all[i] = {.x = z32f(centreX + u * std::cos(a) - v * std::sin(a)),
                  .y = z32f(centreY + u * std::sin(a) + v * std::cos(a))};
        if (i < c.flaws.strays)
            all[i] = {.x = z32f(centreX + anywhere(random)), .y = z32f(centreY + anywhere(random))};
    }
    Owned<RVOEllipseContour> tool;
    ASSERT_EQ(RVOEllipseContour_Construct(tool.out(), nullptr), 1);
    RvoCoordinate found = {.X = -1};
    z64f size[3] = {-1, -1, -1};
    ASSERT_EQ(RVOEllipseContour_Run(tool, points, &found, size), 1);
    ASSERT_EQ(size[0] > 0, c.error > 0);
    if (c.error < 0) return;
    EXPECT_NEAR(found.X, centreX, c.error);
    EXPECT_NEAR(found.Y, centreY, c.error);
    EXPECT_NEAR(size[0], c.shorter, c.error);
    EXPECT_NEAR(size[1], c.longer, c.error);
    if (c.longer > c.shorter) {
        EXPECT_NEAR(found.C, c.direction, 20 * c.error);
    }
    z32s used = 0;
    for (z32s i = c.flaws.strays; i < count; ++i) used += all[i].isUsed;
    if (c.flaws.noise == 0) {
        EXPECT_EQ(used, count - c.flaws.strays); // rounding errors are no reason to reject a point
    }
}

INSTANTIATE_TEST_SUITE_P(All, EllipseContours,
                         testing::Values(Case{"oblique", 1, 3, -60}, Case{"along x", 2, 5, 90},
                                         Case{"along y", 2, 5, 0}, Case{"circle", 5, 5, 0},
                                         Case{"long", 1, 5.6, 30}, Case{"too long", 1, 5.9, 30, {}, -1},
                                         Case{"strays", 3, 5, 40, {.strays = 20}},
                                         Case{"noisy", 3, 5, 40, {.noise = 0.02, .strays = 20}, 0.01},
                                         Case{"half", 3, 5, 40, {.arc = 180, .noise = 0.01}, 0.03},
                                         Case{"line", 0, 5, 40, {}, -1}));

}
