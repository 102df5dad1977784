// Balls and planes, a drilled hole, a learned mark, circles, edges and parts in 16 million heights, beside a
// plain copy of the map.
#include "MapCopy.h"
#include "Shared.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "ElementTree/SxlLib.h"
#include "InfoManage/Items/RvoElementItem.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"
#include "ProfileGeometry/RvoGeomEdge.h"
#include "SurfaceGeometry/Flatness/RvoGeomPlane.h"
#include "SurfaceGeometry/PartsOnTable/RvoGeomSegment.h"
#include "SurfaceGeometry/Patterns/RvoGeomCorner.h"
#include "SurfaceGeometry/RoundShapes/RvoGeomEllipse.h"
#include "SurfaceGeometry/RoundShapes/RvoGeomPlaneSphere.h"
#include "SurfaceGeometry/RoundShapes/RvoSurfaceDrilledHole.h"
#include "Utilities/Names/RvoCommand.h"

#include <cmath>

namespace {

// Times detection tools on maps sampled from small height functions. All benchmarks share one
// Scene, whose queue, job and surface are made once, while scan() replaces the maps on that
// surface. Each benchmark makes its own items and tool, and scans the shape it needs before the
// tool runs. Where every pass needs a new map, the scan is repeated inside the loop with the clock
// stopped; elsewhere one scan serves all passes. Counters show what was found, but no value makes
// a benchmark fail.
constexpr z64f pitch = 0.02; // mm; the map is 82 mm wide

using Height = z64f (*)(z64f x, z64f y); // mm

// Every tile of 10 mm has a ball of radius 3 in its middle, with its centre at height 0, and the
// higher of ball and sloping plane wins. At (5, 5) that is 3 against 0.05. A ninth ball would
// begin at 82 mm, where the map ends.
z64f balls(z64f x, z64f y) { // eight by eight, on a plane
    const z64f u = std::fmod(x, 10) - 5, v = std::fmod(y, 10) - 5, square = 9 - u * u - v * v;
    return std::max(0.01 * x, square > 0 ? std::sqrt(square) : 0);
}
// A cone goes down 1 mm for each mm towards the middle, and a hole with a flat bottom follows. At
// 20 mm from the middle the height is -10; at 15 it falls from -15 to -20 at once.
z64f countersink(z64f x, z64f y) {
    const z64f distance = std::hypot(x - 41, y - 41);
    return distance > 30 ? 0 : distance > 15 ? distance - 30 : -20;
}
z64f boss(z64f x, z64f y) { return std::hypot(x - 41, y - 41) < 1 ? 0.5 : 0; }
// The pockets are round, 6 mm across and 0.5 mm deep.
z64f pockets(z64f x, z64f y) { // eight by eight
    return std::hypot(std::fmod(x, 10) - 5, std::fmod(y, 10) - 5) < 3 ? -0.5 : 0;
}
// Taking the larger of the two offsets gives squares with sides of 6 mm. At (7.5, 7.5) both are
// 2.5, so the point is on the box, though it would lie outside a circle of radius 3.
z64f boxes(z64f x, z64f y) {
    return std::max(std::abs(std::fmod(x, 10) - 5), std::abs(std::fmod(y, 10) - 5)) < 3 ? 2 : 0;
}

// The constructor leaves the surface without maps, so scan() has to come before any tool runs.
struct Scene {
    Scene() {
        SxlLib_Construct(&library);
        RvoJobQueue_Construct(queue.out(), 8, nullptr);
        RvoGlobalParams_Construct(job.out(), nullptr);
        RVOElementSurfaceData_Construct(surface.out(), nullptr);
        RvoGlobalParams_SetSensorCount(job, 1);
        RVOElementSurfaceData_SetGlobalParams(surface, job);
        RVOElementSurfaceData_SetJobQueue(surface, queue);
    }
    // Takes a plain function and calls it for each pixel, which is slow enough to keep out of the
    // measured time. The noise starts from 1 every time, so the same function gives the same map
    // again.
    void scan(Height height) {
        Owned<zArray2> heights, mask;
        makeMap<z32s>(heights, side, side);
        makeMap<z16s>(mask, side, side);
        z32u random = 1;
        for (z64s i = 0; i < side * side; ++i) {
            random = random * 1664525 + 1013904223;
            // Pixels become mm for the function, and its mm become steps of 0.001, to match the
            // scale set below. A boss of 0.5 mm gives 500, plus noise of 0 to 7.
            itemsOf<z32s>(heights)[i] =
                z32s(height(z64f(i % side) * pitch, z64f(i / side) * pitch) * 1000) + z32s(random >> 29);
        }
        // The new mask has every pixel present, and nothing that an earlier tool wrote into the
        // old one is left.
        std::fill_n(itemsOf<z16s>(mask).data, side * side, z16s(1));
        RVOElementSurfaceData_SetHeightMap(surface, heights.release());
        RVOElementSurfaceData_SetMaskMap(surface, mask.release());
        RVOElementSurfaceData_SetScale(surface, {pitch, pitch, 0.001});
    }
    // The caller owns the item, which ends with its benchmark, while the job and surface set on it
    // belong to the shared Scene and stay.
    Owned<RvoElementItem> makeItem(z32s type, z32s command) {
        Owned<RvoElementItem> item;
        RvoElementItem_Construct(item.out(), nullptr);
        RvoElementItem_SetType(item, type);
        RvoElementItem_SetCommand(item, command);
        RvoElementItem_SetItemUsed(item, 1);
        RvoElementItem_SetGlobalParams(item, job);
        RvoElementItem_SetSurface(item, surface);
        RvoElementItem_SetSensorIndex(item, 0);
        return item;
    }

