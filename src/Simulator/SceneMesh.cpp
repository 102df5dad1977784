// What happens to a scene between its building and its scan: noise, its place, and files of it.
#include "MeshData/Files/RvOGeomBcdIO.h"
#include "MeshData/Files/RvoGeomStl.h"
#include "MeshData/HeightMaps/RvoGeomBcdProjection.h"
#include "MeshData/RvoGeomBcd.x.h"
#include "Platform/Numbers.h"
#include "Simulator/RvoSimulator.x.h"
#include "Utilities/SeededRandom.h"

#include <cmath>

// ---- noise: a random height for each vertex, smoothed over its neighbours

namespace {

// A vertex becomes the mean of itself and of its facets' means.
zResult smooth(RvoGeomBcd* mesh, Items<RvoBcdFacet> facets, Buffer<z64f>& values, Buffer<z64f>& means) {
    struct Sum {
        z64f value;
        z32s count;
    };
    Buffer<Sum> sums;
    TRY(sums.allocate(values.size()));
    for (z64s i = 0; i < values.size(); ++i) sums[i] = {values[i], 1};
    TRY(runInBands(
        mesh->JobQueue, mesh->JobQueueCount, 0, facets.count, [&](z64s begin, z64s end) -> zResult {
            for (z64s i = begin; i < end; ++i) {
                const RvoBcdFacet f = facets[i];
                means[i] =
                    isValid(f, z32s(values.size())) ? (values[f.a] + values[f.b] + values[f.c]) / 3 : 0;
            }
            return 1;
        }));
    TRY(eachCorner(mesh->JobQueue, mesh, facets, values.size(), [&](z32s vertex, z32s, z32s, z64s facet) {
        sums[vertex].value += means[facet];
        ++sums[vertex].count;
    }));
    for (z64s i = 0; i < values.size(); ++i) values[i] = sums[i].value / sums[i].count;
    return 1;
}

}

zResult RvoSimulator_AddNoise(RvoSimulator* simulator, z32s centre) {
    CHECK(simulator);
    RvoGeomBcd* const mesh = simulator->bcdFile.get();
    if (!mesh) return 1;
    RvoTransform3D applied;
    if (centre) TRY(RvoGeomBcd_Centralize(mesh, &applied));
    if (simulator->jobQueue) TRY(RvoGeomBcd_SetJobQueue(mesh, simulator->jobQueue));
    const z64f step = RvoGeomBcd_Scale(mesh).z;
    const z32s amplitude = roundInt32(simulator->parameter.NoiseLevel / step * 3);
    if (RvoGeomBcd_CheckVertexNormal(mesh) != 1 || amplitude < 1) return 1;

    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const Items<zPoint3d32f> normals = itemsOf<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh));
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    Buffer<z64f> values, means;
    TRY(values.allocate(std::min(vertices.count, normals.count)));
    TRY(means.allocate(facets.count));
    for (z64s i = 0; i < values.size(); ++i)
        values[i] = (randomAt(simulator->seed, z64u(i)) - 0.5) * amplitude;
    for (z32s pass = 0; pass < 3; ++pass) TRY(smooth(mesh, facets, values, means));

    const Items<RvoBcdViewPoint> points = itemsOf<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh));
    for (z64s i = 0; i < values.size(); ++i) {
        vertices[i] = toFloat(toDouble(vertices[i]) + values[i] * step * toDouble(normals[i]));
        if (i < points.count) points[i].Value = roundInt32(values[i]);
    }
    const Items<RvoBcdFacetDev> records = itemsOf<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh));
    for (z64s i = 0; i < std::min(means.size(), records.count); ++i) records[i].Value = roundInt32(means[i]);
    return 1;
}

DEFINE_SETTER(RvoSimulator, NoiseSeed, z32u, seed);

// ---- place

zResult RvoSimulator_CheckTransformBody(RvoSimulator* simulator) {
    CHECK(simulator);
    RvoGeomBcd* const mesh = simulator->bcdFile.get();
    if (!mesh || mesh->IsPlaced || !simulator->globalParams) return 1;
    const RvoCoordinate pose = RvoGlobalParams_BodyCoordinate(simulator->globalParams);
    TRY(RvoGeomBcd_Transformation(mesh, rigidInverse(RvoGeomCommon_Transform3d(pose)), 1));
    mesh->IsPlaced = true;
    return 1;
}

zResult RvoSimulator_ResetTransform(RvoSimulator* simulator) {
    CHECK(simulator);
    if (RvoGeomBcd* mesh = simulator->bcdFile.get()) mesh->IsPlaced = false;
    return 1;
}

zResult RvoSimulator_TransformBody(RvoSimulator* simulator) {
    CHECK(simulator);
    RvoGeomBcd* const mesh = simulator->bcdFile.get();
    if (!mesh) return 1;
    return RvoGeomBcd_Transformation(mesh, RvoGeomCommon_Transform3d(simulator->parameter.BodyCoordinate), 1);
}

// ---- files

zResult RvoSimulator_StoreBcdFile(RvoSimulator* simulator, const char* fileName) {
    CHECK(simulator);
    return simulator->bcdFile.get() ? RvoGeomBcd_Store(simulator->bcdFile.get(), fileName, 0) : 1;
}

zResult RvoSimulator_StoreSTLFile(RvoSimulator* simulator, const char* fileName) {
    CHECK(simulator);
    constexpr z32s asText = 1;
    return simulator->bcdFile.get() ? RvoGeomBcd_StoreStl(simulator->bcdFile.get(), fileName, asText) : 1;
}

// ---- a round hole

zResult RvoGeomBcd_TrimCircle(RvoGeomBcd* mesh, const RvoTransform3D* frame, z64f radius) {
    CHECK(mesh);
    if (!frame) return zFailure_BadArgument;
    if (!hasData(*mesh->Core)) return 1;
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const z64f thickness = mesh->Params.LateralScale;
    const auto inFrame = [&](z32s vertex) { return pointToInner(*frame, toDouble(vertices[vertex])); };
    // A vertex that has moved onto the circle lies on it for the next facets.
    Buffer<zPoint3d64f> places;
    TRY(places.allocate(vertices.count));
    for (z64s i = 0; i < vertices.count; ++i) places[i] = inFrame(z32s(i));
    for (RvoBcdFacet& facet : facetsOf(mesh)) {
        if (!isValid(facet, z32s(vertices.count))) continue;
        z32s within = 0;
        bool isNear = true;
        for (const auto corner : facetCorners) {
            const zPoint3d64f& p = places[facet.*corner];
            within += std::hypot(p.x, p.y) <= radius;
            isNear &= std::abs(p.z) < thickness;
        }
        if (!isNear || within == 0) continue;
        if (within == 3) {
            facet.b = facet.c = facet.a;
            continue;
        }
        for (const auto corner : facetCorners) {
            const zPoint3d64f& p = places[facet.*corner];
            const z64f distance = std::hypot(p.x, p.y);
            if (distance > 0 && distance < radius)
                vertices[facet.*corner] =
                    toFloat(pointToOuter(*frame, {p.x * radius / distance, p.y * radius / distance, p.z}));
        }
    }
    return 1;
}
