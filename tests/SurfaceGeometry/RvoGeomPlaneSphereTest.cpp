#include "SurfaceGeometry/RoundShapes/RvoGeomPlaneSphere.h"

#include "SurfaceGeometry/HeightScene.h"

namespace {

using Records = std::vector<RvoPlaneSphereParam>;

struct Settings {
    z32s planes = 250, spheres = 250;
    z64f minRadius = -1, maxRadius = -1;
};

Records find(HeightScene& scene, const Settings& settings = {}) {
    Owned<RvoGeomPlaneSphere> tool;
    EXPECT_EQ(RvoGeomPlaneSphere_Construct(tool.out(), nullptr), 1);
    EXPECT_EQ(RvoGeomPlaneSphere_SetMaxPlaneCount(tool, settings.planes), 1);
    EXPECT_EQ(RvoGeomPlaneSphere_SetMaxSphereCount(tool, settings.spheres), 1);
    EXPECT_EQ(RvoGeomPlaneSphere_SetMinRadius(tool, settings.minRadius), 1);
    EXPECT_EQ(RvoGeomPlaneSphere_SetMaxRadius(tool, settings.maxRadius), 1);
    EXPECT_EQ(RvoGeomPlaneSphere_Run(tool, scene.item), 1);
    const Items<RvoPlaneSphereParam> found =
        itemsOf<RvoPlaneSphereParam>(RvoElementItem_ExtraParams(scene.item));
    return {found.begin(), found.end()};
}

z64s countOf(const Records& records, RvoPlaneMode mode) {
    return std::count_if(records.begin(), records.end(),
                         [=](const auto& record) { return record.mode == mode; });
}

struct TrueBall {
    zPoint3d64f centre;
    z64f radius;
};

void expectBalls(const Records& found, const std::vector<TrueBall>& balls, z64f tolerance) {
    EXPECT_EQ(countOf(found, RvoPlaneMode_Sphere), z64s(balls.size()));
    for (const TrueBall& ball : balls) {
        z64f nearest = 1e9;
        for (const RvoPlaneSphereParam& record : found)
            if (record.mode == RvoPlaneMode_Sphere)
                nearest = std::min(nearest, std::max({std::abs(record.point.x - ball.centre.x),
                                                      std::abs(record.point.y - ball.centre.y),
                                                      std::abs(record.point.z - ball.centre.z),
                                                      std::abs(record.radius - ball.radius)}));
        EXPECT_LT(nearest, tolerance) << "radius " << ball.radius;
    }
}

// The hardest of the scenes that the tool was tried on.
TEST(GeomPlaneSphere, MeasuresBalls) {
    const HeightScan noisy{.noise = 5, .missing = 0.2, .outliers = 0.05}, clean{.noise = 0};
    HeightScan highRows = noisy;
    highRows.scale.y = 0.1;
    highRows.rows = 400;
    const auto on = [](const TrueBall& ball, Heights ground) {
        return [=](z64f x, z64f y) { return std::max(ballAt(x, y, ball.centre, ball.radius), ground(x, y)); };
    };
    const auto table = [](z64f, z64f) { return 0.0; };
    const struct {
        const char* name;
        TrueBall ball;
        Heights ground;
        HeightScan scan;
        z64s planes;
        z64f tolerance;
    } cases[] = {{"on a table", {{20, 15, 0}, 5}, table, noisy, 1, 0.0005},
                 {"exact", {{20, 15, 0}, 5}, table, clean, 1, 0.0002},
                 {"40 pixels", {{20, 15, 0}, 2}, table, noisy, 1, 0.0015},
                 {"half the map, no plane in sight",
                  {{20, 15, 0}, 14.9},
                  [](z64f, z64f) { return noHeight; },
                  noisy,
                  0,
                  0.0005},
                 {"a shallow dome", {{20, 15, -8}, 10}, table, noisy, 1, 0.002},
                 {"cut off by a corner", {{0.5, 0.5, 0}, 9}, table, noisy, 1, 0.001},
                 {"its centre outside", {{-3, 15, 0}, 9}, table, noisy, 1, 0.001},
                 {"on a table tilted by 45 degrees",
                  {{20, 15, 0}, 5},
                  [](z64f x, z64f) { return x - 21; },
                  noisy,
                  1,
                  0.001},
                 {"rows twice as high as columns", {{20, 15, 0}, 5}, table, highRows, 1, 0.001},
                 {"beside a cone",
                  {{15, 15, 0}, 2},
                  [](z64f x, z64f y) { return std::max(0.0, 4 - std::hypot(x - 22, y - 15)); },
                  noisy,
                  1,
                  0.002},
                 {"beside a shaft",
                  {{15, 10, 0}, 3},
                  [](z64f, z64f y) { return std::sqrt(std::max(0.0, 9 - (y - 20) * (y - 20))); },
                  noisy,
                  2,
                  0.001}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        HeightScene scene(on(c.ball, c.ground), c.scan);
        const Records found = find(scene);
        expectBalls(found, {c.ball}, c.tolerance);
        EXPECT_EQ(countOf(found, RvoPlaneMode_Measured), c.planes);
    }
}

TEST(GeomPlaneSphere, FindsNothingInOtherShapes) {
    const auto ring = [](z64f x, z64f y) { return std::hypot(x - 20, y - 15); };
    const struct {
        const char* name;
        Heights heights;
    } cases[] = {
        {"nothing", [](z64f, z64f) { return noHeight; }},
        {"cone", [=](z64f x, z64f y) { return 3 - 0.3 * ring(x, y); }},
        {"cylinder", [](z64f, z64f y) { return std::sqrt(std::max(0.0, 400 - (y - 15) * (y - 15))); }},
        {"saddle", [](z64f x, z64f y) { return ((x - 20) * (x - 20) - (y - 15) * (y - 15)) / 40; }},
        {"bowl that is no sphere", [=](z64f x, z64f y) { return ring(x, y) * ring(x, y) / 15; }},
        {"waves", [](z64f x, z64f y) { return 0.3 * std::sin(x * 1.3) * std::cos(y * 1.1); }}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        HeightScene scene(c.heights);
        EXPECT_TRUE(find(scene).empty());
        const Map<z16s> mask = scene.surface.mask();
        EXPECT_LE(*std::max_element(mask.data, mask.data + mask.count()), 1);
    }
}

// Three faces of a cube that stands on its corner, and a ball in front of them.
TEST(GeomPlaneSphere, NumbersWhatItFinds) {
    const TrueBall ball{{20, 15, 12}, 4};
    const auto cube = [](z64f x, z64f y) {
        x -= 20, y -= 15;
        return 10 - std::sqrt(2) * std::max({y, 0.75 / std::sqrt(0.75) * x - 0.5 * y,
                                             -0.75 / std::sqrt(0.75) * x - 0.5 * y});
    };
    for (const z64f noise : {0.0, 5.0}) {
        SCOPED_TRACE(noise);
        HeightScene scene(
            [&](z64f x, z64f y) { return std::max(cube(x, y), ballAt(x, y, ball.centre, ball.radius)); },
            {.noise = noise});
        const Records found = find(scene);
        ASSERT_EQ(countOf(found, RvoPlaneMode_Measured), 3);
        expectBalls(found, {ball}, 0.001);
        std::vector<z64f> counts(found.size() + 1);
        const Map<z16s> mask = scene.surface.mask();
        for (z64s i = 0; i < mask.count(); ++i) {
            ASSERT_TRUE(mask.data[i] >= 0 && mask.data[i] <= z16s(found.size()));
            ++counts[z64u(mask.data[i])];
        }
        for (z64u i = 0; i < found.size(); ++i) {
            EXPECT_EQ(found[i].planeIndex, z16s(i + 1));
            EXPECT_NEAR(found[i].regionSize, counts[i + 1] * 0.05 * 0.05, 0.02 * found[i].regionSize);
            if (found[i].mode == RvoPlaneMode_Sphere) continue;
            EXPECT_NEAR(found[i].normal.z, 1 / std::sqrt(3), 0.0001);
            EXPECT_NEAR(std::abs(found[i].normal.x), found[i].normal.y > 0 ? 0 : std::sqrt(0.5), 0.0001);
            EXPECT_NEAR(found[i].point.z, cube(found[i].point.x, found[i].point.y), 0.001);
        }
    }
}

TEST(GeomPlaneSphere, KeepsToItsLimits) {
    const std::vector<TrueBall> balls = {
        {{10, 10, 0}, 3}, {{25, 10, 1}, 4}, {{12, 22, 0}, 5}, {{30, 23, 0}, 3}};
    const auto heights = [&](z64f x, z64f y) {
        z64f height = x < 20 ? 0 : 0.5;
        for (const TrueBall& ball : balls) height = std::max(height, ballAt(x, y, ball.centre, ball.radius));
        return height;
    };
    const auto run = [&](const Settings& settings) {
        HeightScene scene(heights);
        return find(scene, settings);
    };
    expectBalls(run({}), balls, 0.001);
    expectBalls(run({.spheres = 2, .minRadius = 3.5, .maxRadius = 10}), {balls[1], balls[2]}, 0.001);
    EXPECT_EQ(countOf(run({.planes = 1, .spheres = 0}), RvoPlaneMode_Measured), 1);
    EXPECT_EQ(run({.planes = 1, .spheres = 0}).size(), 1U);
    expectBalls(run({.planes = 0}), balls, 0.001);
    EXPECT_EQ(countOf(run({.planes = 0}), RvoPlaneMode_Measured), 0);
}

TEST(GeomPlaneSphere, NeedsAMap) {
    Owned<RvoGeomPlaneSphere> tool;
    ASSERT_EQ(RvoGeomPlaneSphere_Construct(tool.out(), nullptr), 1);
    HeightScene low([](z64f, z64f) { return 0.0; }, {.rows = 16});
    EXPECT_EQ(RvoGeomPlaneSphere_Run(tool, low.item), 0);
    Owned<RvoElementItem> item;
    ASSERT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
    EXPECT_EQ(RvoGeomPlaneSphere_Run(tool, item), 0);
    HeightScene smallest([](z64f, z64f) { return 0.0; }, {.rows = 17, .columns = 17});
    EXPECT_EQ(RvoGeomPlaneSphere_Run(tool, smallest.item), 1);
}

}
