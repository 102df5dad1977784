#include "Polygonizing/Meshing/RvoQbPolygonizing.h"

#include "ElementTree/Job.h"
#include "ElementTree/RVOElementIO.h"
#include "MeshCheck.h"
#include "Scratch.h"
#include "SimulatedScan.h"

#include "MeshData/Files/RvOGeomBcdIO.h"
#include "Utilities/Names/RvoCommand.h"

#include <cstring>

namespace {

constexpr z64f pi = std::numbers::pi;

class MapMeshing : public testing::Test {
protected:
    RvoGeomBcd* mesh() {
        scan.feed(job);
        RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
        if (poseError != 0) {
            RvoCoordinate pose = scan.sensors[1].pose;
            pose.Z += poseError;
            RvoSensorConfig_SetSensorPoseCoordinate(RvoElement_SensorConfig(job), 1, pose);
        }
        EXPECT_EQ(RVOElementSurfaceData_InitSensorCoordinate(surface), 1);
        Owned<RvoQbPolygonizing> tool;
        EXPECT_EQ(RvoQbPolygonizing_Construct(tool.out(), nullptr), 1);
        RvoQbPolygonizing_SetSurface(tool, surface);
        RvoQbPolygonizing_RepairMode(tool, joinMode);
        EXPECT_EQ(RvoQbPolygonizing_Run(tool, nullptr), 1);
        EXPECT_EQ(RvoQbPolygonizing_Success(tool), RVOElementSurfaceData_BcdFile(surface) != nullptr);
        return RVOElementSurfaceData_BcdFile(surface);
    }
    // From the sides, from above and below, and from the corners of a cube.
    static SimulatedSensor around(z32s i) {
        RvoCoordinate pose = {.A = i < 10 ? 54.7 : 125.3, .B = 45 + 90. * i};
        if (i < 4) pose = {.A = 90, .B = 90. * i};
        if (i == 4 || i == 5) pose = {.A = i == 4 ? 0. : 180.};
        return {.pose = pose, .columns = 180, .rows = 180};
    }
    void useSensors(z32s first, z32s end) {
        scan.sensors.clear();
        for (z32s i = first; i < end; ++i) scan.sensors.push_back(around(i));
    }

