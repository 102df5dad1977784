#include "ScannedPart.h"

#include "Polygonizing/Joining/RvoHeightMapMerge.h"

#include <numbers>

namespace {

class HeightMapMergeTest : public ScannedPart {
protected:
    void SetUp() override {
        ScannedPart::SetUp();
        ASSERT_EQ(RvoHeightMapMerge_Construct(tool.out(), nullptr), 1);
        RvoHeightMapMerge_SetSurface(tool, surface);
        RvoHeightMapMerge_SetSensorConfig(tool, config);
        useSensors(2);
        RvoSensorConfig_SetSensorCoordinate(config, 0, {.X = 0.03, .Mode = 5});
        RvoSensorConfig_SetSensorCoordinate(config, 1, {.X = 4.01, .Y = 0.2, .Mode = 5});
        RvoSensorConfig_SetSensorPoseCoordinate(config, 1, {.X = 5, .B = 3});
        RvoGlobalParams_SetFrameCount(params, 3, 3, 1);
        RvoSensorConfig_SetOutputScale(config, {0.1, 0.1, 0.001});
    }
    zResult runFrame(z32s frame) {
        framePose = RvoGeomCommon_GetZYX_Trans(*RvoSensorConfig_FramePoseCoordinate(config, frame % 3));
        scans.clear();
        for (const z32s s : {0, 1}) scan(s, 120, 150, {0.1, 0.1, step}, {-6, 0, 0.5});
        for (Scan& scan : scans)
            for (size_t i = 0; strayEach && i < scan.heights.size(); i += strayEach) scan.heights[i] += 4000;
        feedClouds();
        RvoGlobalParams_SetFrameIndex(params, frame);
        return RvoHeightMapMerge_Run(tool);
    }
    RvoTransform3D poseOf(z32s sensor) override { return framePose * ScannedPart::poseOf(sensor); }

