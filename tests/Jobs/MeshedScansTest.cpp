// Jobs that make meshes of scans.
#include "ElementTree/RVOelementRecording.h"
#include "InfoManage/Items/TransformItem.h"
#include "Jobs/JobTruth.h"
#include "Polygonizing/MeshCheck.h"
#include "Scratch.h"

namespace {

template <class Distance> void expectMesh(MadeJob& job, Distance&& distance, z64f worst) {
    const MeshCheck mesh(RVOElementSurfaceData_BcdFile(RvoElement_SurfaceData(job)), distance);
    EXPECT_GT(mesh.facets, 10000);
    EXPECT_LT(mesh.worst, worst) << mesh;
}

// A bar of 10 mm radius, 1 mm off the axis, in steps of 0.2 degrees. The sensor lies at X = 5.
void feedTurningBar(MadeJob& job, SimulatedScan& scan) {
    constexpr z32s columns = 26, profiles = 1800;
    const bool isThere = !scan.isEmpty();
    job.heights.clear();
    for (z32s row = 0; row < profiles; ++row) {
        const z64f turn = 0.2 * row * radiansPerDegree;
        const z64f height = std::cos(turn) + std::sqrt(100 - std::pow(std::sin(turn), 2)) - 5;
        job.heights.insert(job.heights.end(), columns,
                           isThere ? z16s(std::lround(height / 0.001)) : SimulatedScan::noHeight);
    }
    RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
    RVOElementSurfaceData_SetUniformSurfaceInput(surface, job.heights.data(), nullptr, 0, 0, 0);
    RVOElementSurfaceData_SetUniformSurfaceInputInfos(surface, {0.2, 1, 0.001}, {}, columns, profiles, 0);
    RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(surface, 0);
}

z64f dome(z64f x, z64f y) { return 2 * std::exp(-(x * x + y * y) / 100); }

const bool added = add({
    {"Turning bar", RvoCommand_RadialMeshScan,
     [](MadeJob&, SimulatedScan& scan) {
         scan.add(Cylinder{10, 5}, {.X = 1});
     },
     [](MadeJob& job) {
         expectMesh(
             job, [](zPoint3d64f p) { return std::hypot(p.x - 1, p.y) - 10; }, 0.001);
     },
     feedTurningBar},
    {"Turning bar after several frames", RvoCommand_RadialMeshScan,
     [](MadeJob& job, SimulatedScan& scan) {
         scan.add(Cylinder{10, 5}, {.X = 1});
         RvoGlobalParams_SetFrameIndex(job.params(), -1);
     },
     [](MadeJob& job) {
         expectMesh(
             job, [](zPoint3d64f p) { return std::hypot(p.x - 1, p.y) - 10; }, 0.001);
     },
     feedTurningBar},
    {"Turning bar of a host's file", RvoCommand_RadialMeshScan,
     [](MadeJob&, SimulatedScan& scan) {
         scan.add(Cylinder{10, 5}, {.X = 1});
     },
     [](MadeJob& job) {
         expectMesh(
             job, [](zPoint3d64f p) { return std::hypot(p.x - 1, p.y) - 10; }, 0.001);
     },
     [](MadeJob& job, SimulatedScan& scan) {
         feedTurningBar(job, scan);
         constexpr z32s columns = 26;
         Owned<zArray2> map;
         ASSERT_EQ(makeMap<z16s>(map, z64s(job.heights.size()) / columns, columns), 1);
         std::ranges::copy(job.heights, itemsOf<z16s>(map.get()).data);
         RVOElementSurfaceData_CopyInputData16s(RvoElement_SurfaceData(job), map, nullptr, {0.2, 1, 0.001},
                                                {}, {});
     }},
    {"Dome", RvoCommand_MeshStitching,
     [](MadeJob& job, SimulatedScan& scan) {
         scan.add(Relief{dome});
         scan.sensors.clear();
         for (const z64f x : {-16, 0, 16})
             scan.sensors.push_back(
                 {.pose = {.X = x}, .columns = 500, .rows = 200, .pitch = {0.05, 0.1, 0.001}});
         RvoGlobalParams_SetSensorCount(job.params(), 3);
     },
     [](MadeJob& job) {
         expectMesh(
             job, [](zPoint3d64f p) { return p.z - dome(p.x, p.y); }, 0.016);
     },
     [](MadeJob& job, SimulatedScan& scan) { scan.feed(job, true); }},
    {"Simulated ball", RvoCommand_MeshSimulator,
     [](MadeJob& job, SimulatedScan& scan) {
         scan.add(Sphere{10});
         constexpr z32s heightMapOfActive = 5;
         RvoElementItem* const item = job.item(RvoItemType_Transform);
         EXPECT_EQ(transformItem::simulation.offer(item, heightMapOfActive), 1);
         RvoGlobalParams_SetNoiseLevel(job.params(), 0, 1);
         RvoGlobalParams_SetDisplacementError(job.params(), 0, 1);
         RvoGlobalParams_SetCalibrationBodyX(job.params(), 20, RvoCalibrationBodyType_Sphere);
     },
     [](MadeJob& job) {
         job.expectMap(
             RvoSurfaceOutputType_Transformed,
             [](z64f x, z64f y) {
                 const z64f r = std::hypot(x, y);
                 return r < 8 ? std::sqrt(100 - r * r) : missed;
             },
             0.01, 0.05, 0.01);
     },
     [](MadeJob& job, SimulatedScan& scan) {
         if (scan.isEmpty()) return;
         RvoGlobalParams_SetCalibrationBodyType(job.params(), RvoCalibrationBodyType_Sphere, 0);
         RvoElement_CheckSimulatorBody(job);
     },
     true},
});

// The corners of a simulated pyramid are items of the job.
TEST(MeshedScansTest, DontGrowWithEachSimulatedScan) {
    MadeJob job;
    ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_MeshSimulator), 1);
    job.start();
    RvoGlobalParams_SetCalibrationBodyType(job.params(), RvoCalibrationBodyType_SidePyramid, 1);
    job.start();
    std::vector<z32s> counts;
    for (z32s scan = 0; scan < 3; ++scan) {
        ASSERT_EQ(RvoElement_CheckSimulatorBody(job), 1);
        RvoElement_Apply(job);
        counts.push_back(RvoElement_Count(job));
    }
    EXPECT_GT(counts[0], 20);
    EXPECT_EQ(counts[1], counts[0]);
    EXPECT_EQ(counts[2], counts[0]);
}