    Job job;
    SimulatedScan scan;
    z32s joinMode = 1;
    z64f poseError = 0; // mm, of the second sensor
};

// How many facets lie over a point.
z32s layersAt(RvoGeomBcd* mesh, z64f x, z64f y) {
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    z32s layers = 0;
    for (const RvoBcdFacet facet : facetsOf(mesh)) {
        const auto isLeft = [&](z32s from, z32s to) {
            const zPoint3d64f p = toDouble(vertices[from]), q = toDouble(vertices[to]);
            return (q.x - p.x) * (y - p.y) - (x - p.x) * (q.y - p.y) > 0;
        };
        layers += isLeft(facet.a, facet.b) && isLeft(facet.b, facet.c) && isLeft(facet.c, facet.a);
    }
    return layers;
}

TEST_F(MapMeshing, EachSensorHasAMeshOfItsOwn) {
    scan.add(Relief{[](z64f x, z64f) { return x < 10 ? 1 : 2; }});
    scan.sensors = {{.columns = 100, .rows = 100}, {.pose = {.X = 20}, .columns = 100, .rows = 100}};
    scan.feed(job);
    for (const z32s sensor : {0, 1}) {
        ASSERT_EQ(RvoElement_CreateBcdFromHeightMap(job, sensor, 0, 0), 1);
        EXPECT_NEAR(verticesOf(RvoElement_MeasuredBcdFile(job))[1].z, 1 + sensor, 0.002);
    }
}

TEST_F(MapMeshing, OverlappingMapsBecomeOneLayer) {
    scan.add(Plane{});
    scan.noise = 0.003;
    for (const z64f turn : {0., 10., 45.})
        for (const z64f pitch : {0.05, 0.1, 0.2}) {
            SCOPED_TRACE(testing::Message() << turn << " degrees, " << pitch << " mm");
            scan.sensors = {{.pose = {}, .columns = 100, .rows = 100},
                            {.pose = {.X = 7.03, .C = turn},
                             .columns = z32s(10 / pitch),
                             .rows = z32s(10 / pitch),
                             .pitch = {pitch, pitch, 0.001}}};
            RvoGeomBcd* const made = mesh();
            const MeshCheck check(made, [](zPoint3d64f p) { return p.z; });
            EXPECT_EQ(check.tangledEdges, 0);
            EXPECT_EQ(
                check.bordersIn([](zPoint3d64f p) { return std::abs(p.x - 3.5) < 3 && std::abs(p.y) < 3.5; }),
                0);
            for (z32s i = 0; i < 40; ++i)
                ASSERT_EQ(layersAt(made, 0.5 + randomAt(1, z64u(i)) * 6, randomAt(2, z64u(i)) * 7 - 3.5), 1);
        }
}

TEST_F(MapMeshing, SensorsMayStandALittleOff) {
    scan.add(Plane{});
    scan.sensors = {{.pose = {}, .columns = 100, .rows = 100},
                    {.pose = {.X = 5.03, .A = 10}, .columns = 100, .rows = 100}};
    for (const z64f error : {0.05, 0.3, 1.}) {
        poseError = error;
        RvoGeomBcd* const made = mesh();
        const MeshCheck check(made, [](zPoint3d64f p) { return p.z; });
        EXPECT_EQ(
            check.bordersIn([](zPoint3d64f p) { return std::abs(p.x - 2.5) < 4 && std::abs(p.y) < 3.5; }), 0)
            << error;
        for (z32s i = 0; i < 40; ++i)
            ASSERT_LE(layersAt(made, randomAt(1, z64u(i)) * 5, randomAt(2, z64u(i)) * 7 - 3.5), 1);
    }
}

// Behind steps, one sensor sees what is hidden from the others. No facets cut across these shadows.
TEST_F(MapMeshing, StepsHaveNoShadows) {
    struct Block {
        z64f x, width, height;
    };
    constexpr Block blocks[] = {{-6, 3, 1}, {-1, 2, 0.5}, {4, 1, 1.7}};
    const auto heightAt = [&](z64f x, z64f margin) {
        z64f height = 0;
        for (const Block& b : blocks)
            if (std::abs(x - b.x) < b.width / 2 + margin) height = b.height;
        return height;
    };
    scan.add(Plane{20, 14});
    for (const Block& b : blocks) scan.add(Box{b.width, 14, b.height}, {.X = b.x, .Z = b.height / 2});
    for (const z64f tilt : {15., 30., 45.}) {
        SCOPED_TRACE(testing::Message() << tilt << " degrees");
        scan.sensors.clear();
        for (z32s i = 0; i < 4; ++i)
            scan.sensors.push_back({.pose = {.A = tilt, .B = 90. * i}, .columns = 260, .rows = 260});
        RvoGeomBcd* const made = mesh();
        const Items<zPoint3d32f> vertices = verticesOf(made);
        z64f right = 0, wrong = 0;
        for (const RvoBcdFacet f : facetsOf(made)) {
            const zPoint3d64f a = toDouble(vertices[f.a]), b = toDouble(vertices[f.b]),
                              c = toDouble(vertices[f.c]);
            const zPoint3d64f middle = 1. / 3 * (a + b + c);
            if (heightAt(middle.x, 0.15) != heightAt(middle.x, -0.15)) continue; // beside a step
            if (std::abs(middle.y) > 6.8) continue;                              // the blocks' ends
            const bool isRight = std::abs(middle.z - heightAt(middle.x, 0)) < 0.05;
            (isRight ? right : wrong) += lengthOf(cross(b - a, c - a)) / 2;
        }
        EXPECT_NEAR(right, (19.9 - 6 * 0.3) * 13.6, 2);
        EXPECT_LT(wrong, 1);
    }
}

TEST_F(MapMeshing, SensorsAroundABallCloseIt) {
    scan.add(Sphere{8});
    for (const auto& [first, end] : {std::pair{4, 6}, {0, 4}, {0, 6}, {0, 16}}) {
        SCOPED_TRACE(testing::Message() << "sensors " << first << " to " << end);
        useSensors(first, end);
        for (const bool isReversed : {false, true}) {
            if (isReversed) std::reverse(scan.sensors.begin(), scan.sensors.end());
            const MeshCheck check(mesh(), [](zPoint3d64f p) { return lengthOf(p) - 8; });
            EXPECT_EQ(check.borderEdges, 0);
            EXPECT_EQ(check.tangledEdges, 0);
            EXPECT_LT(check.worst, 0.001);
            // Fewer than 6 see parts of it only at grazing angles.
            EXPECT_NEAR(check.area, 4 * pi * 64, end - first < 6 ? 25 : 1);
        }
    }
}

// Edges between faces that no sensor sees both of. What is missing in one map comes from others.
TEST_F(MapMeshing, SharpEdgesAreClosed) {
    const RvoCoordinate lean = {.A = 20, .B = 30};
    const RvoTransform3D frame = RvoGeomCommon_Transform3d(lean);
    scan.add(Box{10, 7, 5}, lean);
    struct Case {
        z32s sensors;
        z64f noise, missing;
    };
    for (const auto& [sensors, noise, missing] :
         {Case{4, 0.005, 0}, {6, 0.005, 0}, {16, 0, 0}, {16, 0.005, 0}, {16, 0.005, 0.02}}) {
        SCOPED_TRACE(testing::Message() << sensors << " sensors, noise " << noise << ", missing " << missing);
        useSensors(0, sensors);
        scan.noise = noise;
        scan.missing = missing;
        const MeshCheck check(mesh(), [&](zPoint3d64f p) {
            const zPoint3d64f q = pointToInner(frame, p);
            return std::max({std::abs(q.x) - 5, std::abs(q.y) - 3.5, std::abs(q.z) - 2.5});
        });
        EXPECT_EQ(check.tangledEdges, 0);
        EXPECT_LE(check.borderEdges, missing > 0 ? 600 : 0); // of 1100 missing pixels
        EXPECT_NEAR(check.area, 310, 4);
        EXPECT_LT(check.rms, noise > 0 ? 0.005 : 0.0005);
    }
}

TEST_F(MapMeshing, AnyNumberOfWorkersMakesTheSameMesh) {
    scan.add(Box{9, 7, 5}, {.A = 20, .B = 30});
    scan.noise = 0.005;
    scan.missing = 0.05;
    useSensors(0, 6);
    std::vector<zPoint3d32f> vertices;
    std::vector<RvoBcdFacet> facets;
    Owned<RvoJobQueue> queue;
    ASSERT_EQ(RvoJobQueue_Construct(queue.out(), 5, nullptr), 1);
    for (RvoJobQueue* workers : {static_cast<RvoJobQueue*>(nullptr), queue.get()}) {
        RVOElementSurfaceData_SetJobQueue(RvoElement_SurfaceData(job), workers);
        RvoGeomBcd* const made = mesh();
        const Items<zPoint3d32f> v = verticesOf(made);
        const Items<RvoBcdFacet> f = facetsOf(made);
        if (!workers) {
            vertices.assign(v.begin(), v.end());
            facets.assign(f.begin(), f.end());
            continue;
        }
        ASSERT_EQ(z64s(vertices.size()), v.count);
        ASSERT_EQ(z64s(facets.size()), f.count);
        EXPECT_EQ(std::memcmp(vertices.data(), v.data, vertices.size() * sizeof(zPoint3d32f)), 0);
        EXPECT_EQ(std::memcmp(facets.data(), f.data, facets.size() * sizeof(RvoBcdFacet)), 0);
    }
    RVOElementSurfaceData_SetJobQueue(RvoElement_SurfaceData(job), nullptr);
}

TEST_F(MapMeshing, OppositeSidesOfASheetStayApart) {
    scan.add(Box{8, 6, 0.4});
    useSensors(4, 6);
    const MeshCheck check(mesh(), [](zPoint3d64f p) { return std::abs(p.z) - 0.2; });
    EXPECT_EQ(check.borderEdges, 0) << check;
    EXPECT_LT(check.worst, 0.0006);
    EXPECT_NEAR(check.area, 2 * 7.9 * 5.9 + 0.4 * 27.6, 0.01);
}

TEST_F(MapMeshing, WithoutJoiningEachMapKeepsItsPixels) {
    scan.add(Plane{});
    scan.sensors = {{.pose = {}, .columns = 20, .rows = 10}, {.pose = {.X = 1}, .columns = 20, .rows = 10}};
    joinMode = 0;
    RvoGeomBcd* const made = mesh();
    EXPECT_EQ(RvoGeomBcd_VertexCount(made), 1 + 2 * 200);
    EXPECT_EQ(RvoGeomBcd_FacetCount(made), 2 * 2 * 19 * 9);
    EXPECT_EQ(layersAt(made, 0.53, 0.01), 2);
}

TEST_F(MapMeshing, OneMapStaysInItsFrame) {
    scan.add(Plane{});
    scan.sensors = {{.pose = {.X = 5, .Z = -0.3}, .columns = 12, .rows = 12, .startX = 0, .startY = 1}};
    RvoGeomBcd* const made = mesh();
    const Items<zPoint3d32f> vertices = verticesOf(made);
    const Items<RvoBcdFacet> facets = facetsOf(made);
    ASSERT_EQ(vertices.count, 145);
    EXPECT_NEAR(vertices[14].x, 0.1, 1e-6);
    EXPECT_NEAR(vertices[14].y, 1.1, 1e-6);
    EXPECT_NEAR(vertices[14].z, 0.3, 1e-6);
    ASSERT_EQ(facets.count, 242);
    EXPECT_EQ(facets[0].a, 13);
    EXPECT_EQ(facets[0].b, 1);
    EXPECT_EQ(facets[0].c, 2);
    zPoint3d64f low, size;
    ASSERT_EQ(RvoGeomBcd_GetRange(made, &low, &size), 1);
    EXPECT_LT(lengthOf(low - zPoint3d64f{0, 1, 0.3}), 1e-6);
    EXPECT_LT(lengthOf(size - zPoint3d64f{1.1, 1.1, 0}), 1e-6);
}

// The corner of the block lies outside of the sensors' fields. There the mesh ends in facets that face
// anywhere.
TEST_F(MapMeshing, WhereATemplateEndsNothingIsCompared) {
    scan.add(Box{14, 9, 6});
    scan.noise = 0.002;
    useSensors(6, 14);
    scan.part.tx = -7;
    Owned<RvoGeomBcd> reference;
    ASSERT_EQ(RvoGeomBcd_Clone(mesh(), reference.out()), 1);
    scan.part.tx = 0;
    RvoGeomBcd* const whole = mesh();
    for (zPoint3d32f& p : verticesOf(whole)) p.x -= 7;
    ASSERT_EQ(RvoElement_AttachElementMapToBcdFile(job), 1);
    ASSERT_EQ(RvoElement_SetTemplateBcdFile(job, reference, 0), 1);
    ASSERT_EQ(RvoElement_RunItem(job, job.add(RvoItemType_Transform, RvoCommand_DeviationMap), 0), 1);
    z64s known = 0;
    for (const RvoBcdViewPoint& point : itemsOf<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(whole))) {
        if (point.State <= 0) continue;
        ++known;
        ASSERT_LT(std::abs(point.Value * RvoGeomBcd_Scale(whole).z), 0.2);
    }
    EXPECT_GT(known, 20000);
}

