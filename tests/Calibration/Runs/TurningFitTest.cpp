#include "Calibration/Runs/TurningTable/TurningBodies.h"

#include <gtest/gtest.h>

namespace {

constexpr z64f width = 30, length = 22;

// What a line sensor sees of a bar that turns about the axis z: along each ray, the nearest of the planes
// that look at the sensor.
struct TurningBar {
    static constexpr z64s rows = 360, columns = 60;

    RvoTransform3D sensor, place; // to the frame of the table; from the bar to the table
    z64f growth = 0;              // of all sides, mm
    std::vector<z32s> heights = std::vector<z32s>(rows * columns);
    std::vector<z16s> labels = std::vector<z16s>(rows * columns, 1);
    SensorScan scan = {.heights = {heights.data(), rows, columns},
                       .labels = {labels.data(), rows, columns},
                       .scale = {0.8, 360. / rows, 0.0005},
                       .offset = {-24, 0, 0}};

    void draw() {
        for (z64s row = 0; row < rows; ++row) {
            const RvoTransform3D toBar =
                rigidInverse(place) * aboutZ(-360. / rows * z64f(row) * radiansPerDegree) * sensor;
            for (z64s column = 0; column < columns; ++column) {
                const zPoint3d64f from = pointToOuter(toBar, {-24 + 0.8 * z64f(column), 0, 0}),
                                  up = vectorToOuter(toBar, {0, 0, 1});
                z64f height = 1e9;
                for (const zPoint3d64f side : {zPoint3d64f{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}}) {
                    const z64f half = (side.x != 0 ? width : length) / 2 + growth;
                    if (dot(side, up) > 0)
                        height = std::min(height, (half - dot(side, from)) / dot(side, up));
                }
                heights[z64u(row * columns + column)] = z32s(std::lround(height / scan.scale.z));
            }
        }
    }
};

struct Found {
    RvoCoordinate sensor;
    TurningFit::Quality quality;
};
Found fitBar(const TurningBar& bar, const RvoCoordinate& expected) {
    TurningBody body;
    body.sensor = RvoGeomCommon_SetAffineMatrix(expected);
    EXPECT_EQ(findSquareBar(bar.scan, width, length, body), 1);
    TurningFit fit(bar.scan, 1, nullptr);
    EXPECT_EQ(fit.run(body, [] { return zResult(1); }), 1);
    return {fit.sensorNow(), fit.quality};
}

}

// Its A and Z can't be told, and stay.
TEST(TurningFitTest, FindsTheSensorBesideATable) {
    const struct {
        RvoCoordinate sensor, place, expected;
    } cases[] = {
        {{60, 0, 0, 0, 90, 0}, {}, {50, 0, 0, 0, 90, 0}},
        {{64, 2, 0, 0, 87, 3}, {4, -3, 0, 0, 0, 25}, {50, 0, 0, 0, 90, 0}},
        {{55, -2, 10, 1, 93, -4}, {-2, 5, 0, 1.5, -1, 70}, {60, 0, 10, 1, 90, 0}},
    };
    for (const auto& [sensor, place, expected] : cases) {
        SCOPED_TRACE(sensor.X);
        TurningBar bar = {.sensor = RvoGeomCommon_SetAffineMatrix(sensor),
                          .place = RvoGeomCommon_GetZYX_Trans(place)};
        bar.draw();
        const auto& [found, quality] = fitBar(bar, expected);
        EXPECT_NEAR(found.X, sensor.X, 0.002);
        EXPECT_NEAR(found.Y, sensor.Y, 0.002);
        EXPECT_EQ(found.Z, sensor.Z);
        EXPECT_EQ(found.A, sensor.A);
        EXPECT_NEAR(found.B, sensor.B, 0.005);
        EXPECT_NEAR(found.C, sensor.C, 0.005);
        EXPECT_LT(quality.deviation, 0.001);
        EXPECT_LT(std::abs(quality.growth), 0.001);
    }
}

// It would fit, with the sensor elsewhere.
TEST(TurningFitTest, TellsThatTheBodyHasAnotherSize) {
    TurningBar bar = {.sensor = RvoGeomCommon_SetAffineMatrix({60, 1, 0, 0, 90, 2}),
                      .place = RvoGeomCommon_GetZYX_Trans({3, 2, 0, 0, 0, 10}),
                      .growth = 0.1};
    bar.draw();
    EXPECT_NEAR(fitBar(bar, {60, 0, 0, 0, 90, 0}).quality.growth, 0.1, 0.01);
}
