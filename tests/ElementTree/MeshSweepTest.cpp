// Tools on meshes, on parts and scans as they really are: meshes of all the points of a scan.
#include "MeshData/Meshes.h"
#include "Sweep.h"

#include "ElementTree/RVOElementIO.h"
#include "MeshData/RvoGeomBcd.x.h"
#include "MeshData/Sections/RvoBcd2dContour.h"

namespace {

// In the sensor's frame. Two facets between four pixels, and one between three.
Owned<RvoGeomBcd> meshOfScan(const SimulatedScan& scan, z32s index) {
    const SimulatedSensor& sensor = scan.sensors[z64u(index)];
    const std::vector<z16s> heights = scan.heightsOf(index);
    std::vector<zPoint3d32f> vertices;
    std::vector<RvoBcdFacet> facets;
    std::vector<z32s> places(heights.size(), -1);
    for (z64u i = 0; i < heights.size(); ++i) {
        if (heights[i] == SimulatedScan::noHeight) continue;
        places[i] = z32s(vertices.size());
        const z64u columns = z64u(sensor.columns);
        const zPoint3d64f at = {z64f(i % columns) * sensor.pitch.x, z64f(i / columns) * sensor.pitch.y,
                                heights[i] * sensor.pitch.z};
        vertices.push_back(toFloat(sensor.offset() + at));
    }
    for (z32s row = 0; row + 1 < sensor.rows; ++row)
        for (z32s column = 0; column + 1 < sensor.columns; ++column) {
            const auto at = [&](z32s x, z32s y) {
                return places[z64u(row + y) * z64u(sensor.columns) + z64u(column + x)];
            };
            const z32s a = at(0, 0), b = at(1, 0), c = at(0, 1), d = at(1, 1);
            if (a >= 0 && b >= 0 && d >= 0) facets.push_back({a, b, d});
            if (a >= 0 && d >= 0 && c >= 0) facets.push_back({a, d, c});
            if (a >= 0 && b >= 0 && d < 0 && c >= 0) facets.push_back({a, b, c});
            if (a < 0 && b >= 0 && d >= 0 && c >= 0) facets.push_back({b, d, c});
        }
    Owned<RvoGeomBcd> mesh = meshOf(vertices, facets);
    EXPECT_EQ(RvoGeomBcd_SetRange(mesh), 1);
    return mesh;
}

void applyOnMesh(SweptJob& job, Owned<RvoGeomBcd> model = {}) {
    job.apply([&] {
        if (model) RvoElement_SetTemplateBcdFile(job, model.release(), 1);
        const z32s sensors = z32s(job.scan.sensors.size());
        RvoGlobalParams_SetSensorCount(job.params(), sensors);
        const z32s seeing = job.scan.sensors.back().isBlind ? sensors - 2 : sensors - 1;
        ASSERT_EQ(RVOElementSurfaceData_SetBcdFile(RvoElement_SurfaceData(job),
                                                   meshOfScan(job.scan, seeing).release(), 1),
                  1);
        ASSERT_EQ(RvoElement_AttachElementMapToBcdFile(job), 1);
    });
}

SimulatedScan scanOf(const Relief& relief) {
    SimulatedScan scan;
    scan.sensors[0].columns = 200, scan.sensors[0].rows = 160;
    scan.noise = 0.005;
    scan.add(relief);
    return scan;
}

// A pad of 6 x 5 mm, 1 mm high.
constexpr z64f pad(z64f x, z64f y) { return std::abs(x - 2) < 3 && std::abs(y - 1) < 2.5 ? 1 : 0; }

// Where the part is missing, there is a ball.
SimulatedScan ballScan() {
    SimulatedScan scan = scanOf(Relief{[](z64f, z64f) { return missed; }});
    scan.add(Sphere{15}, {.Z = -10});
    return scan;
}

TEST(MeshSweep, HighestFace) {
    Sweep sweep(scanOf(Relief{pad}), ballScan());
    sweep.run([](SweptJob& job) {
        RvoElementItem* const plane = job.add(RvoItemType_Plane, RvoCommand_PlaneManual);
        RvoElementItem_SetDetectionMode(plane, 1);
        applyOnMesh(job);
        job.expectAxis("normal", plane, {0, 0, 1}, 0.3);
        job.expect(
            "height", plane,
            [&](RvoElementItem* own) {
                return pointToInner(job.place(), positionOf(RvoElementItem_Coordinate(own))).z;
            },
            1, 0.01);
    });
}

TEST(MeshSweep, LargestFace) {
    Sweep sweep(scanOf(Relief{pad}), ballScan());
    sweep.run([](SweptJob& job) {
        RvoElementItem* const plane = job.add(RvoItemType_Plane, RvoCommand_PlaneManual);
        applyOnMesh(job);
        job.expectAxis("normal", plane, {0, 0, 1}, 0.1);
        job.expect(
            "height", plane,
            [&](RvoElementItem* own) {
                return pointToInner(job.place(), positionOf(RvoElementItem_Coordinate(own))).z;
            },
            0, 0.01);
    });
}

// A block of 12 x 8 mm with an upper part 2 mm higher, and a boss. There is nothing around it.
SimulatedScan blockScan(z64f wear = 0, z64f pitch = 0.1) {
    SimulatedScan scan;
    scan.sensors[0].columns = z32s(20 / pitch), scan.sensors[0].rows = z32s(16 / pitch);
    scan.sensors[0].pitch = {pitch, pitch, 0.001};
    scan.add(Box{12, 8, 1}, {.Z = 0.5});
    scan.add(Box{4, 8, 2 - wear}, {.X = -4, .Z = 2 - wear / 2});
    scan.add(Cylinder{1.2, 0.6}, {.X = 3, .Y = 1, .Z = 1.3});
    return scan;
}
SimulatedScan noisyBlock() {
    SimulatedScan scan = blockScan();
    scan.noise = 0.005;
    return scan;
}

TEST(MeshSweep, BoundingBox) {
    Sweep sweep(noisyBlock());
    sweep.excuse("strays", "the box holds them, too");
    sweep.excuse("moved by half a field", "the box is that of what is seen");
    sweep.excuse("an equal part beside it", "the box holds both");
    sweep.run([](SweptJob& job) {
        RvoElementItem* const box = job.add(RvoItemType_Region, RvoCommand_RegionBoundingBox);
        applyOnMesh(job);
        const auto edge = [](z32s index) {
            return [=](RvoElementItem* own) {
                z64f edges[] = {RvoElementItem_DimensionX(own), RvoElementItem_DimensionY(own),
                                RvoElementItem_DimensionZ(own)};
                std::sort(std::begin(edges), std::end(edges));
                return edges[index];
            };
        };
        job.expect("height", box, edge(0), 2.4, 0.7); // 3 mm where the foot is seen, too
        job.expect("width", box, edge(1), 8, 0.25);
        job.expect("length", box, edge(2), 12, 0.3);
    });
}

TEST(MeshSweep, Section) { // across the step
    Sweep sweep(noisyBlock());
    sweep.excuse("strays", "the section runs up and down their spikes");
    sweep.run([](SweptJob& job) {
        RvoElementItem* const section = job.add(RvoItemType_Contour, RvoCommand_ContourSection);
        const RvoTransform3D plane = job.place() * aboutX(90 * radiansPerDegree);
        RvoElementItem_SetCoordinate(section, RvoGeomCommon_CoordinateParams(plane));
        RvoElementItem_SetDimension(section, {30, 30, 0});
        applyOnMesh(job);
        const auto heightAt = [&](z64f from, z64f to) { // the median above the part's zero
            return [=, &job](RvoElementItem* own) {
                const RvoTransform3D frame =
                    rigidInverse(job.place()) * RvoGeomCommon_Transform3d(RvoElementItem_Coordinate(own));
                std::vector<z64f> heights;
                for (const RvoProfilePoint& p : itemsOf<RvoProfilePoint>(RvoElementItem_ProfileData(own)))
                    if (const zPoint3d64f at = pointToOuter(frame, {p.x, p.y, 0}); at.x > from && at.x < to)
                        heights.push_back(at.z);
                std::sort(heights.begin(), heights.end());
                return heights.empty() ? missed : heights[heights.size() / 2];
            };
        };
        job.expect("upper", section, heightAt(-5.5, -2.5), 3, 0.01);
        job.expect("lower", section, heightAt(-1, 1), 1, 0.01);
    });
}

// The upper part has lost 0.05 mm, whatever the part's pose.
TEST(MeshSweep, MatchingAndDeviations) {
    constexpr z64f pitch = 0.2;
    SimulatedScan worn = blockScan(0.05, pitch);
    worn.noise = 0.005;
    Sweep sweep(worn);
    sweep.run([](SweptJob& job) {
        RvoElementItem* const matching = job.add(RvoItemType_Transform, RvoCommand_FineMatching);
        RvoElementItem_SetDecision(matching, 1); // the part may lie anywhere
        RvoElementItem* const map = job.add(RvoItemType_Transform, RvoCommand_DeviationMap);
        applyOnMesh(job, meshOfScan(blockScan(0, pitch), 0));
        job.expect(
            "place", matching,
            [&](RvoElementItem* own) {
                const RvoTransform3D moved =
                    RvoGeomCommon_GetZYX_Trans(RvoElementItem_Coordinate(own)) * job.place();
                const auto errorAt = [&](z64f x) {
                    z64f error = 0;
                    for (const zPoint3d64f p : {zPoint3d64f{-6, -4, 3}, {6, -4, 1}, {0, 4, 1}})
                        error = std::max(error, lengthOf(pointToOuter(moved, p + zPoint3d64f{x, 0, 0}) - p));
                    return error;
                };
                return std::min(errorAt(0), errorAt(20)); // of two equal parts it may take either
            },
            0, 0.25);
        const auto spread = [](RvoElementItem* own) { // of the middle nine tenths
            const auto levels = itemsOf<z32f>(RvoElementItem_ExtraParams(own));
            return levels[19] - levels[1];
        };
        job.expect("wear", map, spread, 0.05, 0.04);
    });
}

}
