#include "MeshData/RvoMeshDeviation.h"

#include "MeshData/RvoGeomBcd.x.h"
#include "MeshData/RvoGeomBcdDeviation.h"
#include "Platform/Class.h"

#include "Platform/Numbers.h"
#include "Utilities/RvoGeomMath.h"

#include <numeric>

namespace {

struct Range { // of the values, z steps
    z32s low = std::numeric_limits<z32s>::max(), high = std::numeric_limits<z32s>::min();
};

Range rangeOf(Items<RvoBcdViewPoint> points) {
    Range range;
    for (const RvoBcdViewPoint& point : points) {
        if (!hasDeviation(point)) continue;
        range.low = std::min(range.low, point.Value);
        range.high = std::max(range.high, point.Value);
    }
    return range;
}

struct Bins {
    z32s lowest = 0; // the value of bin 1, in z steps; bin 0 lies below all values
    z32s count = 1;
    z64f steps = 1; // in a bin

    Bins(Range range, z32s most) {
        if (range.low > range.high) return;
        const z64s extent = z64s(range.high) - range.low;
        lowest = range.low;
        count = z32s(std::min<z64s>(extent + 2, most));
        if (extent + 2 > most) steps = z64f(extent) / (most - 2);
    }
};

// For each bin its value, moved by a share of the bin, its vertices, and the percentage of the vertices up to
// it. That ends just below 100.
zResult countVertices(const RvoGeomBcd* mesh, Items<RvoBcdViewPoint> points, const Bins& bins, z64f moved,
                      Owned<zArray1>& histogram) {
    Buffer<z32s> counts; // of each worker
    TRY(counts.allocate(mesh->JobQueueCount * z64s(bins.count)));
    TRY(runInBands(
        mesh->JobQueue, mesh->JobQueueCount, 0, points.count, [&](z64s begin, z64s end, z64s job) -> zResult {
            for (z64s i = begin; i < end; ++i) {
                if (!hasDeviation(points[i])) continue;
                const z32s bin = roundInt32((z64f(points[i].Value) - bins.lowest) / bins.steps + 1);
                ++counts[job * bins.count + std::clamp(bin, 0, bins.count - 1)];
            }
            return 1;
        }));
    TRY(makeArray<zPoint3d32f>(histogram, bins.count));
    const z64s total = std::accumulate(counts.begin(), counts.end(), z64s{0});
    z64s sum = 0;
    for (z64s i = 0; i < bins.count; ++i) {
        z64s vertices = 0;
        for (z64s job = 0; job < mesh->JobQueueCount; ++job) vertices += counts[job * bins.count + i];
        sum += vertices;
        itemsOf<zPoint3d32f>(histogram.get())[i] = {
            z32f((bins.lowest + (z64f(i - 1) + moved) * bins.steps) * mesh->Params.scale.z), z32f(vertices),
            z32f(100 * z64f(sum) / z64f(total + 1))};
    }
    return 1;
}

}

zResult RvoGeomBcd_AddDeviationStatics(RvoGeomBcd* mesh, RvoElementItem* item) {
    CHECK(mesh);
    CHECK(item);
    TRY(RvoGeomBcd_InitVertexCurvature(mesh));
    const Items<z32f> curvatures = itemsOf<z32f>(RvoGeomBcd_VertexCurvature(mesh));
    const Items<RvoBcdViewPoint> points = inUse<RvoBcdViewPoint>(
        RvoGeomBcd_ViewPoint(mesh), std::min<z64u>(mesh->Core->VertexCount, z64u(curvatures.count)));
    const z32f step = mesh->Params.scale.z;
    TRY(runInBands(mesh->JobQueue, points.count, [&](z64s i) {
        curvatures[i] = hasDeviation(points[i]) ? z32f(points[i].Value) * step : 0;
    }));
    mesh->Params.DataInitMode |= RvoBcdContent_VertexCurvature;
    mesh->VertexCurvatureState = 1;

    // A single stray vertex makes the bins that are shown so wide that they tell no percentiles. These have
    // bins of their own, and are reached where a bin ends, half a bin above its value.
    constexpr z32s mostShown = 1000, mostCounted = 1000000;
    const Range range = rangeOf(points);
    TRY(countVertices(mesh, points, Bins(range, mostShown), 0, mesh->DeviationHistogram));
    Owned<zArray1> fine;
    TRY(countVertices(mesh, points, Bins(range, mostCounted), 0.5, fine));
    TRY(RvoElementItem_CreateExtraType(item, RvoItemDataType_z32f, 21));
    zArrayList* percentiles = RvoElementItem_ExtraParams(item);
    return percentiles ? RvoGeomMath_SetHistogram21(fine, percentiles) : 1;
}

zResult RvoGeomBcd_CopyCurvatureForDisplay(RvoGeomBcd* mesh) {
    CHECK(mesh);
    const RvoGeomBcdJobRecord& record = mesh->JobRecords[0];
    TRY(RvoGeomBcd_SetDeviationRange(mesh, record.deviationMinimum, record.deviationMaximum, 0));
    const Items<z32f> curvatures = itemsOf<z32f>(RvoGeomBcd_VertexCurvature(mesh));
    const Items<RvoBcdViewPoint> points = inUse<RvoBcdViewPoint>(
        RvoGeomBcd_ViewPoint(mesh), std::min<z64u>(mesh->Core->VertexCount, z64u(curvatures.count)));
    for (z64s i = 0; i < points.count; ++i) {
        points[i].Value = roundInt32(curvatures[i] / mesh->Params.scale.z);
        points[i].State = 1;
    }
    return RvoGeomBcd_MeshDeviation(mesh, 1);
}
