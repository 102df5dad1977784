#include "SurfaceGeometry/RoundShapes/RvoGeomPlaneSphere.x.h"

#include "InfoManage/Items/RvoElementItem.h"
#include "Platform/Numbers.h"
#include "SurfaceGeometry/CoarseMap.h"
#include "SurfaceGeometry/Planes/RvoSegmentPlanes.x.h"
#include "SurfaceGeometry/RoundShapes/SphereSearch.h"
#include "Utilities/Fits/NormalEquations.h"

constexpr z32s mostOfAKind = 250;
constexpr z64s fewestPixels = 1000, fewestRough = 300, fewestSmall = 500; // a plane or sphere has more

struct RvoGeomPlaneSphere : zObject {
    RvoGeomPlaneSphere& all() { return *this; } // for accessors

    z32s maxPlanes = mostOfAKind, maxSpheres = mostOfAKind;
    z64f minRadius = -1, maxRadius = -1; // mm
    z64f scatterTolerance = 0.05;
    z64f toleranceRate = 3;
    z64f roughPitch = 0;                // mm
    z64s fewestPixels = ::fewestPixels; // of a plane
    // These only keep what hosts set.
    z32s repeat = 6;
    z64f outliersRate = 0.02;
    z32s screenOut = 0;
    zPoint3d64f scale = {0.1, 0.1, 0.001}, offset = {};
};
DEFINE_CLASS(RvoGeomPlaneSphere)

namespace {

struct PlaneSphereRun : SegmentRun {
    Map<z16s> mask; // the surface's, or that of a coarser map; labels lie in a map of their own
    Owned<zArray2> labelMap;
    z64f minRadius, maxRadius;

    CoarseMap coarse; // when it isn't reduced, the surface's maps are used
    Map<z32s> allHeights;
    Map<z16s> allPixels;
};

// 0 when there is no map to work on.
zResult setUp(const RvoGeomPlaneSphere* tool, RvoElementItem* item, PlaneSphereRun& run) {
    constexpr z64s smallest = 16;
    constexpr z32s leastRadius = 30; // pixels
    RVOElementSurfaceData* surface = RvoElementItem_Surface(item);
    CHECK(surface);
    TRY(RVOElementSurfaceData_SetSensorIndex(surface, RvoElementItem_SensorIndex(item)));
    TRY(RVOElementSurfaceData_SetFrameIndex(surface, RvoElementItem_FrameIndex(item)));
    if (!RVOElementSurfaceData_WorkingDataExists(surface)) return 0;
    const z32s sensor = RVOElementSurfaceData_SensorIndex(surface);
    run.surface = surface;
    run.queue = RVOElementSurfaceData_JobQueue(surface);
    run.heightMap = RVOElementSurfaceData_HeightMap(surface);
    run.heights = mapOf<z32s>(run.heightMap);
    run.mask = mapOf<z16s>(RVOElementSurfaceData_MaskMap(surface));
    run.scale = RVOElementSurfaceData_Scale(surface, sensor);
    run.offset = RVOElementSurfaceData_Offset(surface, sensor);
    const z64s rows = run.heights.rows, columns = run.heights.columns;
    if (rows <= smallest || columns <= smallest || run.mask.rows != rows || run.mask.columns != columns)
        return 0;
    if (!(run.scale.z > 0)) return 0;

    run.outlierRate = tool->toleranceRate;
    run.minPixels = tool->fewestPixels;
    run.minRadius = tool->minRadius;
    run.maxRadius = tool->maxRadius;
    if (!(run.minRadius > 0 && run.maxRadius > run.minRadius)) {
        run.minRadius = leastRadius * std::max(run.scale.x, run.scale.y);
        run.maxRadius = std::min(z64f(columns) * run.scale.x, z64f(rows) * run.scale.y) / 2;
    }
    if (const z64f pitch = tool->roughPitch; pitch >= 2 * std::max(run.scale.x, run.scale.y)) {
        TRY(run.coarse.make(run.heights, run.mask, run.scale, run.offset, {pitch, pitch}));
        run.allHeights = run.heights, run.allPixels = run.mask;
        run.heightMap = run.coarse.heightMap;
        run.heights = run.coarse.heights, run.mask = run.coarse.mask;
        run.scale = run.coarse.scale, run.offset = run.coarse.offset;
        run.minPixels = fewestRough;
    }
    TRY(makeMap<z16s>(run.labelMap, run.heights.rows, run.heights.columns));
    run.labels = mapOf<z16s>(run.labelMap);
    return 1;
}

// ---- planes

// How a segment bends: the second derivatives of what its plane leaves over.
struct Bend {
    LinearFit<6> heights{6}; // mm
    z64s lastPixel = 0;