    zAssembly* library = nullptr;
    Owned<RvoJobQueue> queue;
    Owned<RvoGlobalParams> job;
    Owned<RVOElementSurfaceData> surface;
};

Scene& scene() { return shared<Scene>(); }

void PlanesAndSpheres(benchmark::State& state) {
    const Owned<RvoElementItem> item = scene().makeItem(RvoItemType_Plane, RvoCommand_PlaneDetect);
    Owned<RvoGeomPlaneSphere> tool;
    RvoGeomPlaneSphere_Construct(tool.out(), nullptr);
    for (auto _ : state) {
        state.PauseTiming();
        // Each pass gets a fresh map and mask, so marks from the pass before can't change the
        // work.
        scene().scan(balls);
        state.ResumeTiming();
        RvoGeomPlaneSphere_Run(tool, item);
    }
    state.counters["found"] = double(zArrayList_Count(RvoElementItem_ExtraParams(item)));
}
BENCHMARK(PlanesAndSpheres)->Unit(benchmark::kMillisecond)->UseRealTime();

// The tool gets a tree of items: the hole has the plane, the cone and the cylinder as children,
// and each of the two walls has two circles.
void DrilledHole(benchmark::State& state) {
    Scene& s = scene();
    const Owned<RvoElementItem> hole = s.makeItem(RvoItemType_Transform, RvoCommand_DrilledHole);
    const Owned<RvoElementItem> plane = s.makeItem(RvoItemType_Plane, RvoCommand_PlaneDetect);
    const Owned<RvoElementItem> walls[] = {s.makeItem(RvoItemType_Cone, RvoCommand_ConeCorrection),
                                           s.makeItem(RvoItemType_Cylinder, RvoCommand_CylinderCorrection)};
    Owned<RvoElementItem> circles[4];
    RvoElementItem_SetID(plane, 1); // marks its pixels
    RvoElementItem_AddChildItem(hole, plane);
    for (z32s i = 0; i < 4; ++i) {
        circles[i] = s.makeItem(RvoItemType_Circle, RvoCommand_CircleManual);
        if (i < 2) RvoElementItem_AddChildItem(hole, walls[i]);
        // i / 2 gives circles 0 and 1 to the cone, and 2 and 3 to the cylinder.
        RvoElementItem_AddChildItem(walls[i / 2], circles[i]);
    }
    // Items may be made before the scan, since they refer to the surface and only its maps are
    // replaced.
    s.scan(countersink);
    Owned<RvoGeomPlane> planes;
    RvoGeomPlane_Construct(planes.out(), nullptr);
    // The plane is found once, untimed, for the hole to build on. It has to follow the scan, which
    // would replace the mask.
    RvoGeomPlane_RunDetection(planes, nullptr, plane);
    Owned<RvoSurfaceDrilledHole> tool;
    RvoSurfaceDrilledHole_Construct(tool.out(), nullptr);
    for (auto _ : state) RvoSurfaceDrilledHole_Run(tool, hole);
    // Looks at the cone alone, and gives 1 or 0.
    state.counters["found"] = RvoElementItem_IsMeasured(walls[0]) != 0;
}
BENCHMARK(DrilledHole)->Unit(benchmark::kMillisecond)->UseRealTime();

void CharacteristicPoint(benchmark::State& state) {
    // Names for the option values that the calls below pass as plain numbers.
    constexpr z32s byHeights = 2, createTemplate = 1, referToIt = 2;
    Scene& s = scene();
    const Owned<RvoElementItem> point = s.makeItem(RvoItemType_Point, RvoCommand_PointCorner);
    const Owned<RvoElementItem> region = s.makeItem(RvoItemType_Region, RvoCommand_RegionSingle);
    RvoElementItem_SetDecision(region, 0);
    RvoElementItem_AddChildItem(point, region);
    RvoElementItem_SetFilterWidth(point, 3);
    RvoElementItem_SetDetectionMode(point, byHeights);
    s.scan(boss);
    Owned<RvoGeomCorner> tool;
    RvoGeomCorner_Construct(tool.out(), nullptr);
    // One untimed run makes the template from the boss. The option is then switched, and the timed
    // runs look for that template on the same map. Tool and item have to stay the same throughout,
    // so that what was learned is still there.
    RvoElementItem_SetMatchingOption(point, createTemplate);
    RvoGeomCorner_Run(tool, point);
    RvoElementItem_SetMatchingOption(point, referToIt);
    for (auto _ : state) RvoGeomCorner_Run(tool, point);
    state.counters["x"] = RvoElementItem_Coordinate(point).X;
}
BENCHMARK(CharacteristicPoint)->Unit(benchmark::kMillisecond)->UseRealTime();

void Circles(benchmark::State& state) {
    Scene& s = scene();
    const Owned<RvoElementItem> circle = s.makeItem(RvoItemType_Circle, RvoCommand_CircleHole);
    // The benchmark's argument is the detection mode, so each mode is timed on the same pockets.
    RvoElementItem_SetDetectionMode(circle, z32s(state.range(0)));
    s.scan(pockets);
    Owned<RvoGeomEllipse> tool;
    RvoGeomEllipse_Construct(tool.out(), nullptr);
    for (auto _ : state) RvoGeomEllipse_RunRegionCircle(tool, circle);
    state.counters["diameter"] = RvoElementItem_Dimension(circle).x;
}
BENCHMARK(Circles)->ArgName("mode")->Arg(3)->Arg(5)->Unit(benchmark::kMillisecond)->UseRealTime();

void Edges(benchmark::State& state) {
    Scene& s = scene();
    const Owned<RvoElementItem> edge = s.makeItem(RvoItemType_Line, RvoCommand_LineEdge);
    RvoElementItem_SetDetectionMode(edge, z32s(state.range(0)));
    // One scan serves all passes, and the tool and the item are kept as well.
    s.scan(boxes);
    Owned<RvoGeomEdge> tool;
    RvoGeomEdge_Construct(tool.out(), nullptr);
    for (auto _ : state) RvoGeomEdge_RunRegion(tool, edge);
    state.counters["length"] = RvoElementItem_Dimension(edge).x;
}
BENCHMARK(Edges)->ArgName("mode")->Arg(0)->Arg(1)->Arg(4)->Unit(benchmark::kMillisecond)->UseRealTime();

void Parts(benchmark::State& state) {
    Scene& s = scene();
    const Owned<RvoElementItem> group = s.makeItem(RvoItemType_Group, RvoCommand_GroupSegmentation);
    RvoElementItem_SetSensitivity1(group, 5);
    RvoElementItem_SetSensitivity2(group, 5);
    RvoElementItem_SetLowThreshold(group, 1);
    RvoElementItem_SetHighThreshold(group, 1);
    Owned<RvoGeomSegment> tool;
    RvoGeomSegment_Construct(tool.out(), nullptr);
    // The boxes are scanned again for each pass, untimed, so that every segmentation begins with a
    // full mask.
    for (auto _ : state) {
        state.PauseTiming();
        s.scan(boxes);
        state.ResumeTiming();
        RvoGeomSegment_RunVolumeDetection(tool, nullptr, group);
    }
}
BENCHMARK(Parts)->Unit(benchmark::kMillisecond)->UseRealTime();

}
