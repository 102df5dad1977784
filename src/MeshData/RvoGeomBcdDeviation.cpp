// The values of vertices and facets. Distances become whole z steps, and the range of the colours follows
// from their mean and standard deviation.
#include "MeshData/RvoGeomBcdDeviation.h"

#include "MeshData/RvoGeomBcd.x.h"
#include "MeshData/RvoGeomBcdMode.h"
#include "Platform/Class.h"

#include "Platform/Numbers.h"
#include "Utilities/Geometry/RvoGeomMath.h"

#include <atomic>
#include <numeric>

namespace {

Items<RvoBcdViewPoint> valuesOf(RvoGeomBcd* mesh) {
    return inUse<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh), mesh->Core->VertexCount);
}

void add(RvoGeomBcdJobRecord& record, z64f value) {
    record.sum += value;
    record.secondMoment += value * value;
    ++record.count;
}

// Calls work(begin, end, record) for slices of the vertices; it adds values to the record. The sums come back
// in the mesh's first record.
template <class Work> zResult addUp(RvoGeomBcd* mesh, z64s count, Work&& work) {
    const auto addSlice = [&](z64s begin, z64s end, RvoGeomBcdJobRecord& record) {
        record.sum = record.secondMoment = 0;
        record.count = 0;
        work(begin, end, record);
    };
    TRY(runInSlices(mesh->JobQueue, mesh, count, addSlice));
    RvoGeomBcdJobRecord* records = mesh->JobRecords;
    for (z32s i = 1; i < bcdJobs; ++i) {
        records[0].sum += records[i].sum;
        records[0].secondMoment += records[i].secondMoment;
        records[0].count += records[i].count;
    }
    return 1;
}

// Turns the sums of values into statistics in millimetres, and shows the colours of mean +- `spread` standard
// deviations.
zResult summarise(RvoGeomBcd* mesh, z64f valueStep, z64f spread) {
    RvoGeomBcdJobRecord& record = mesh->JobRecords[0];
    const z64f mean = record.sum / record.count * valueStep;
    const z64f square = record.secondMoment / record.count * valueStep * valueStep;
    record.sum = mean;
    record.secondMoment = std::sqrt(std::abs(square - mean * mean));
    const z64f reach = spread * record.secondMoment + mesh->Params.scale.z;
    return RvoGeomBcd_SetDeviationRange(mesh, mean - reach, mean + reach, 1);
}

// Spreads values from vertices to their facets, and on to corners that have none.
struct Spreading {
    Items<RvoBcdFacet> facets;
    Items<RvoBcdFacetDev> records;
    Items<RvoBcdViewPoint> points;

    // The facet takes the mean of the corners that have a value, and marks them. Returns whether that are
    // all.
    bool fillFacet(z64s facet) const {
        if (!isValid(facets[facet], z32s(points.count))) return true;
        z64s sum = 0, known = 0;
        for (const auto corner : facetCorners) {
            RvoBcdViewPoint& point = points[facets[facet].*corner];
            const std::atomic_ref state(point.State); // facets of other workers have this corner, too
            if (state.load(std::memory_order_relaxed) <= 0) continue;
            state.store(RvoBcdFlag_HasDeviation, std::memory_order_relaxed);
            sum += point.Value;
            ++known;
        }
        if (known == 0) return false;
        records[facet].Value = z32s(sum / known);
        records[facet].State |= RvoBcdFlag_HasDeviation;
        return known == 3;
    }

    // Corners without a value take that of their last facet.
    void fillCorners(const Buffer<z32s>& some) const {
        const auto each = [&](auto&& use) {
            for (const z32s facet : some)
                if (records[facet].State & RvoBcdFlag_HasDeviation)
                    for (const auto corner : facetCorners)
                        use(points[facets[facet].*corner], records[facet].Value);
        };
        each([](RvoBcdViewPoint& point, z32s value) {
            if (point.State <= 0) point.Value = value;
        });
        each([](RvoBcdViewPoint& point, z32s) { point.State = RvoBcdFlag_HasDeviation; });
    }
};

}

