#include "Polygonizing/RvoQbPolygonizing.h"

#include "ElementTree/Job.h"
#include "MeshCheck.h"
#include "SimulatedScan.h"

namespace {

class MapMeshing : public testing::Test {
protected:
    RvoGeomBcd* mesh(z32s mode = 1) {
        scan.feed(job);
        RVOElementSurfaceData* const surface = RvoElement_SurfaceData(job);
        EXPECT_EQ(RVOElementSurfaceData_InitSensorCoordinate(surface), 1);
        Owned<RvoQbPolygonizing> tool;
        EXPECT_EQ(RvoQbPolygonizing_Construct(tool.out(), nullptr), 1);
        RvoQbPolygonizing_SetSurface(tool, surface);
        RvoQbPolygonizing_RepairMode(tool, mode);
        RvoQbPolygonizing_SetTolerance(tool, 0.3);
        EXPECT_EQ(RvoQbPolygonizing_Run(tool, nullptr), 1);
        EXPECT_EQ(RvoQbPolygonizing_Success(tool), 1);
        return RVOElementSurfaceData_BcdFile(surface);
    }
    Job job;
    SimulatedScan scan;
};

RvoCoordinate around(z32s i) {
    if (i < 4) return {.A = 90, .B = 90. * i};
    if (i < 6) return {.A = 180. * (i - 4)};
    return {.A = i < 10 ? 54.7 : 180 - 54.7, .B = 45 + 90. * i};
}
z64f boxDistance(zPoint3d64f p, zPoint3d64f half) {
    const zPoint3d64f d = {std::abs(p.x) - half.x, std::abs(p.y) - half.y, std::abs(p.z) - half.z};
    return std::max({d.x, d.y, d.z});
}

TEST_F(MapMeshing, Sweep) {
    for (const z64f turn : {0., 10., 45.})
        for (const z64f fine : {0.05, 0.1, 0.2}) {
            scan.clear();
            scan.add(Plane{});
            scan.sensors = {{.pose = {}, .columns = 100, .rows = 100},
                            {.pose = {.X = 7.03, .C = turn},
                             .columns = z32s(10 / fine),
                             .rows = z32s(10 / fine),
                             .pitch = {fine, fine, 0.001}}};
            const MeshCheck check(mesh(), [](zPoint3d64f p) { return p.z; });
            std::cout << turn << " " << fine << ": " << check << " inside "
                      << check.bordersIn(
                             [](zPoint3d64f p) { return std::abs(p.x - 3.5) < 3 && std::abs(p.y) < 3.5; })
                      << "\n";
        }
    for (const bool rough : {false, true})
        for (const z32s count : {2, 4, 6, 8, 14})
            for (const z32s shape : {0, 1, 2}) {
                scan.clear();
                const RvoCoordinate lean = {.A = 20, .B = 30};
                const RvoTransform3D frame = RvoGeomCommon_Transform3d(lean);
                if (shape == 0) scan.add(Sphere{8});
                if (shape == 1) scan.add(Box{10, 7, 5}, lean);
                if (shape == 2) scan.add(Cylinder{5, 9}, lean);
                scan.noise = rough ? 0.005 : 0;
                scan.missing = rough ? 0.02 : 0;
                scan.outliers = rough ? 0.001 : 0;
                scan.sensors.clear();
                for (z32s i = 0; i < count; ++i)
                    scan.sensors.push_back(
                        {.pose = around(count == 2 ? i + 4 : i), .columns = 180, .rows = 180});
                const MeshCheck check(mesh(), [&](zPoint3d64f p) {
                    const zPoint3d64f q = pointToInner(frame, p);
                    if (shape == 1) return boxDistance(q, {5, 3.5, 2.5});
                    if (shape == 2) return std::max(std::hypot(q.x, q.y) - 5, std::abs(q.z) - 4.5);
                    return lengthOf(p) - 8;
                });
                constexpr z64f pi = 3.14159265;
                const z64f areas[] = {256 * pi, 2 * (70 + 50 + 35), 50 * pi + 90 * pi};
                std::cout << (rough ? "rough " : "") << count << " around " << shape << ": " << check
                          << " of " << areas[shape] << "\n";
                if (!rough && shape == 2 && count == 6) {
                    RvoGeomBcd* m = RVOElementSurfaceData_BcdFile(RvoElement_SurfaceData(job));
                    const auto v = verticesOf(m);
                    for (const RvoBcdFacet f : facetsOf(m)) {
                        const auto at = [&](z32s i) { return pointToInner(frame, toDouble(v[i])); };
                        const z64f size = lengthOf(cross(at(f.b) - at(f.a), at(f.c) - at(f.a))) / 2; if (size < 0.06) continue; std::cout << size << " ";
                        std::cout << "   ";
                        for (z32s i : {f.a, f.b, f.c}) std::cout << i << " (" << at(i).x << " " << at(i).y << " " << at(i).z << ") ";
                        std::cout << "\n";
                    }
                }
            }
}

}
