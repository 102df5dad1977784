// Bars that turn in front of a sensor, on the axis and beside it.
#include "MeshCheck.h"
#include "ScannedPart.h"

#include "Polygonizing/Meshing/RvoOffsetPointCloudToBcd.h"
#include "Polygonizing/Meshing/RvoQaRotationScanToBcd.h"

namespace {

class RotationScanTest : public ScannedPart {
protected:
    static constexpr z64f radius = 10, length = 5, pitch = 0.1;

    // One profile for each `step` degrees, from 0 on.
    void turnBar(z64f offAxis, z32s profiles, z64f step, z64f range) {
        useSensors(1);
        RvoSensorConfig_SetSensorCoordinate(config, 0, {.B = 90, .Mode = RvoCoordinateMode_AffineYZX});
        RvoSensorConfig_SetFrameProfileStartPosition(config, 0, RvoAxisSlot_R, 0);
        RvoSensorConfig_SetFrameProfileEndPosition(config, 0, RvoAxisSlot_R, range);
        RvoSensorConfig_SetAxisStep(config, RvoAxisSlot_R, step);
        const z32s columns = z32s(length / pitch) + 1;
        heights.clear();
        for (z32s row = 0; row < profiles; ++row) {
            const z64f turn = row * step * radiansPerDegree;
            const z64f height =
                offAxis * std::cos(turn) + std::sqrt(radius * radius - std::pow(offAxis * std::sin(turn), 2));
            heights.insert(heights.end(), size_t(columns), z16s(std::lround(height / 0.001)));
        }
        RVOElementSurfaceData_SetUniformSurfaceInput(surface, heights.data(), nullptr, 0, 0, 0);
        RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, {pitch, 1, 0.001}, {}, z32u(columns),
                                                          z32u(profiles), 0);
    }
    template <class Tool>
    zResult run(zResult (*make)(Tool**, zAlloc*), zResult (*setSurface)(Tool*, RVOElementSurfaceData*),
                zResult (*setConfig)(Tool*, RvoSensorConfig*), auto&& work) {
        Owned<Tool> tool;
        EXPECT_EQ(make(tool.out(), nullptr), 1);
        setSurface(tool, surface);
        setConfig(tool, config);
        return work(tool.get());
    }
    zResult meshSurface() {
        return run(RvoQaRotationScanToBcd_Construct, RvoQaRotationScanToBcd_SetSurface,
                   RvoQaRotationScanToBcd_SetSensorConfig,
                   [](RvoQaRotationScanToBcd* tool) { return RvoQaRotationScanToBcd_Run(tool, nullptr); });
    }
    zResult meshProfiles() {
        return run(RvoOffsetPointCloudToBcd_Construct, RvoOffsetPointCloudToBcd_SetSurface,
                   RvoOffsetPointCloudToBcd_SetSensorConfig, RvoOffsetPointCloudToBcd_Run);
    }
    MeshCheck check(z64f offAxis) {
        return MeshCheck(RVOElementSurfaceData_BcdFile(surface),
                         [=](zPoint3d64f p) { return std::hypot(p.x - offAxis, p.y) - radius; });
    }
    std::vector<z16s> heights;
};

TEST_F(RotationScanTest, BarsAreRoundAndClosed) {
    struct Case {
        z32s profiles;
        z64f step, range; // the axis stops at the last profile, or where the turn ends
        z64f accuracy;
    };
    for (const Case c : {Case{360, 1, 359, 0.0021},
                         {360, 1, 360, 0.0021},
                         {361, 1, 360, 0.0021}, // the last profile is the first one again
                         {120, 3, 357, 0.0165},
                         {121, 360. / 121, 360, 0.0165}})
        for (const z64f offAxis : {0., 1., 3.})
            for (const bool bySurface : {true, false}) {
                SCOPED_TRACE(testing::Message() << c.profiles << " profiles, " << offAxis << " mm off");
                turnBar(offAxis, c.profiles, c.step, c.range);
                ASSERT_EQ(bySurface ? meshSurface() : meshProfiles(), 1);
                const MeshCheck found = check(offAxis);
                EXPECT_LT(found.worst, c.accuracy) << found;
                EXPECT_EQ(found.tangledEdges, 0);
                EXPECT_NEAR(found.area, 2 * std::numbers::pi * radius * length, 8) << found;
                // Only the two ends are open.
                EXPECT_EQ(found.bordersIn(
                              [](zPoint3d64f p) { return std::abs(p.z + length / 2) < length / 2 - 0.3; }),
                          0);
            }
}

TEST_F(RotationScanTest, HalfATurnStaysOpen) {
    turnBar(0, 181, 1, 180);
    ASSERT_EQ(meshSurface(), 1);
    EXPECT_NEAR(check(0).area, std::numbers::pi * radius * length, 4);
}

TEST_F(RotationScanTest, NothingSeenIsAFailure) {
    EXPECT_NE(meshSurface(), 1);
    turnBar(0, 360, 1, 359);
    std::fill(heights.begin(), heights.end(), noHeight);
    EXPECT_NE(meshSurface(), 1);
    EXPECT_NE(meshProfiles(), 1);
    EXPECT_FALSE(RVOElementSurfaceData_BcdFile(surface));
}

}