zResult RvoGeomBcd_MeshDeviation(RvoGeomBcd* mesh, z32s passes) {
    CHECK(mesh);
    TRY(RvoGeomBcd_ResetSurfaceBit(mesh, ~z32u(RvoBcdFlag_HasDeviation)));
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    const Spreading spreading = {facets, inUse<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh), z64u(facets.count)),
                                 valuesOf(mesh)};
    if (spreading.points.count == 0 || passes <= 0) return 1;
    Buffer<z32s> found[bcdJobs], open; // facets with corners without a value: what later passes can change
    TRY(runInBands(queueWhen(mesh->ParallelGeneral, mesh), mesh->JobQueueCount, 0, spreading.records.count,
                   [&](z64s begin, z64s end, z64s job) -> zResult {
                       for (z64s i = begin; i < end; ++i)
                           if (!spreading.fillFacet(i)) TRY(found[job].append(z32s(i)));
                       return 1;
                   }));
    for (const Buffer<z32s>& some : found)
        for (const z32s facet : some) TRY(open.append(facet));
    for (;;) {
        spreading.fillCorners(open);
        if (--passes <= 0) return 1;
        for (const z32s facet : open) spreading.fillFacet(facet);
    }
}

zResult RvoGeomBcd_VertexDeviationRange(RvoGeomBcd* mesh) {
    CHECK(mesh);
    const Items<RvoBcdViewPoint> points = valuesOf(mesh);
    TRY(addUp(mesh, points.count, [&](z64s begin, z64s end, RvoGeomBcdJobRecord& record) {
        for (z64s i = begin; i < end; ++i)
            if (hasDeviation(points[i])) add(record, points[i].Value);
    }));
    RvoGeomBcdJobRecord& record = mesh->JobRecords[0];
    const z64f step = mesh->Params.scale.z;
    record.rms = record.count > 0 ? std::sqrt(record.secondMoment / record.count * step * step) : 0;
    return record.count > 0 ? summarise(mesh, step, 2.5) : 1;
}

z64f RvoGeomBcd_StandardDeviation(RvoGeomBcd* mesh) {
    CHECK(mesh);
    return mesh->JobRecords[0].rms;
}

zResult RvoGeomBcd_SmoothingDeviation(RvoGeomBcd* mesh) {
    CHECK(mesh);
    TRY(RvoGeomBcd_InitVertexCurvature(mesh));
    mesh->Params.DeviationContent = RvoBcdDeviation_Smoothing;
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const Items<zPoint3d32f> before = itemsOf<zPoint3d32f>(RvoGeomBcd_VertexBack(mesh));
    const Items<zPoint3d32f> normals = itemsOf<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh));
    const Items<z32f> distances = itemsOf<z32f>(RvoGeomBcd_VertexCurvature(mesh));
    const Items<RvoBcdViewPoint> points = valuesOf(mesh);
    const z64s count = std::min({vertices.count, before.count, normals.count, distances.count, points.count});
    const z32f stepsPerMm = 1 / mesh->Params.DigResolution;
    TRY(addUp(mesh, count, [&](z64s begin, z64s end, RvoGeomBcdJobRecord& record) {
        for (z64s i = begin; i < end; ++i) {
            distances[i] = z32f(dot(toDouble(vertices[i]) - toDouble(before[i]), toDouble(normals[i])));
            points[i].Value = roundInt32(distances[i] * stepsPerMm);
            points[i].State = 1;
            add(record, distances[i]);
        }
    }));
    mesh->VertexCurvatureState = 1;
    return mesh->JobRecords[0].count > 0 ? summarise(mesh, 1, 3.5) : 1;
}

// ---- how often each value occurs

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
    CHECK(mesh, item);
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