    Bend& operator+=(const Bend& other) {
        heights += other.heights;
        lastPixel = std::max(lastPixel, other.lastPixel);
        return *this;
    }
    // The larger one of the two main curvatures, 1 / mm.
    z64f curvature() {
        z64f of[6];
        if (!heights.solve(of)) return 0;
        const z64f mean = (of[3] + of[5]) / 2;
        return std::abs(mean) + std::hypot((of[3] - of[5]) / 2, of[4]);
    }
};

zResult findBends(const PlaneSphereRun& run, Buffer<Bend>& bends) {
    constexpr z64s bands = 64;
    const z64s count = run.segments.size(), rows = run.labels.rows, columns = run.labels.columns;
    Buffer<Bend> parts;
    TRY(bends.allocate(count));
    TRY(parts.allocate(bands * count));
    std::fill(bends.begin(), bends.end(), Bend{});
    std::fill(parts.begin(), parts.end(), Bend{});
    TRY(runInBands(run.queue, bands, [&](z64s band) {
        for (z64s y = rows * band / bands; y < rows * (band + 1) / bands; ++y)
            for (z64s x = 0; x < columns; ++x) {
                const z16s label = run.labels.at(y, x);
                if (label <= 0) continue;
                const Segment& segment = run.segments[label];
                const z64f dx = z64f(x) * run.scale.x + run.offset.x - segment.centre.x;
                const z64f dy = z64f(y) * run.scale.y + run.offset.y - segment.centre.y;
                const z64f rest = (run.heights.at(y, x) - segment.plane.at(z64f(x), z64f(y))) * run.scale.z;
                Bend& part = parts[band * count + label];
                part.heights.add({1, dx, dy, dx * dx / 2, dx * dy, dy * dy / 2}, rest);
                part.lastPixel = y * columns + x;
            }
    }));
    for (z64s i = 0; i < parts.size(); ++i) bends[i % count] += parts[i];
    return 1;
}

// What bends more than a ball four times as large as the largest one, and more than noise would make it, is
// no plane.
bool isPlane(const PlaneSphereRun& run, const Segment& segment, Bend& bend) {
    constexpr z64f larger = 4, deviations = 4;
    const z64f width = segment.minorAxis;
    const z64f uncertain = 32 * std::min(segment.deviation, run.noise) * run.scale.z /
                           (width * width * std::sqrt(z64f(segment.pixels)));
    return bend.curvature() <= 1 / (larger * run.maxRadius) + deviations * uncertain;
}

// Fills `planes` with the numbers of the segments that are planes, in the order of their last pixels.
zResult selectPlanes(const RvoGeomPlaneSphere* tool, PlaneSphereRun& run, Buffer<z64s>& planes) {
    if (std::none_of(run.segments.begin(), run.segments.end(), [](const Segment& s) { return s.valid; }))
        return 1;
    TRY(describeAreas(run));
    Buffer<Bend> bends;
    TRY(findBends(run, bends));
    for (z64s i = 1; i < run.segments.size(); ++i) {
        const Segment& segment = run.segments[i];
        if (segment.valid && segment.pixels > run.minPixels &&
            segment.minorAxis > tool->scatterTolerance * segment.majorAxis && isPlane(run, segment, bends[i]))
            TRY(planes.append(i));
    }
    std::sort(planes.begin(), planes.end(), [&](z64s a, z64s b) {
        const z64s pixelsA = run.segments[a].pixels, pixelsB = run.segments[b].pixels;
        return pixelsA != pixelsB ? pixelsA > pixelsB : a < b;
    });
    TRY(planes.resize(std::clamp<z64s>(tool->maxPlanes, 0, planes.size())));
    std::sort(planes.begin(), planes.end(),
              [&](z64s a, z64s b) { return bends[a].lastPixel < bends[b].lastPixel; });
    return 1;
}

// ---- spheres

zResult searchSpheres(const RvoGeomPlaneSphere* tool, PlaneSphereRun& run, Buffer<FoundSphere>& spheres,
                      Owned<zArray2>& sphereMap) {
    const z64f leastArea = 1.5 * run.minRadius * run.minRadius / run.scale.x / run.scale.y; // pixels
    Owned<zArray2> rest;
    TRY(makeMap<z16s>(rest, run.mask.rows, run.mask.columns));
    TRY(makeMap<z16s>(sphereMap, run.mask.rows, run.mask.columns));
    const Map<z16s> outsidePlanes = mapOf<z16s>(rest);
    TRY(runInBands(run.queue, run.mask.count(), [&](z64s begin, z64s end) -> zResult {
        for (z64s i = begin; i < end; ++i)
            outsidePlanes.data[i] = run.mask.data[i] > 0 && run.labels.data[i] <= 0;
        return 1;
    }));
    const SphereSearch wanted{.minRadius = run.minRadius,
                              .maxRadius = run.maxRadius,
                              .most = tool->maxSpheres,
                              .fewestPixels = tool->minRadius > 0 ? toInt64(leastArea) : fewestPixels,
                              // Who knows the radius looks for balls; else countersinks would count, too.
                              .isSlanting = tool->minRadius > 0};
    return findSpheres(run.queue, run.heightMap, outsidePlanes, run.scale, wanted, spheres,
                       mapOf<z16s>(sphereMap));
}

}

zResult RvoGeomPlaneSphere_Construct(RvoGeomPlaneSphere** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}

