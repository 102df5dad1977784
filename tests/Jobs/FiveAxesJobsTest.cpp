// A machine with five axes carries a line sensor along the places of interest of a part.
#include "Jobs/JobTruth.h"
#include "Polygonizing/MeshCheck.h"

#include <sstream>

namespace {

z64f waves(z64f x, z64f y) { return 3 * std::cos(x / 15) * std::cos(y / 12); }

struct Frames {
    std::vector<z16s> heights[12];
    std::vector<zPoint3d16s> points[12];
};
constexpr z32s columns = 150, rows = 104;

// The height that the sensor sees at `x` mm while the machine stands where it is. It misses steep places.
z64f heightAt(const RvoTransform3D& toPart, z64f x) {
    const zPoint3d64f from = pointToOuter(toPart, {x, 0, 0}), up = axisZ(toPart);
    const auto above = [&](z64f t) {
        return from.z + t * up.z - waves(from.x + t * up.x, from.y + t * up.y);
    };
    z64f height = 0, slope = 0;
    for (z32s i = 0; i < 30; ++i) {
        constexpr z64f step = 1e-5;
        slope = (above(height + step) - above(height)) / step;
        height -= above(height) / slope;
    }
    return slope > 0.3 ? height : missed;
}

// The same of ribs, which hide much of the ground from a leaning sensor.
z64f ribsAt(const RvoTransform3D& toPart, z64f x) {
    constexpr z64f highest = 31.9, step = 0.1;
    const zPoint3d64f from = pointToOuter(toPart, {x, 0, 0}), up = axisZ(toPart);
    for (z64f t = highest; t > -highest; t -= step) {
        const zPoint3d64f p = from + t * up;
        if (p.z < (std::fmod(p.x + 200, 10) < 3 ? 8 : 0)) return t;
    }
    return missed;
}

// The same of a face at 45 degrees.
z64f slopeAt(const RvoTransform3D& toPart, z64f x) {
    const zPoint3d64f from = pointToOuter(toPart, {x, 0, 0}), up = axisZ(toPart);
    return (from.x - from.z) / (up.z - up.x);
}

template <bool asPoints, z32s missing, auto height = heightAt>
void feedFrames(MadeJob& job, SimulatedScan& scan) {
    const auto frames = std::make_shared<Frames>();
    job.input = frames;
    RvoSensorConfig* const config = RvoElement_SensorConfig(job);
    RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
    constexpr zPoint3d64f pitch = {0.2, 0, 0.001};
    for (z32s frame = 0; frame < 12; ++frame) {
        if (frame == missing || scan.isEmpty()) continue;
        RvoTransform3D middle;
        z64f length = 0;
        ASSERT_EQ(RvoSensorConfig_SensorAxisFrameTransform(config, 0, frame, 1, &middle, &length), 1);
        std::vector<z16s>& heights = frames->heights[frame];
        std::vector<zPoint3d16s>& points = frames->points[frame];
        for (z32s row = 0; row < rows; ++row) {
            RvoSensorConfig_SetFrameCurrentAxisPoisition(config, frame, z64f(row) / (rows - 1), 1);
            const RvoTransform3D toPart =
                RvoGeomCommon_Affine_T(RvoSensorConfig_SensorAxisPositionLocal(config, 0, 1));
            for (z32s column = 0; column < columns; ++column) {
                const z64f seen = height(toPart, -15 + column * pitch.x) / pitch.z;
                heights.push_back(std::abs(seen) < 32000 ? z16s(std::lround(seen)) : scan.noHeight);
                points.push_back(heights.back() == scan.noHeight
                                     ? zPoint3d16s{scan.noHeight, scan.noHeight, scan.noHeight}
                                     : zPoint3d16s{z16s(column), z16s(row), heights.back()});
            }
        }
        const zPoint3d64f scale = {pitch.x, length / (rows - 1), pitch.z}, offset = {-15, -length / 2, 0};
        RVOElementSurfaceData_SetFrameIndex(surface, frame);
        if (asPoints) {
            RVOElementSurfaceData_SetRawSurfaceInput(surface, points.data(), nullptr, nullptr, 0, 0);
            RVOElementSurfaceData_SetRawSurfaceInputInfos(surface, scale, offset, {}, columns, rows, 0);
            EXPECT_EQ(RVOElementSurfaceData_UpdateSensorRawSurfaceInput(surface, 0), 1);
        } else {
            RVOElementSurfaceData_SetUniformSurfaceInput(surface, heights.data(), nullptr, 0, 0, 0);
            RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, scale, offset, columns, rows, 0);
            EXPECT_EQ(RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0), 1);
        }
    }
}