// Some sensors count X from a place beside their field, and some parts fill little of it.
TEST(MeshedScansTest, MakeNoCoarserMeshesOfCloudsThatLieAside) {
    for (const z64f aside : {0, 100})
        for (const z64f radius : {50, 5}) {
            MadeJob job;
            ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_MeshStitching), 1);
            job.start();
            RvoGlobalParams_SetSensorCount(job.params(), 1);
            SimulatedScan scan;
            scan.add(Relief{[=](z64f x, z64f y) { return std::hypot(x, y) < radius ? dome(x, y) : missed; }});
            scan.sensors = {{.pose = {.X = -aside}, .columns = 250, .rows = 200, .pitch = {0.1, 0.1, 0.001}}};
            scan.sensors[0].startX = scan.sensors[0].offset().x + aside;
            scan.feed(job, true);
            ASSERT_EQ(RvoElement_Apply(job), 1);
            const MeshCheck mesh(RVOElementSurfaceData_BcdFile(RvoElement_SurfaceData(job)),
                                 [=](zPoint3d64f p) { return p.z - dome(p.x - aside, p.y); });
            const z64f area = radius > 10 ? 24.9 * 19.9 : std::numbers::pi * radius * radius;
            EXPECT_NEAR(mesh.facets, area / (0.1 * 0.1 / 2), 0.1 * area / (0.1 * 0.1 / 2))
                << aside << ", " << radius;
            EXPECT_LT(mesh.worst, 0.02);
        }
}

// Joined maps become a mesh only when it is stored.
TEST(MeshedScansTest, StoreWhatAllSensorsSeeOfEachPart) {
    const Scratch scratch;
    MadeJob job;
    ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_MergeWide), 1);
    RvoGlobalParams_SetStoreBcdFile(job.params(), 1);
    RvoGlobalParams_SetOutputPath(job.params(), scratch.path("").c_str());
    job.start();
    for (const z32s s : {0, 1}) RvoSensorConfig_SetSensorCoordinate(RvoElement_SensorConfig(job), s, {});
    for (const z64f step : {1, 2}) {
        SimulatedScan scan;
        scan.add(Relief{[=](z64f x, z64f) { return x > 0 ? step : 0; }});
        scan.sensors = {{.pose = {.X = -12}, .columns = 300}, {.pose = {.X = 12}, .columns = 300}};
        scan.feed(job);
        ASSERT_EQ(RvoElement_Apply(job), 1) << job.message();
        ASSERT_EQ(RvoElement_StoreMeasurementBcdFile(job), 1);
        zPoint3d64f origin = {}, size = {};
        RvoGeomBcd_GetRange(RvoElement_MeasuredBcdFile(job), &origin, &size);
        EXPECT_NEAR(size.x, 54, 0.5);
        EXPECT_NEAR(size.z, step, 0.05);
    }
}