DEFINE_SETTER(RvoGeomPlaneSphere, MinRadius, z64f, minRadius);
DEFINE_SETTER(RvoGeomPlaneSphere, MaxRadius, z64f, maxRadius);
DEFINE_SETTER(RvoGeomPlaneSphere, ScatterTolerance, z64f, scatterTolerance);
DEFINE_SETTER(RvoGeomPlaneSphere, Repeat, z32s, repeat);
DEFINE_SETTER(RvoGeomPlaneSphere, OutliersRate, z64f, outliersRate);
DEFINE_SETTER(RvoGeomPlaneSphere, ScrrenOut, z32s, screenOut);
DEFINE_SETTER(RvoGeomPlaneSphere, Scale, zPoint3d64f, scale);
DEFINE_SETTER(RvoGeomPlaneSphere, Offset, zPoint3d64f, offset);

void searchRoughly(RvoGeomPlaneSphere* tool, z64f pitch) { tool->roughPitch = pitch; }
void findSmallPlanes(RvoGeomPlaneSphere* tool) { tool->fewestPixels = fewestSmall; }

zResult RvoGeomPlaneSphere_SetMaxPlaneCount(RvoGeomPlaneSphere* tool, z32s count) {
    CHECK(tool);
    tool->maxPlanes = std::min(count, mostOfAKind);
    return 1;
}
zResult RvoGeomPlaneSphere_SetMaxSphereCount(RvoGeomPlaneSphere* tool, z32s count) {
    CHECK(tool);
    tool->maxSpheres = std::min(count, mostOfAKind);
    return 1;
}
zResult RvoGeomPlaneSphere_SetToleranceRate(RvoGeomPlaneSphere* tool, z64f rate) {
    CHECK(tool);
    if (rate > 1) tool->toleranceRate = rate;
    return 1;
}

// Gives each pixel the number of its plane, or that of its sphere, which follow.
static zResult markFound(const PlaneSphereRun& run, const Map<z16s>& spheres, z16s planeCount) {
    return runInBands(run.queue, run.mask.count(), [&](z64s begin, z64s end) -> zResult {
        for (z64s i = begin; i < end; ++i) {
            const z16s sphere = spheres.data[i];
            run.mask.data[i] = run.labels.data[i] ? run.labels.data[i]
                               : sphere           ? z16s(planeCount + sphere)
                                                  : z16s(0);
        }
        return 1;
    });
}

zResult RvoGeomPlaneSphere_Run(RvoGeomPlaneSphere* tool, RvoElementItem* item) {
    constexpr z32s smoothing = -2; // of the normals that planes are found with
    CHECK(tool, item);
    PlaneSphereRun run;
    TRY(setUp(tool, item, run));
    const zPoint3d64f& scale = run.scale;
    const z64f pixelArea = scale.x * scale.y;

    Buffer<z64s> planes;
    if (tool->maxPlanes > 0) {
        std::copy_n(run.mask.data, run.mask.count(), run.labels.data);
        TRY(findPlanes(run, smoothing));
        TRY(selectPlanes(tool, run, planes));
    }
    Owned<zArrayList> records;
    TRY(makeList<RvoPlaneSphereParam>(records));
    Buffer<z16s> numbers; // of the segments' planes
    TRY(numbers.allocate(std::max<z64s>(run.segments.size(), 1)));
    for (const z64s plane : planes) {
        const Segment& segment = run.segments[plane];
        const RvoPlaneSphereParam record = {.normal = segment.normal,
                                            .point = segment.centre,
                                            .mode = RvoPlaneMode_Measured,
                                            .planeIndex = z16s(zArrayList_Count(records) + 1),
                                            .regionSize = z64f(segment.pixels) * pixelArea};
        numbers[plane] = record.planeIndex;
        TRY(zArrayList_Add(records, &record));
    }
    TRY(runInBands(run.queue, run.labels.count(), [&](z64s begin, z64s end) -> zResult {
        for (z64s i = begin; i < end; ++i) {
            const z16s label = run.labels.data[i];
            run.labels.data[i] = label > 0 && label < numbers.size() ? numbers[label] : z16s(0);
        }
        return 1;
    }));

    Buffer<FoundSphere> spheres;
    Owned<zArray2> sphereMap;
    TRY(searchSpheres(tool, run, spheres, sphereMap));
    for (const FoundSphere& sphere : spheres) {
        const RvoPlaneSphereParam record = {.point = {sphere.centre.x + run.offset.x,
                                                      sphere.centre.y + run.offset.y,
                                                      sphere.centre.z + run.offset.z},
                                            .mode = RvoPlaneMode_Sphere,
                                            .planeIndex = z16s(zArrayList_Count(records) + 1),
                                            .regionSize = z64f(sphere.pixels) * pixelArea,
                                            .radius = sphere.radius};
        TRY(zArrayList_Add(records, &record));
    }
    if (zArrayList_Count(records) > 0) {
        TRY(markFound(run, mapOf<z16s>(sphereMap), z16s(planes.size())));
        if (run.coarse.isReduced()) TRY(run.coarse.spread(run.queue, run.allHeights, run.allPixels));
    }
    return RvoElementItem_SetExtraParams(item, records.release());
}
