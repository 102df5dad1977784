/*
 * Checks that findHeightClusters() separates the levels of generated scenes in spite of slope,
 * noise, outliers and curvature. Each case gives a height function, scan settings and the expected
 * number of levels; the test builds the scene, labels its pixels and counts the labels that cover
 * a notable share of them.
 */
#include "SurfaceGeometry/HeightScene.h"

#include "SurfaceGeometry/HeightClusters.h"

namespace {

constexpr z64f nowhere = noHeight;

struct Case {
    const char* name;
    Heights heightAt; // mm
    HeightScan scan;
    z32s levels; // with that of the gaps
};
// GoogleTest finds this by the type of its argument and shows the name when a case fails.
void PrintTo(const Case& c, std::ostream* out) { *out << c.name; }

class HeightLevels : public testing::TestWithParam<Case> {};

// Every level gets a label of its own, from the lowest up, whatever the slope.
TEST_P(HeightLevels, AreToldApart) {
    const Case& c = GetParam();
    HeightScene scene(c.heightAt, c.scan);
    const Map<z32s> heights = scene.surface.heights();
    Owned<zArray2> made;
    ASSERT_EQ(makeMap<z16s>(made, heights.rows, heights.columns), 1);
    const Map<z16s> labels = mapOf<z16s>(made);
    HeightClusters clusters;
    bool found = false;
    ASSERT_EQ(findHeightClusters(RVOElementSurfaceData_JobQueue(scene.surface.data), heights,
                                 scene.surface.mask(), 2, labels, &clusters, found),
              1);
    ASSERT_TRUE(found);
    // Labels serve as indices here, so endLabel itself has a slot too.
    std::vector<z64s> sizes(z64u(clusters.endLabel) + 1);
    for (z64s i = 0; i < labels.count(); ++i) ++sizes[z64u(labels.data[i])];
    z32s large = 0;
    // Label 0 is left out, and so are clusters of at most 0.5% of the pixels: with 20000 pixels a
    // level needs more than 100.
    for (z64u i = 1; i < sizes.size(); ++i) large += sizes[i] > labels.count() / 200;
    EXPECT_EQ(large, c.levels);
}

z64f slope(z64f x, z64f y) { return 0.2 * x - 0.1 * y; }
bool inHole(z64f x, z64f y) { return std::hypot(x - 9, y - 12) < 4; }
// The floor keeps the slope of its surroundings and lies 0.1 lower, so the step is the same all
// round.
z64f hole(z64f x, z64f y) { return slope(x, y) - (inHole(x, y) ? 0.1 : 0); }

INSTANTIATE_TEST_SUITE_P(
    All, HeightLevels,
    testing::Values(
        Case{"flat", slope, {.noise = 0}, 1}, Case{"noisy", slope, {.noise = 20}, 1},
        Case{"hole", hole, {.noise = 0}, 2}, Case{"noisy hole", hole, {.noise = 18}, 2},
        Case{"strays", hole, {.noise = 5, .outliers = 0.05}, 2},
        Case{"through", [](z64f x, z64f y) { return inHole(x, y) ? nowhere : slope(x, y); }, {}, 2},
        Case{"stairs", [](z64f x, z64f y) { return slope(x, y) + 0.5 * int(x / 8); }, {.noise = 5}, 5},
        Case{"dome",
             [](z64f x, z64f y) {
                 return ballAt(x, y, {20, 15, 0}, 100);
             },
             {},
             1}));

}