// Only steep places lie further off than so many micrometres.
template <z32s facets, z32s limit> void checkMesh(MadeJob& job) {
    z64f all = 0, exact = 0;
    const MeshCheck mesh(RVOElementSurfaceData_BcdFile(RvoElement_SurfaceData(job)), [&](zPoint3d64f p) {
        const z64f error = p.z - waves(p.x, p.y);
        ++all, exact += std::abs(error) < 0.001 * limit;
        return error;
    });
    EXPECT_NEAR(z64f(mesh.facets), facets, 0.01 * facets);
    EXPECT_GT(mesh.facing.z, 0.8 * mesh.area);
    EXPECT_GT(exact, 0.95 * all);
    EXPECT_LT(mesh.worst, 0.1);
}
void addWaves(MadeJob&, SimulatedScan& scan) { scan.add(Relief{waves}); }

const bool added = add({
    {"Glue path", RvoCommand_GluePath, addWaves, checkMesh<318150, 2>, feedFrames<false, -1>},
    {"Glue path with a gap", RvoCommand_GluePath, addWaves,
     [](MadeJob& job) {
         checkMesh<213760, 20>(job);
         EXPECT_NE(job.message().find("gap at scan 5"), std::string::npos) << job.message();
     },
     feedFrames<true, 4>},
});

// The machine's geometry, in one line.
std::string geometryOf(MadeJob& job) {
    RvoSensorConfig* const config = RvoElement_SensorConfig(job);
    std::ostringstream text;
    const auto add = [&](const RvoCoordinate& c) {
        for (const z64f value : {c.X, c.Y, c.Z, c.A, c.B, c.C}) text << value << " ";
        text << "; ";
    };
    add(RvoSensorConfig_SensorCoordinate(config, 0));
    add(RvoSensorConfig_SensorRigidCoordinate(config, 0));
    for (const z32s axis : {RvoAxisSlot_X, RvoAxisSlot_Y, RvoAxisSlot_Z, RvoAxisSlot_R, RvoAxisSlot_RY})
        add(RvoSensorConfig_AxisCoordinate(config, axis));
    return text.str();
}

struct GluePathJob : MadeJob {
    SimulatedScan scan;

    GluePathJob() {
        EXPECT_EQ(RvoElement_AddItemWithCommand(get(), RvoCommand_GluePath), 1);
        addWaves(*this, scan);
        start();
    }
};

TEST(FiveAxesJobsTest, KeepWhatACalibrationHasFound) {
    for (const bool isCalibrated : {false, true})
        for (const bool startsOver : {false, true}) {
            SCOPED_TRACE(testing::Message() << isCalibrated << startsOver);
            MadeJob job;
            ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_GluePath), 1);
            const std::string nominal = geometryOf(job);
            RvoSensorConfig* const config = RvoElement_SensorConfig(job);
            RvoSensorConfig_SetSensorCoordX(config, 2.3, 0);
            RvoSensorConfig_SetSensorRigidCoordA(config, startsOver ? 0.3 : 0, 0);
            RvoSensorConfig_SetAxisDirection(config, RvoAxisSlot_X, 88.4, -0.4);
            RvoSensorConfig_SetAxisCoordinateZ(config, RvoAxisSlot_RY, -80.3);
            RvoSensorConfig_SetCalibrationStatus(config, isCalibrated);
            const std::string found = geometryOf(job);
            if (startsOver) job.startOver();
            ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_EndEffectorAlign), 1);
            EXPECT_EQ(geometryOf(job), isCalibrated ? found : nominal);
            EXPECT_EQ(RvoSensorConfig_CalibrationStatus(config), isCalibrated);
            job.start();
            RvoElement_Apply(job);
            EXPECT_NE(job.message().find("There is no method for this alignment yet"), std::string::npos)
                << job.message();
        }
}

// It computes nothing yet. The sensors are those of a loaded file.
TEST(FiveAxesJobsTest, SayThatAnEndEffectorWasNotAligned) {
    MadeJob job;
    ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_EndEffectorAlign), 1);
    RvoGlobalParams_SetCalibrationPerformed(job.params(), 1);
    RvoSensorConfig_SetStoreSensorCalibFile(RvoElement_SensorConfig(job), 1, 1);
    job.start();
    SimulatedScan scan;
    scan.add(Plane{});
    scan.feed(job);
    RvoElement_Apply(job);
    EXPECT_EQ(job.message().find("saved"), std::string::npos) << job.message();
}

