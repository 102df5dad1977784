// On a sphere of radius R around c, p = c + R n. The means < > over any neighbourhood then give
//
//     <n.p> - <n>.<p> = R (1 - <n>.<n>)
//
// and the curvature 1 / R. The left side is far smaller than the coordinates, so the means are kept in double
// precision.
#include "MeshData/Planes/RvoBcdCurvature.h"

#include "MeshData/Elements/RvoGeomBcdCreate.h"
#include "MeshData/RvoGeomBcd.x.h"
#include "MeshData/RvoGeomBcdDeviation.h"
#include "MeshData/RvoGeomBcdMode.h"
#include "MeshData/Selection/RvoBcdMaskBorder.h"
#include "Platform/Class.h"

#include "InfoManage/Items/TransformItem.h"
#include "Platform/Numbers.h"

namespace {

// Means over a neighbourhood, times their weight while they are added up.
struct Neighbourhood {
    zPoint3d64f position, normal;
    z64f offset; // normal . position
    z64f weight;

    void operator+=(const Neighbourhood& other) {
        position = position + other.position;
        normal = normal + other.normal;
        offset += other.offset;
        weight += other.weight;
    }
    void divide() {
        const z64f part = 1 / weight;
        *this = {part * position, part * normal, part * offset, 1};
    }
};
struct Value {
    z64f value, weight;

    void operator+=(const Value& other) {
        value += other.value;
        weight += other.weight;
    }
    void divide() { *this = {value / weight, 1}; }
};

struct Vertices {
    RvoGeomBcd* mesh;
    z64s count;

    template <class Work> zResult each(Work&& work) const {
        return runInBands(mesh->JobQueue, mesh->JobQueueCount, 0, count,
                          [&](z64s begin, z64s end) -> zResult {
                              for (z64s i = begin; i < end; ++i) work(i);
                              return 1;
                          });
    }
    // Averages over one more ring of facets in each pass. `add` adds what a facet gives to one of its
    // corners.
    template <class Mean, class Add> zResult average(Buffer<Mean>& means, z32s passes, Add&& add) const {
        Buffer<Mean> before;
        TRY(before.allocate(count));
        for (z32s pass = 0; pass < passes; ++pass) {
            TRY(each([&](z64s i) { before[i] = means[i]; }));
            TRY(eachCorner(queueWhen(mesh->ParallelGeneral, mesh), mesh, facetsOf(mesh), count,
                           [&](z32s at, z32s next, z32s last, z64s) {
                               add(means[at], before[at], before[next], before[last]);
                           }));
            TRY(each([&](z64s i) { means[i].divide(); }));
        }
        return 1;
    }
};

// Both sides of the equation above: the curvature is the first by the second.
struct Spread {
    z64f normals = 0, offsets = 0;

    Spread() = default;
    explicit Spread(const Neighbourhood& n)
        : normals(1 - dot(n.normal, n.normal)), offsets(n.offset - dot(n.normal, n.position)) {}
};

// Noise spreads the normals of small and large neighbourhoods alike, a curved surface those of large ones
// more: what they have more than `inner` tells the curvature. No estimate is sharper than `most`. Coordinates
// are rounded, so that flat surfaces give small values by chance: they count as flat.
z64f curvatureOf(const Neighbourhood& n, const Spread& inner, z64f most) {
    const Spread all(n);
    const z64f spread = all.offsets - inner.offsets;
    if (std::abs(spread) < 2e-7 * lengthOf(n.position) || spread == 0) return 0;
    return std::clamp((all.normals - inner.normals) / spread, -most, most);
}

zResult estimate(const Vertices& vertices, z32s passes, Buffer<Value>& values) {
    RvoGeomBcd* mesh = vertices.mesh;
    const zPoint3d32f* positions = verticesOf(mesh).data;
    const zPoint3d32f* normals = itemsOf<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh)).data;
    Buffer<Neighbourhood> means;
    TRY(means.allocate(vertices.count));
    TRY(vertices.each([&](z64s i) {
        const zPoint3d64f position = toDouble(positions[i]), normal = normalized(toDouble(normals[i]));
        means[i] = {position, normal, dot(normal, position), 1};
    }));
    const auto addAll = [](auto& mean, const auto& own, const auto& next, const auto& last) {
        mean += own;
        mean += next;
        mean += last;
    };
    const z32s inner = passes / 2;
    Buffer<Spread> spreads;
    TRY(spreads.allocate(vertices.count));
    TRY(vertices.average(means, inner, addAll));
    if (inner > 0) TRY(vertices.each([&](z64s i) { spreads[i] = Spread(means[i]); }));
    TRY(vertices.average(means, passes - inner, addAll));

    const z64f most = 1 / (std::sqrt(std::abs(RvoGeomBcd_AverageArea(mesh))) + mesh->Params.DigResolution);
    TRY(values.allocate(vertices.count));
    TRY(vertices.each([&](z64s i) { values[i] = {curvatureOf(means[i], spreads[i], most), 1}; }));
    return vertices.average(values, passes, [](auto& mean, const auto&, const auto& next, const auto& last) {
        mean += next;
        mean += last;
    });
}