// Files have all vertices, and many programs show them.
TEST_F(MapMeshing, AllVerticesLieOnThePart) {
    scan.add(Box{20, 15, 2}, {.X = 100, .Y = 50, .Z = 24});
    for (const z32s sensors : {1, 2}) {
        scan.sensors.assign(z64u(sensors), {.startX = 85, .startY = 40});
        RvoGeomBcd* const flat = mesh();
        const Items<zPoint3d32f> vertices = verticesOf(flat);
        ASSERT_GT(vertices.count, 10000);
        for (const zPoint3d32f p : vertices) ASSERT_NEAR(p.x, 100, 10.1) << sensors;
        EXPECT_EQ(RvoGeomBcd_Store(flat, Scratch().path("flat.bcd").c_str(), 0), 1);
    }
}

TEST_F(MapMeshing, NothingSeenIsNoSuccess) {
    for (const z32s sensors : {1, 3}) {
        scan.add(Sphere{8});
        scan.missing = 0.9999;
        scan.sensors.assign(size_t(sensors), around(4));
        EXPECT_FALSE(mesh());
    }
}

TEST_F(MapMeshing, MasksOfAnotherSizeDoNotCount) {
    scan.add(Plane{});
    scan.sensors = {{.pose = {}, .columns = 40, .rows = 30}, {.pose = {.X = 3}, .columns = 40, .rows = 30}};
    scan.feed(job);
    RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
    Owned<zArray2> mask;
    ASSERT_EQ(makeMap<z16s>(mask, 500, 500), 1);
    for (z16s& mark : itemsOf<z16s>(mask.get())) mark = 1;
    RVOElementSurfaceData_SetSensorIndex(surface, 1);
    ASSERT_EQ(RVOElementSurfaceData_SetMaskMap(surface, mask.release()), 1);
    Owned<RvoQbPolygonizing> tool;
    ASSERT_EQ(RvoQbPolygonizing_Construct(tool.out(), nullptr), 1);
    RvoQbPolygonizing_SetSurface(tool, surface);
    RvoQbPolygonizing_RepairMode(tool, 1);
    ASSERT_EQ(RvoQbPolygonizing_Run(tool, nullptr), 1);
    EXPECT_EQ(RvoGeomBcd_VertexCount(RVOElementSurfaceData_BcdFile(surface)), 1201);
}

