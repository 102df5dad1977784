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

TEST_F(MapMeshing, Sweep) {
    for (const z64f turn : {0., 10., 45.})
        for (const z64f fine : {0.05, 0.1, 0.2}) {
            scan.clear();
            scan.add(Plane{});
            scan.sensors = {{.pose = {}, .columns = 100, .rows = 100}, {.pose = {.X = 7.03, .C = turn}, .columns = z32s(10 / fine), .rows = z32s(10 / fine), .pitch = {fine, fine, 0.001}}};
                        const MeshCheck check(mesh(), [](zPoint3d64f p) { return p.z; });
            std::cout << turn << " " << fine << ": " << check << " inside " << check.bordersIn([](zPoint3d64f p) { return std::abs(p.x - 3.5) < 3 && std::abs(p.y) < 3.5; }) << "\n";
        }
    for (const z32s count : {4, 8, 14}) {
        scan.clear();
        scan.add(Sphere{8});
        scan.sensors.clear();
        for (z32s i = 0; i < count; ++i) {
            const z64f angle = i < 6 ? 90 : i < 14 ? 54.7 : 0;
            RvoCoordinate pose = {.A = angle, .B = i * 90.};
            if (i == 4) pose = {};
            if (i == 5) pose = {.A = 180};
            if (i >= 6) pose = {.A = i < 10 ? 54.7 : 180 - 54.7, .B = 45 + 90. * i};
            scan.sensors.push_back({.pose = pose, .columns = 180, .rows = 180});
        }
                const MeshCheck check(mesh(), [](zPoint3d64f p) { return lengthOf(p) - 8; });
        std::cout << count << " around a ball: " << check << " of " << 4 * 3.14159265 * 64 << "\n";
    }
}

}