zResult storeCurvature(RvoGeomBcd* mesh, const Buffer<Value>& values) {
    TRY(RvoGeomBcd_InitVertexCurvature(mesh));
    const Items<z32f> curvatures = itemsOf<z32f>(RvoGeomBcd_VertexCurvature(mesh));
    if (curvatures.count < values.size()) return zFailure_NoMemory;
    z32f low = 0, high = 0;
    for (z64s i = 0; i < values.size(); ++i) {
        curvatures[i] = z32f(values[i].value);
        low = std::min(low, curvatures[i]);
        high = std::max(high, curvatures[i]);
    }
    mesh->JobRecords[0].deviationMinimum = low;
    mesh->JobRecords[0].deviationMaximum = high;
    mesh->VertexCurvatureState = 1;
    mesh->Params.DeviationContent = RvoBcdDeviation_Curvature;
    return 1;
}

// Marks the surface alone. The marking sets its values to 0.
zResult keepSurface(RvoGeomBcd* mesh, RvoElementItem* surface) {
    TRY(RvoGeomBcd_SetBorderMask(mesh, surface, RvoBcdFlag_HasDeviation));
    const Items<z32f> curvatures = itemsOf<z32f>(RvoGeomBcd_VertexCurvature(mesh));
    const Items<RvoBcdViewPoint> points = itemsOf<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh));
    const Items<RvoBcdFacetDev> records = itemsOf<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh));
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    const z64s count = std::min({verticesOf(mesh).count, curvatures.count, points.count});
    for (z64s i = 0; i < count; ++i)
        if (hasDeviation(points[i])) points[i].Value = roundInt32(curvatures[i] / mesh->Params.scale.z);
    for (z64s i = 0; i < std::min(facets.count, records.count); ++i) {
        const RvoBcdFacet f = facets[i];
        if (records[i].State & RvoBcdFlag_HasDeviation && isValid(f, z32s(count)))
            records[i].Value = z32s((z64s(points[f.a].Value) + points[f.b].Value + points[f.c].Value) / 3);
    }
    return 1;
}

}

zResult RvoGeomBcd_RunCurvature(RvoGeomBcd* mesh, RvoElementItem* item) {
    CHECK(mesh);
    mesh->SmoothLevel = 1;
    if (!item) return 1;
    const z32s passes = mesh->SmoothLevel =
        std::clamp(transformItem::smoothLevel.of(item), 1, mostMeshPasses);
    if (!hasData(*mesh->Core)) return 1;
    TRY(RvoGeomBcd_DeleteVertexMap(mesh));
    TRY(RvoGeomBcd_DeleteFacetMap(mesh));
    TRY(RvoGeomBcd_DeleteVertexCurvature(mesh));
    TRY(RvoGeomBcd_SetFaceNormal(mesh)); // and their mean area
    TRY(RvoGeomBcd_SetVertexNormal(mesh, 1));
    Buffer<Value> values;
    TRY(estimate({mesh, verticesOf(mesh).count}, passes, values));
    TRY(storeCurvature(mesh, values));

    TRY(RvoGeomBcd_CopyCurvatureForDisplay(mesh));
    RvoElementItem* surface = RvoElementItem_FirstReferenceItem(item, RvoItemType_Surface, 0);
    if (surface) TRY(keepSurface(mesh, surface));
    TRY(RvoGeomBcd_VertexDeviationRange(mesh));
    TRY(RvoGeomBcd_AddDeviationStatics(mesh, item));
    TRY(RvoElementItem_SetMeasureStatus(item, 1));
    return RvoGeomBcd_SetViewImageMode(mesh, RvoBcdImageMode_Values);
}

zResult RvoGeomBcd_ApplyCurvature(RvoGeomBcd* mesh, z32s level) {
    CHECK(mesh);
    mesh->SmoothLevel = level;
    if (!hasData(*mesh->Core)) return 1;
    TRY(RvoGeomBcd_CreateNewElement(mesh, RvoItemType_Transform, RvoCommand_MeshCurvature, 0, 0, 0, 0, 0));
    RvoElementItem* item = mesh->NewElement;
    if (!item) return 1;
    RvoElementItem* active = RvoGeomBcd_CurrentActiveElement(mesh);
    if (active && RvoElementItem_Type(active) == RvoItemType_Surface)
        TRY(RvoElementItem_AddChildItem(item, active));
    transformItem::smoothLevel.in(item->block) = level;
    TRY(RvoGeomBcd_RunCurvature(mesh, item));
    mesh->NewElement = nullptr;
    return 1;
}

zResult RvoGeomBcd_CreateEdge3DContour(RvoGeomBcd*, RvoElementItem*) { return 1; }
