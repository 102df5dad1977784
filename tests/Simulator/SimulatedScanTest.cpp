// The scans that tests use have to agree with what is known.
#include "SimulatedScan.h"

#include "ElementTree/Job.h"
#include "MeshData/Meshes.h"

#include "ElementTree/RVOElementGroups.h"
#include "InfoManage/ToolParams/RvoPlaneParams.h"
#include "MeasureFeature/RvoElemFeature.h"

#include <cstring>

namespace {

// ---- shapes

TEST(SimulatedScanTest, ShapesLieWhereTheyAre) {
    struct Case {
        const char* name;
        std::function<void(SimulatedScan&)> add;
        zPoint3d64f at; // a point of the surface, seen from above
    };
    const z64f slanted = 1 / std::cos(20 * radiansPerDegree);
    const Case cases[] = {
        {"plane", [](auto& scan) { scan.add(Plane{}, {.Z = 2}); }, {3, 4, 2}},
        {"box",
         [](auto& scan) {
             scan.add(Box{10, 6, 4}, {.X = 1, .Z = 1});
         },
         {5.9, 2.9, 3}},
        {"beside the box",
         [](auto& scan) {
             scan.add(Box{10, 6, 4}, {.X = 1});
         },
         {6.1, 0, missed}},
        {"tilted box",
         [](auto& scan) {
             scan.add(Box{10, 10, 4}, {.A = 20});
         },
         {0, 0, 2 * slanted}},
        {"sphere", [](auto& scan) { scan.add(Sphere{5}, {.X = 1}); }, {4, 0, 4}},
        {"upright cylinder",
         [](auto& scan) {
             scan.add(Cylinder{5, 8});
         },
         {3, 3.9, 4}},
        {"lying cylinder",
         [](auto& scan) {
             scan.add(Cylinder{5, 8}, {.A = 90});
         },
         {3.9, 3, 4}},
        {"cone's side",
         [](auto& scan) {
             scan.add(Cone{5, 1, 8});
         },
         {3, 0, 0}},
        {"cone's top",
         [](auto& scan) {
             scan.add(Cone{5, 1, 8});
         },
         {0.5, 0, 4}},
        {"hanging cone",
         [](auto& scan) {
             scan.add(Cone{1, 5, 8});
         },
         {3, 0, 4}},
        {"the upper one",
         [](auto& scan) { scan.add(Sphere{5}), scan.add(Plane{}, {.Z = 4.5}); },
         {0, 3, 4.5}},
    };
    for (const Case& test : cases) {
        SimulatedScan scan;
        test.add(scan);
        const SimulatedSensor sensor{.startX = test.at.x, .startY = test.at.y};
        EXPECT_NEAR(scan.heightAt(sensor, 0, 0), test.at.z, 1e-9) << test.name;
    }
}

// Every sensor sees the same points of the part, whatever its pose.
TEST(SimulatedScanTest, SensorsAgree) {
    SimulatedScan scan;
    scan.add(Cone{12, 4, 9}, {.X = 2, .A = 12, .B = 30});
    const SimulatedSensor above;
    const SimulatedSensor sensors[] = {
        {.pose = {.X = 3, .Y = -2, .Z = 5, .A = 15, .B = 70, .C = 25}},
        {.pose = {.X = 1, .Z = 30, .A = 4}, .turn = 0.5, .table = {.X = 2, .A = 90}}};
    for (const SimulatedSensor& sensor : sensors)
        for (const zPoint64f pixel : {zPoint64f{200, 150}, {190, 160}, {230, 20}}) {
            const z64f height = scan.heightAt(sensor, pixel.x, pixel.y);
            if (height == missed) continue;
            const zPoint3d64f point = pointToOuter(sensor.frameOf(pixel.y),
                                                   {sensor.offset().x + pixel.x * sensor.pitch.x, 0, height});
            SimulatedSensor at = above;
            at.startX = point.x, at.startY = point.y;
            EXPECT_NEAR(scan.heightAt(at, 0, 0), point.z, 1e-6) << pixel.x << ' ' << pixel.y;
        }
}

TEST(SimulatedScanTest, FeedsFramesAndPoints) {
    for (const bool asPoints : {false, true}) {
        Job job;
        RvoGlobalParams_SetFrameCount(job.params(), 2, 2, 0);
        SimulatedScan scan;
        scan.sensors = {{.pose = {.Z = 1}}, {.pose = {.Z = 3}}};
        for (z32s frame = 0; frame < 2; ++frame) {
            scan.clear();
            scan.add(Plane{}, {.Z = 5.0 + frame});
            scan.feed(job, asPoints, frame);
        }
        RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
        for (z32s s = 0; s < 2; ++s)
            for (z32s frame = 0; frame < 2; ++frame) {
                RVOElementSurfaceData_SetSensorIndex(surface, s);
                RVOElementSurfaceData_SetFrameIndex(surface, frame);
                const Map<z32s> heights = mapOf<z32s>(RVOElementSurfaceData_HeightMap(surface));
                ASSERT_TRUE(heights) << s << frame << asPoints;
                const z64f height = heights.at(heights.rows / 2, heights.columns / 2) *
                                        RVOElementSurfaceData_Scale(surface, s).z +
                                    RVOElementSurfaceData_Offset(surface, s).z;
                EXPECT_NEAR(height, 5 + frame - (s ? 3 : 1), 0.001) << s << frame << asPoints;
            }
    }
}

// ---- a job

// A job that measures two planes and the height difference between them.
class StepJob : public Job {
public:
    StepJob() {
        Owned<RvoPlaneParams> planes;
        EXPECT_EQ(RvoPlaneParams_Construct(planes.out(), nullptr), 1);
        RvoPlaneParams_SetCommand(planes, 4502);
        RvoPlaneParams_SetOutputDistance(planes, 1);
        RvoPlaneParams_SetUseAlignment(planes, 1, 0);
        RvoPlaneParams_SetCount(planes, 2, 2);
        EXPECT_EQ(RvoElement_AddElementPlaneGroup(get(), nullptr, nullptr, nullptr, planes, 0), 1);
    }
    z64f step() {
        EXPECT_EQ(RvoElement_Apply(get()), 1);
        for (z32s i = 0; i < GetElement_FeatureCount(get()); ++i) {
            RvoElemFeature* feature = GetElement_FeatureItem(get(), i);
            if (std::strcmp(RvoElemFeature_Label(feature), "Height Difference 1") == 0)
                return std::abs(GetElement_FeatureValue(get(), RvoElemFeature_Name(feature)));
        }
        return 0;
    }
};

TEST(SimulatedScanTest, AJobMeasuresAStep) {
    // Two parallel planes, 0.8 mm apart across their common tilt.
    const RvoCoordinate pose = {.A = 3, .B = 40};
    const zPoint3d64f upper = pointToOuter(RvoGeomCommon_Transform3d(pose), {60, 0, 0.8 - 0.5});
    SimulatedScan scan;
    scan.add(Plane{}, pose);
    scan.add(Box{100, 100, 1}, {upper.x, upper.y, upper.z, pose.A, pose.B});
    scan.noise = 0.002;
    scan.missing = 0.03;
    StepJob job;
    scan.feed(job);
    EXPECT_NEAR(job.step(), 0.8, 0.0002);
}

// One job scans a mesh with the sensors of its configuration; another one measures what comes out.
TEST(SimulatedScanTest, AJobScansAMesh) {
    Job scanner;
    RvoGlobalParams_SetSurfaceOutputTransUsed(scanner.params(), 1);
    RvoGlobalParams_UpdateSurfaceOutMode(scanner.params(), 1);
    Owned<RvoGeomBcd> part = gridMesh(61, 61, [](z64f x, z64f) { return x < 30 ? 0 : 0.8; });
    ASSERT_EQ(RvoElement_SetInputMeshBcd(scanner, part.release(), 0), 1);
    RvoGlobalParams_SetSensorCount(scanner.params(), 1);
    RvoSensorConfig* const config = RvoElement_SensorConfig(scanner);
    RvoSensorConfig_SetSensorType(config, 2726, 0);
    RvoSensorConfig_SetSensorPoseCoordinate(config, 0, {.X = 30, .Z = 1, .A = 2, .B = 50});
    RvoSensorConfig_SetAxisUsed(config, RvoAxisSlot_Y, 1);
    RvoSensorConfig_SetAxisStartPosition(config, RvoAxisSlot_Y, 5);
    RvoSensorConfig_SetAxisEndPosition(config, RvoAxisSlot_Y, 55);
    RvoSensorConfig_SetAxisStep(config, RvoAxisSlot_Y, 0.1);
    RvoElementItem* const simulator = scanner.add(RvoItemType_Transform, 7052);
    RvoElementItem_SetSensitivity2(simulator, 8); // height maps of all sensors
    RvoElementItem_SetSurface(simulator, RvoElement_SurfaceData(scanner));
    ASSERT_EQ(RvoElement_Apply(scanner), 1);
    const Map<z16s> map = mapOf<z16s>(RvoElement_SurfaceOutputMap(scanner, 0));
    ASSERT_TRUE(map);

    StepJob job;
    RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
    ASSERT_EQ(RVOElementSurfaceData_SetUniformSurfaceInput(surface, map.data, nullptr, 0, 0, 0), 1);
    ASSERT_EQ(RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, RvoElement_OutputScale(scanner, 0),
                                                                RvoElement_OutputOffset(scanner, 0),
                                                                z32u(map.columns), z32u(map.rows), 0),
              1);
    ASSERT_EQ(RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0), 1);
    EXPECT_NEAR(job.step(), 0.8, 0.0002);
}

}