// Tools that ran before have labelled their pixels. The gap is too wide to be filled.
TEST_F(MapMeshing, FiltersKeepLabelledPixels) {
    scan.add(Plane{});
    scan.sensors = {{.pose = {}, .columns = 100, .rows = 100}};
    for (const z16s label : {1, 2, 3}) {
        RvoGlobalParams_SetGapsFilling(RvoElement_GlobalParams(job), 0, 4, 1);
        scan.feed(job);
        RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
        const Map<z16s> mask = mapOf<z16s>(RVOElementSurfaceData_MaskMap(surface));
        for (z64s i = 0; i < mask.count(); ++i) mask.data[i] = i % mask.columns / 20 == 2 ? z16s(0) : label;
        RvoGlobalParams_SetGapsFilling(RvoElement_GlobalParams(job), 1, 4, 1);
        Owned<RvoQbPolygonizing> tool;
        ASSERT_EQ(RvoQbPolygonizing_Construct(tool.out(), nullptr), 1);
        RvoQbPolygonizing_SetSurface(tool, surface);
        RvoQbPolygonizing_RepairMode(tool, joinMode);
        ASSERT_EQ(RvoQbPolygonizing_Run(tool, nullptr), 1);
        EXPECT_TRUE(RvoQbPolygonizing_Success(tool)) << label;
        z64s kept = 0;
        for (z64s i = 0; i < mask.count(); ++i) kept += mask.data[i] > 0;
        EXPECT_EQ(kept, mask.count() * 4 / 5) << label;
    }
}

