#include "MeshData/Matching/RvoMeshDeviation.h"

#include "MeshData/RvoGeomBcd.x.h"
#include "MeshData/RvoGeomBcdDeviation.h"
#include "Platform/Class.h"

#include "Platform/Numbers.h"
#include "Utilities/RvoGeomMath.h"

namespace {

constexpr z32s mostBins = 1000;

struct Bins {
    z32s lowest = 0; // the value of bin 1, in z steps; bin 0 lies below all values
    z32s count = 1;
    z64f steps = 1; // in a bin
};

Bins binsFor(Items<RvoBcdViewPoint> points) {
    z32s low = std::numeric_limits<z32s>::max(), high = std::numeric_limits<z32s>::min();
    for (const RvoBcdViewPoint& point : points) {
        if (!hasDeviation(point)) continue;
        low = std::min(low, point.Value);
        high = std::max(high, point.Value);
    }
    if (low > high) return {};
    const z64s range = z64s(high) - low;
    if (range + 2 <= mostBins) return {low, z32s(range + 2), 1};
    return {low, mostBins, z64f(range) / (mostBins - 2)};
}

// The share of the vertices up to a bin ends just below 100 %.
void addUpShares(Items<zPoint3d32f> histogram, z64s vertices) {
    z64f sum = 0;
    for (zPoint3d32f& bin : histogram) {
        sum += bin.y;
        bin.z = z32f(100 * sum / z64f(vertices + 1));
    }
}

}

zResult RvoGeomBcd_AddDeviationStatics(RvoGeomBcd* mesh, RvoElementItem* item) {
    CHECK(mesh);
    CHECK(item);
    TRY(RvoGeomBcd_InitVertexCurvature(mesh));
    const Items<z32f> curvatures = itemsOf<z32f>(RvoGeomBcd_VertexCurvature(mesh));
    const Items<RvoBcdViewPoint> points = inUse<RvoBcdViewPoint>(
        RvoGeomBcd_ViewPoint(mesh), std::min<z64u>(mesh->Core->VertexCount, z64u(curvatures.count)));
    const Bins bins = binsFor(points);
    TRY(makeArray<zPoint3d32f>(mesh->DeviationHistogram, bins.count));
    const Items<zPoint3d32f> histogram = itemsOf<zPoint3d32f>(mesh->DeviationHistogram.get());
    const z32f step = mesh->Params.scale.z;
    for (z64s i = 0; i < bins.count; ++i)
        histogram[i].x = z32f((bins.lowest + z64f(i - 1) * bins.steps) * step);

    Buffer<z32s> counts; // of each worker
    TRY(counts.allocate(mesh->JobQueueCount * bins.count));
    TRY(runInBands(
        mesh->JobQueue, mesh->JobQueueCount, 0, points.count, [&](z64s begin, z64s end, z64s job) -> zResult {
            for (z64s i = begin; i < end; ++i) {
                const bool isKnown = hasDeviation(points[i]);
                curvatures[i] = isKnown ? z32f(points[i].Value) * step : 0;
                if (!isKnown) continue;
                const z32s bin = roundInt32((z64f(points[i].Value) - bins.lowest) / bins.steps + 1);
                ++counts[job * bins.count + std::clamp(bin, 0, bins.count - 1)];
            }
            return 1;
        }));
    z64s vertices = 0;
    for (z64s i = 0; i < counts.size(); ++i) {
        histogram[i % bins.count].y += z32f(counts[i]);
        vertices += counts[i];
    }
    addUpShares(histogram, vertices);

    mesh->Params.DataInitMode |= RvoBcdContent_VertexCurvature;
    mesh->VertexCurvatureState = 1;
    TRY(RvoElementItem_CreateExtraType(item, RvoItemDataType_z32f, 21));
    zArrayList* percentiles = RvoElementItem_ExtraParams(item);
    return percentiles ? RvoGeomMath_SetHistogram21(mesh->DeviationHistogram, percentiles) : 1;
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