TEST(MeshedScansTest, MakeNothingOfSinglePixels) {
    MadeJob job;
    ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_RadialMeshScan), 1);
    job.start();
    SimulatedScan scan;
    scan.add(Cylinder{10, 5}, {.X = 1});
    feedTurningBar(job, scan);
    for (z64u i = 0; i < job.heights.size(); ++i)
        if (i % 260 != 5) job.heights[i] = scan.noHeight;
    RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(RvoElement_SurfaceData(job), 0);
    RvoElement_Apply(job);
    EXPECT_FALSE(RvoElementItem_IsMeasured(job.item(RvoItemType_Transform)));
    job.expectNoOutput();
    EXPECT_NE(job.message(), "");
}

TEST(MeshedScansTest, LeaveNoMeshOfThePartBeforeAnEmptyMap) {
    MadeJob job;
    ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_MeshStitching), 1);
    job.start();
    SimulatedScan part, nothing;
    part.add(Plane{});
    part.feed(job);
    ASSERT_EQ(RvoElement_Apply(job), 1);
    Owned<RvoGeomBcd> mesh; // comes from elsewhere
    ASSERT_EQ(RvoGeomBcd_Clone(RvoElement_MeasuredBcdFile(job), mesh.out()), 1);
    ASSERT_EQ(RvoElement_SetInputMeshBcd(job, mesh.release(), 0), 1);
    nothing.copy(job);
    RvoElement_Apply(job);
    EXPECT_EQ(RvoGeomBcd_FacetCount(RvoElement_MeasuredBcdFile(job)), 0);
}

// Smoothing takes noise away, and nothing else.
TEST(MeshedScansTest, KeepNarrowBumpsOfTurningParts) {
    constexpr z64f bump = 0.1;
    MadeJob job;
    ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_RadialMeshScan), 1);
    job.start();
    SimulatedScan scan;
    scan.add(Cylinder{10, 5}, {.X = 1});
    feedTurningBar(job, scan);
    for (z32s row = 0; row < 9; ++row)
        for (z32s column = 0; column < 9; ++column) {
            const z64f away = std::min(std::hypot(row - 4, column - 4) / 4, 1.0);
            job.heights[z64u((900 + row) * 26 + 9 + column)] +=
                z16s(std::lround(500 * bump * (1 + std::cos(away * std::numbers::pi))));
        }
    RVOElementSurfaceData_UpdateSensorUniformSurfaceInput(RvoElement_SurfaceData(job), 0);
    ASSERT_EQ(RvoElement_Apply(job), 1);
    const MeshCheck mesh(RVOElementSurfaceData_BcdFile(RvoElement_SurfaceData(job)),
                         [](zPoint3d64f p) { return std::hypot(p.x - 1, p.y) - 10; });
    EXPECT_NEAR(mesh.worst, bump, 0.1 * bump);
}

// Smoothing takes noise away. A reflection would spread over its neighbours, and nobody could tell it from
// the part any more.
TEST(MeshedScansTest, SmoothNoReflectionsIntoTheSurface) {
    for (const z32s width : {1, 3}) {
        MadeJob job;
        ASSERT_EQ(RvoElement_AddItemWithCommand(job, RvoCommand_MeshStitching), 1);
        RvoGlobalParams_SetSensorCount(job.params(), 1);
        RvoGlobalParams_SetSmoothUsed(job.params(), 1);
        RvoGlobalParams_SetSmoothWidth(job.params(), width);
        job.start();
        SimulatedScan scan;
        scan.add(Relief{dome});
        scan.outliers = 0.003;
        scan.outlierSize = 5;
        scan.noise = 0.01;
        scan.feed(job);
        ASSERT_EQ(RvoElement_Apply(job), 1);
        expectMesh(
            job, [](zPoint3d64f p) { return p.z - dome(p.x, p.y); }, 0.1);
    }
}

}
