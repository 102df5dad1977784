#include "ScannedPart.h"

#include "InfoManage/Items/RvoElementItem.h"
#include "Polygonizing/RvoStitchOffsetHeitmap.h"

namespace {

constexpr z32s mapOfAll = 4, clouds = 5, maps = 6; // input surface modes

class StitchOffsetTest : public ScannedPart {
protected:
    zResult run(z32s mode, RvoElementItem* item = nullptr) {
        RvoGlobalParams_SetInputSurfaceMode(params, mode, 0);
        Owned<RvoStitchOffsetHeitmap> tool;
        EXPECT_EQ(RvoStitchOffsetHeitmap_Construct(tool.out(), nullptr), 1);
        RvoStitchOffsetHeitmap_SetSurface(tool, surface);
        RvoStitchOffsetHeitmap_SetSensorConfig(tool, config);
        return RvoStitchOffsetHeitmap_Run(tool, item);
    }
    void place(z32s sensor, RvoCoordinate coordinate, RvoCoordinate pose = {}) {
        coordinate.Mode = RvoCoordinateMode_AffineYZX;
        RvoSensorConfig_SetSensorCoordinate(config, sensor, coordinate);
        RvoSensorConfig_SetSensorPoseCoordinate(config, sensor, pose);
    }
    // Sensors in rows of four, each 12 by 15 mm, with an overlap of a quarter.
    void placeInRows(z32s count, const RvoCoordinate& turn = {}) {
        useSensors(count);
        scans.clear();
        for (z32s s = 0; s < count; ++s) {
            place(s, {.X = 9.013 * (s % 4), .Y = 11.37 * (s / 4) + 0.13 * (s % 3), .A = turn.A, .B = turn.B},
                  {.C = s % 2 ? turn.C : 0});
            scan(s, 120, 150, {0.1, 0.1, step}, {-6, 0, 0.5});
        }
    }
};

// One map, right to half a step besides the half that the input is rounded by, whoever comes first.
TEST_F(StitchOffsetTest, AnyNumberOfSensorsGivesOneMap) {
    for (const z32s count : {1, 2, 4, 16})
        for (const RvoCoordinate& turn : {RvoCoordinate{}, {.C = 10}, {.A = 2, .B = 6}}) {
            placeInRows(count, turn);
            for (const z32s mode : {maps, clouds}) {
                mode == maps ? feedMaps() : feedClouds();
                ASSERT_EQ(run(mode), 1);
                const Result result = compare();
                EXPECT_EQ(result.holes, 0);
                EXPECT_LT(std::abs(result.mean), 0.1);
                EXPECT_LT(result.rms, 0.5);
                EXPECT_LT(result.worst, 2);
                EXPECT_LT(result.intensityError, 2);
                EXPECT_GT(result.maxX - result.minX, 11 + 9 * std::min(count - 1, 3));
                EXPECT_GT(result.maxY - result.minY, 14 + 11.3 * ((count - 1) / 4));
            }
        }
}

TEST_F(StitchOffsetTest, SlopesKeepTheirPlaceAtAnySpacing) {
    useSensors(1);
    for (const z64f slope : {0.2003, 0.9973})
        for (const z64f rate : {0.1, 0.34, 1.0, 1.7, 3.0, 10.0})
            for (const bool isThinned : {false, true}) {
                part = [=](z64f x, z64f y) { return slope * (x - 6) + 0.1017 * y; };
                isMissed = [=](z32s, z64f x, z64f y) {
                    return isThinned && std::fmod(std::abs(std::sin(x * 937 + y * 7919)) * 1000, 1) < 0.1;
                };
                place(0, {.X = 0.037, .Y = 0.081});
                scans.clear();
                scan(0, 120, 150, {0.1, 0.1, step}, {-6, 0, 0});
                feedMaps();
                RVOElementSurfaceData_SetResampleMode(surface, 3);
                RVOElementSurfaceData_SetOutputResampleRate(surface, rate);
                ASSERT_EQ(run(maps), 1);
                const Result result = compare();
                EXPECT_LE(z64f(result.holes),
                          (isThinned ? rate > 0.3 ? 0.01 : 0.04 : 0) * z64f(result.count));
                EXPECT_LT(std::abs(result.mean), 0.1);
                EXPECT_LT(result.worst, 2);
            }
}

TEST_F(StitchOffsetTest, ANeighbourFillsShadows) {
    for (const z32s shadowed : {0, 1}) {
        useSensors(2);
        scans.clear();
        isMissed = [=](z32s sensor, z64f x, z64f y) {
            return sensor == shadowed && x > 4 && x < 5.8 && y > 3 && y < 9;
        };
        place(0, {});
        place(1, {.X = 9.6});
        for (const z32s s : {0, 1}) scan(s, 120, 150, {0.1, 0.1, step}, {-6, 0, 0});
        feedMaps();
        ASSERT_EQ(run(maps), 1);
        const Result result = compare();
        EXPECT_EQ(result.holes, 0) << result;
        EXPECT_LT(result.worst, 2) << result;
    }
}

}