    Owned<RvoHeightMapMerge> tool;
    RvoTransform3D framePose = unitTransform;
    size_t strayEach = 0; // so many pixels, one lies 4 mm above the part
};

TEST_F(HeightMapMergeTest, FramesOfACycleGiveOneMap) {
    const struct {
        RvoCoordinate poses[3];
        zPoint3d64f area;
        z64f firstX, lastX, lastY; // of what the map shows
    } cases[] = {
        {{{}, {.X = 20, .Y = 0.5, .A = 2, .B = 3, .C = 1}, {.X = 40, .Z = 2, .C = -5}},
         {62, 16, 0},
         -6,
         54,
         14},
        {{{.X = 100}, {.X = 118.03}, {.X = 136.07}}, {60, 20, 0}, 94, 150, 14},
        {{{.Y = -14}, {.Y = -27.95}, {}}, {22, 44, 0}, -6, 15, 14},
    };
    for (const auto& [poses, area, firstX, lastX, lastY] : cases) {
        for (z32s i = 0; i < 3; ++i) *RvoSensorConfig_FramePoseCoordinate(config, i) = poses[i];
        RvoSensorConfig_SetOutputRange(config, area);
        for (z32s frame = 3; frame < 6; ++frame) {
            RVOElementSurfaceData_SetOutputExists(surface, 0, 0);
            ASSERT_EQ(runFrame(frame), 1);
            EXPECT_EQ(RVOElementSurfaceData_OutputExists(surface, 0) != 0, frame == 5);
        }
        const Result result = compare();
        EXPECT_EQ(result.holes, 0) << result;
        EXPECT_LT(std::abs(result.mean), 0.1) << result;
        EXPECT_LT(result.rms, 0.5) << result;
        EXPECT_LT(result.minX, firstX + 0.5) << result;
        EXPECT_GT(result.maxX, lastX - 0.5) << result;
        EXPECT_GT(result.maxY, lastY) << result;
    }
}

// The calibration of the motion has found that it goes further than it says.
TEST_F(HeightMapMergeTest, FollowsTheMotion) {
    constexpr z64f scaling = 1.02;
    for (z32s i = 0; i < 3; ++i) *RvoSensorConfig_FramePoseCoordinate(config, i) = {.X = 20.0 * i};
    RvoSensorConfig_SetAxisUsed(config, RvoAxisSlot_Y, 1);
    RvoSensorConfig_SetFitAxisPosition(config, RvoAxisSlot_Y, 1);
    RvoSensorConfig_SetAxisScaling(config, RvoAxisSlot_Y, scaling);
    useSensors(1);
    part = [](z64f, z64f y) { return 1 + 0.1 * y; };
    for (z32s frame = 0; frame < 3; ++frame) ASSERT_EQ(runFrame(frame), 1);
    part = [](z64f, z64f y) { return 1 + 0.1 * y / scaling; };
    EXPECT_LT(compare().worst, 2) << compare();
    EXPECT_NEAR(compare().maxY, 14.9 * scaling, 0.11);
}

// The first one may see only a corner of the part. Maps have room for all, as long as the user wants them.
TEST_F(HeightMapMergeTest, ShowsWhatOnlyLaterFramesSee) {
    for (z32s i = 0; i < 3; ++i) *RvoSensorConfig_FramePoseCoordinate(config, i) = {.X = 20.0 * i};
    for (const zPoint3d64f area : {zPoint3d64f{}, {90, 30, 0}})
        for (const bool isBelow : {false, true}) {
            SCOPED_TRACE(testing::Message() << area.x << (isBelow ? ", below" : ", above"));
            RvoSensorConfig_SetOutputRange(config, area);
            for (z32s frame = 0; frame < 3; ++frame) {
                isMissed = [=](z32s, z64f, z64f y) { return frame == 0 && (isBelow ? y > 3 : y < 12); };
                ASSERT_EQ(runFrame(frame), 1);
            }
            const Result result = compare();
            EXPECT_EQ(result.holes, 0) << result;
            EXPECT_LT(result.rms, 0.5) << result;
            EXPECT_LT(result.minY, 0.5) << result;
            EXPECT_GT(result.maxY, 14.5) << result;
            EXPECT_GT(result.maxX, 54.5) << result;
        }
}

// A map that is to show less than the frames do lies in their middle, whichever comes first.
TEST_F(HeightMapMergeTest, SmallMapsStayInTheirPlace) {
    RvoSensorConfig_SetOutputRange(config, {30, 16, 0});
    z64f offsets[2];
    for (const z32s way : {0, 1}) {
        for (z32s i = 0; i < 3; ++i)
            *RvoSensorConfig_FramePoseCoordinate(config, i) = {.X = (way ? -20.0 : 20.0) * (i - 1)};
        for (z32s frame = 0; frame < 3; ++frame) ASSERT_EQ(runFrame(frame), 1);
        offsets[way] = RVOElementSurfaceData_OutputOffset(surface, 0).x;
    }
    EXPECT_NEAR(offsets[0], offsets[1], 0.3);
}

// Pixels that lie between those of the other frames see a little more of a disc.
TEST_F(HeightMapMergeTest, PartsDontGrowWithTheirFrames) {
    constexpr z64f radius = 4.5;
    isMissed = [](z32s sensor, z64f x, z64f y) { return sensor || std::hypot(x - 0.2, y - 7) > radius; };
    for (const z64f shift : {0., 0.03, 0.05}) {
        SCOPED_TRACE(shift);
        for (z32s i = 0; i < 3; ++i)
            *RvoSensorConfig_FramePoseCoordinate(config, i) = {.X = shift * i, .Y = shift * (i % 2)};
        for (z32s frame = 0; frame < 3; ++frame) ASSERT_EQ(runFrame(frame), 1);
        EXPECT_NEAR(std::sqrt(z64f(compare().count) * 0.01 / std::numbers::pi), radius, 0.03);
    }
}

// A stray is higher than the surface, but shows none that could hide it.
TEST_F(HeightMapMergeTest, StraysHideNothing) {
    strayEach = 97;
    for (z32s frame = 0; frame < 3; ++frame) ASSERT_EQ(runFrame(frame), 1);
    const Result result = compare();
    EXPECT_EQ(result.holes, 0) << result;
    EXPECT_LT(result.worst, 20) << result;
}

// Nothing lies above a step's top, nor below its foot.
TEST_F(HeightMapMergeTest, LowStepsHaveNoRidges) {
    constexpr z64f low = 3, high = 3.25;
    part = [](z64f x, z64f) { return x > 3.02 ? high : low; };
    for (z32s frame = 0; frame < 3; ++frame) ASSERT_EQ(runFrame(frame), 1);
    const RvoSurfaceDataSlot& slot = surface->sensors[0].slots[0];
    z64f least = high, most = low;
    for (const z16s height : itemsOf<z16s>(slot.SurfaceMap.get())) {
        if (height == noHeight) continue;
        const z64f z = height * slot.Scale.z + slot.Offset.z;
        least = std::min(least, z), most = std::max(most, z);
    }
    EXPECT_NEAR(least, low, 0.005);
    EXPECT_NEAR(most, high, 0.005);
}

TEST_F(HeightMapMergeTest, TellsWhichFrameShowsNothing) {
    RvoSensorConfig_SetOutputRange(config, {22, 16, 0});
    for (const z32s blind : {1, 2, 3}) {
        RvoGlobalParams_ResetErrorMessage(params);
        for (z32s frame = 0; frame < 3; ++frame) {
            isMissed = [=](z32s, z64f, z64f) { return frame == blind; };
            ASSERT_EQ(runFrame(frame), 1);
        }
        const std::string message = RvoGlobalParams_ErrorMessage(params);
        EXPECT_EQ(message.find("Frame " + std::to_string(blind + 1)) != std::string::npos, blind < 3)
            << message;
    }
}

// A host may come in amid a cycle. The map of the last one would lie where the new scan does.
TEST_F(HeightMapMergeTest, NoMapOutlastsItsCycle) {
    RvoSensorConfig_SetOutputRange(config, {22, 16, 0});
    for (const z32s frame : {1, 2, 0, 1, 2, 2, 0, 0}) {
        ASSERT_EQ(runFrame(frame), 1);
        EXPECT_EQ(RVOElementSurfaceData_OutputExists(surface, 0) != 0, frame == 2);
        EXPECT_EQ(!!surface->sensors[0].slots[0].SurfaceMap, frame == 2);
        if (frame != 2) continue;
        const Result result = compare();
        EXPECT_GT(result.count, 20000);
        EXPECT_LT(result.rms, 0.5) << result;
    }
}

}