TEST_F(MapMeshing, ThereMustBeSensors) {
    Owned<RvoQbPolygonizing> tool;
    ASSERT_EQ(RvoQbPolygonizing_Construct(tool.out(), nullptr), 1);
    EXPECT_EQ(RvoQbPolygonizing_Run(tool, nullptr), 1);
    EXPECT_EQ(RvoQbPolygonizing_Success(tool), 0);
}

// Through the job: by default maps that overlap are joined.
TEST_F(MapMeshing, JobsMeshTheirSensors) {
    scan.add(Sphere{8});
    for (const z32s command : {RvoCommand_MeshStitching, RvoCommand_PolygonView}) {
        Job other;
        useSensors(0, 6);
        RvoElementItem* const item = other.add(RvoItemType_Transform, command);
        RvoElementItem_SetSensitivity2(item, 1);
        RvoElementItem_SetHighThreshold(item, 0.3);
        RvoGlobalParams_SetProfileRecordingMode(other.params(), command);
        scan.feed(other);
        ASSERT_EQ(RvoElement_Apply(other), 1);
        const MeshCheck check(RvoElement_MeasuredBcdFile(other),
                              [](zPoint3d64f p) { return lengthOf(p) - 8; });
        EXPECT_EQ(check.borderEdges, 0) << command;
        EXPECT_NEAR(check.area, 4 * pi * 64, 2) << command;

        // A sensor that stands nowhere can't be joined.
        RvoSensorConfig_SetSensorPoseCoordinate(RvoElement_SensorConfig(other), 1,
                                                {.X = std::numeric_limits<z64f>::quiet_NaN()});
        RvoGlobalParams_ResetErrorMessage(other.params());
        RvoElement_Apply(other);
        EXPECT_FALSE(RvoElementItem_IsMeasured(item)) << command;
        EXPECT_EQ(RvoGlobalParams_HasErrorMessage(other.params()), 3) << command;
    }
}

}