// Its rows don't lie along a line.
TEST(FiveAxesJobsTest, LeaveOutWhereTheMachineTurns) {
    GluePathJob job;
    RvoSensorConfig* const config = RvoElement_SensorConfig(job);
    const z64f start = RvoSensorConfig_FrameProfileStartPosition(config, 9, RvoAxisSlot_R);
    RvoSensorConfig_SetFrameProfileEndPosition(config, 9, RvoAxisSlot_R, start + 5);
    feedFrames<false, -1>(job, job.scan);
    EXPECT_EQ(RvoElement_Apply(job), 1);
    EXPECT_NE(job.message().find("Scan 10 was left out"), std::string::npos) << job.message();
    checkMesh<296800, 2>(job);

    for (const RvoAxisSlot axis : {RvoAxisSlot_X, RvoAxisSlot_Y, RvoAxisSlot_Z}) // it also stands still
        RvoSensorConfig_SetFrameProfileEndPosition(
            config, 3, axis, RvoSensorConfig_FrameProfileStartPosition(config, 3, axis));
    EXPECT_EQ(RvoElement_Apply(job), 1);
    EXPECT_NE(job.message().find("Scan 10 was left out"), std::string::npos) << job.message();
}

// Its scans meet elsewhere than the machine says: a turn is off by some mm, or a way by some degrees.
TEST(FiveAxesJobsTest, TellWhenScansContradictEachOther) {
    for (const auto& [beside, askew] : {zPoint64f{0, 0}, {0.5, 0}, {1, 0}, {0, 0.15}}) {
        SCOPED_TRACE(testing::Message() << beside << " mm, " << askew << " degrees");
        GluePathJob job;
        feedFrames<false, -1>(job, job.scan);
        RvoSensorConfig* const config = RvoElement_SensorConfig(job);
        RvoSensorConfig_SetAxisCoordinateX(config, RvoAxisSlot_R,
                                           RvoSensorConfig_AxisCoordinate(config, RvoAxisSlot_R).X + beside);
        const RvoCoordinate way = RvoSensorConfig_AxisCoordinate(config, RvoAxisSlot_Z);
        RvoSensorConfig_SetAxisDirection(config, RvoAxisSlot_Z, way.A + askew, way.B);
        EXPECT_EQ(RvoElement_Apply(job), 1);
        EXPECT_EQ(job.message().find("show the same surface") != std::string::npos, beside + askew > 0)
            << job.message();
    }
}

TEST(FiveAxesJobsTest, TakeNoHiddenGroundForAContradiction) {
    GluePathJob job;
    feedFrames<false, -1, ribsAt>(job, job.scan);
    EXPECT_EQ(RvoElement_Apply(job), 1);
    EXPECT_EQ(job.message(), "");
}

// Each scan's pixels lie half a pixel beside those of the one before.
TEST(FiveAxesJobsTest, TakeNoPixelsForAContradiction) {
    GluePathJob job;
    RvoSensorConfig* const config = RvoElement_SensorConfig(job);
    for (z32s frame = 0; frame < 12; ++frame) {
        const std::pair<RvoAxisSlot, zPoint64f> travels[] = {
            {RvoAxisSlot_X, {5.1 * frame - 28, 5.1 * frame - 28}},
            {RvoAxisSlot_Y, {-10, 10}},
            {RvoAxisSlot_Z, {-100, -100}},
            {RvoAxisSlot_R, {0, 0}},
            {RvoAxisSlot_RY, {0, 0}}};
        for (const auto& [axis, travel] : travels) {
            RvoSensorConfig_SetFrameProfileStartPosition(config, frame, axis, travel.x);
            RvoSensorConfig_SetFrameProfileEndPosition(config, frame, axis, travel.y);
        }
    }
    feedFrames<false, -1, slopeAt>(job, job.scan);
    EXPECT_EQ(RvoElement_Apply(job), 1);
    EXPECT_EQ(job.message(), "");
}

TEST(FiveAxesJobsTest, PlateHasAPlaneForEachFrame) {
    MadeJob job;
    ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_FiveAxesAlign), 1);
    RvoElementItem* const alignment = job.item(RvoItemType_Transform);
    ASSERT_TRUE(alignment);
    RvoElementItem* const sensor = itemsOf<RvoElementItem*>(RvoElementItem_RefTab(alignment))[0];
    RvoElementItem* const group = itemsOf<RvoElementItem*>(RvoElementItem_RefTab(sensor))[0];
    EXPECT_STREQ(RvoElementItem_Label(sensor), "Sensor 1");
    const Items<RvoElementItem*> planes = itemsOf<RvoElementItem*>(RvoElementItem_RefTab(group));
    ASSERT_EQ(planes.count, 16);
    EXPECT_EQ(RvoElementItem_FrameIndex(planes[11]), 11);
    EXPECT_STREQ(RvoElementItem_Label(planes[11]), "Plane 12");
    EXPECT_EQ(RvoElementItem_Command(planes[11]), RvoCommand_PlaneBodyFace);
    EXPECT_EQ(job.value("Standard Deviation"), notMeasured);
}

}
