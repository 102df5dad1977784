// Normals of facets and vertices, and the facets around each vertex.
//
// A vertex's normal is the sum of the normals of its facets, normalised. Sums over the facets of a vertex go
// by ascending facet. Each job takes a range of vertices and looks at all facets, so the sums don't depend on
// the number of jobs; the areas are added up in a fixed number of slices for the same reason.
#include "MeshData/MeshNormals.x.h"
#include "MeshData/Repair/RvoGeomBcdSmooth.h"
#include "Platform/Class.h"
#include "Platform/WideLoops.h"
#include "Utilities/Geometry/PointLanes.h"

#include <algorithm>

zResult arraysOf(RvoGeomBcd* mesh, MeshArrays& arrays, bool withVertexNormals) {
    const RvoGeomBcdCore& core = *mesh->Core;
    const auto vertices = inUse<zPoint3d32f>(RvoGeomBcd_Vertex(mesh), core.VertexCount);
    const auto facets = inUse<RvoBcdFacet>(RvoGeomBcd_Facet(mesh), core.FacetCount);
    const auto normals = inUse<zPoint3d32f>(RvoGeomBcd_FacetNormal(mesh), core.FacetCount);
    const auto records = inUse<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh), core.FacetCount);
    Items<zPoint3d32f> vertexNormals{nullptr, vertices.count};
    if (withVertexNormals)
        vertexNormals = inUse<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh), core.VertexCount);
    if (core.VertexCount > 0 && core.FacetCount > 0 &&
        !(vertices.data && facets.data && normals.data && records.data &&
          (vertexNormals.data || !withVertexNormals)))
        return zFailure_NoMemory;
    arrays = {vertices.data,
              vertexNormals.data,
              facets.data,
              normals.data,
              records.data,
              std::min({facets.count, normals.count, records.count}),
              z32s(std::min(vertices.count, vertexNormals.count))};
    return 1;
}

namespace {

zPoint3d32f sum(zPoint3d32f a, zPoint3d32f b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
zPoint3d32f negative(zPoint3d32f a) { return {-a.x, -a.y, -a.z}; }
z32f product(zPoint3d32f a, zPoint3d32f b) { return a.x * b.x + a.y * b.y + a.z * b.z; }

// Twice the facet's area as a vector along its normal.
zPoint3d32f areaOf(const MeshArrays& s, const RvoBcdFacet& facet) {
    using Order [[gnu::vector_size(16)]] = z32s;
    const auto turned = [](PointLanes p) { return __builtin_shuffle(p, Order{1, 2, 0, 3}); };
    const PointLanes a = lanesOf(s.vertices[facet.a]), u = lanesOf(s.vertices[facet.b]) - a,
                     v = lanesOf(s.vertices[facet.c]) - a;
    return pointOf(turned(u * turned(v) - turned(u) * v));
}

zPoint3d32f divided(zPoint3d32f vector, z64f length) {
    return {z32f(vector.x / length), z32f(vector.y / length), z32f(vector.z / length)};
}

PointLanes cornerNormals(const MeshArrays& s, const RvoBcdFacet& facet) {
    return lanesOf(s.vertexNormals[facet.a]) + lanesOf(s.vertexNormals[facet.b]) +
           lanesOf(s.vertexNormals[facet.c]);
}

// To length 1, several side by side. Vectors without a length become zero.
WIDEST_LOOPS void normalise(zPoint3d32f* vectors, z64s count) {
    constexpr z64s lanes = 16;
    constexpr z64f least = std::numeric_limits<z64f>::min(); // changes no other length than 0
    z64f x[lanes] = {}, y[lanes] = {}, z[lanes] = {};
    for (z64s first = 0; first < count; first += lanes, vectors += lanes) {
        const z64s used = std::min(lanes, count - first);
        for (z64s i = 0; i < used; ++i) x[i] = vectors[i].x, y[i] = vectors[i].y, z[i] = vectors[i].z;
        for (z64s i = 0; i < lanes; ++i) {
            const z64f length = std::sqrt(x[i] * x[i] + y[i] * y[i] + z[i] * z[i]) + least;
            x[i] /= length;
            y[i] /= length;
            z[i] /= length;
        }
        for (z64s i = 0; i < used; ++i) vectors[i] = {z32f(x[i]), z32f(y[i]), z32f(z[i])};
    }
}

// ---- facets

// Computes normals and areas of the slice, takes facets without area out of use, and adds up areas. With
// vertex normals, the facet normals are turned to agree with them.
void computeFacets(const MeshArrays& s, z64s begin, z64s end, RvoGeomBcdJobRecord& record) {
    record.count = 0;
    record.area = 0;
    for (z64s f = begin; f < end; ++f) {
        RvoBcdFacet& facet = s.facets[f];
        if (!isValid(facet, s.vertexCount)) {
            facet = {};
            continue;
        }
        const zPoint3d32f area = areaOf(s, facet);
        const z64f length = lengthOf(toDouble(area));
        s.records[f].Area = z32f(length);
        if (!(length > 0)) {
            s.records[f].Area = 0;
            facet = {};
            continue;
        }
        const zPoint3d32f normal = divided(area, length);
        const bool opposed = s.vertexNormals && product(normal, pointOf(cornerNormals(s, facet))) < 0;
        s.normals[f] = opposed ? negative(normal) : normal;
        record.area += length;
        ++record.count;
    }
}

zResult computeAllFacets(RvoGeomBcd* mesh, const MeshArrays& s) {
    TRY(runInSlices(
        queueWhen(mesh->ParallelSorted, mesh), mesh, s.facetCount,
        [&](z64s begin, z64s end, RvoGeomBcdJobRecord& record) { computeFacets(s, begin, end, record); }));
    RvoGeomBcdJobRecord* records = mesh->JobRecords;
    for (z32s i = 1; i < bcdJobs; ++i) {
        records[0].count += records[i].count;
        records[0].area += records[i].area;
    }
    if (records[0].count > 0) records[0].area /= 2.0 * records[0].count;
    mesh->FacetNormalState = 1;
    return 1;
}

// ---- vertices

bool isOpposed(const MeshArrays& s, z64s f) { // to the normals of its corners
    return isValid(s.facets[f], s.vertexCount) &&
           product(s.normals[f], pointOf(cornerNormals(s, s.facets[f]))) < 0;
}

// The old normal's share goes, the new one's comes.
void turn(const MeshArrays& s, z64s f) {
    RvoBcdFacet& facet = s.facets[f];
    const zPoint3d32f normal = s.normals[f] = negative(s.normals[f]);
    std::swap(facet.b, facet.c);
    for (const z32s vertex : {facet.a, facet.b, facet.c})
        s.vertexNormals[vertex] = sum(s.vertexNormals[vertex], sum(normal, normal));
}

// Goes through the facets in ascending order: each that is turned may leave others opposed, or not. With the
// facets around each vertex, only blocks that may have such facets are looked through, which mostly are few.
zResult turnOpposedFacets(RvoJobQueue* queue, const MeshArrays& s, const VertexFacets* around) {
    constexpr z64s size = FacetCorners::blockSize;
    const auto endOf = [&](z64s block) { return std::min((block + 1) * size, s.facetCount); };
    Buffer<bool> blocks;
    TRY(blocks.allocate((s.facetCount + size - 1) / size));
    TRY(runInBands(queue, blocks.size(), [&](z64s block) {
        for (z64s f = block * size; f < endOf(block) && !blocks[block]; ++f) blocks[block] = isOpposed(s, f);
    }));
    if (!around) std::fill(std::find(blocks.begin(), blocks.end(), true), blocks.end(), true);
    for (z64s block = 0; block < blocks.size(); ++block) {
        if (!blocks[block]) continue;
        for (z64s f = block * size; f < endOf(block); ++f) {
            if (!isOpposed(s, f)) continue;
            turn(s, f);
            if (!around) continue;
            for (const z32s RvoBcdFacet::*corner : facetCorners)
                for (const z32s neighbour : around->of(s.facets[f].*corner)) blocks[neighbour / size] = true;
        }
    }
    return 1;
}

void sumFacetNormals(const MeshArrays& s, const VertexFacets& around, z64s begin, z64s end) {
    for (z64s i = begin; i < end; ++i) {
        PointLanes normal = lanesOf(s.vertexNormals[i]);
        for (const z32s facet : around.of(z32s(i))) normal += lanesOf(s.normals[facet]);
        s.vertexNormals[i] = pointOf(normal);
    }
}

zResult sumAllNormals(RvoJobQueue* queue, const RvoGeomBcd* mesh, const MeshArrays& s) {
    FacetCorners corners;
    TRY(corners.prepare(queue, mesh, s.allFacets(), s.vertexCount));
    return corners.run([&](z64s, z64s, auto&& eachCorner) {
        eachCorner([&](z32s vertex, z64s facet) {
            s.vertexNormals[vertex] = sum(s.vertexNormals[vertex], s.normals[facet]);
        });
    });
}

// `normals` are prepared when there are any.
zResult computeVertices(RvoGeomBcd* mesh, bool repair, MeshNormals* normals) {
    if (!hasData(*mesh->Core)) return 1;
    RvoJobQueue* const queue = queueWhen(mesh->ParallelSorted, mesh);
    TRY(RvoGeomBcd_InitVertexNormal(mesh));
    const bool hasNormals = mesh->Core->FacetNormal && mesh->FacetNormalState;
    if (!hasNormals) TRY(RvoGeomBcd_SetFaceNormal(mesh)); // takes invalid facets out of use
    MeshArrays s;
    TRY(arraysOf(mesh, s, true));
    if (hasNormals)
        TRY(runInBands(queue, s.facetCount, [&](z64s f) {
            if (!isValid(s.facets[f], s.vertexCount)) s.facets[f] = {};
        }));
    const auto inBands = [&](auto&& work) {
        return runInBands(queue, 0, s.vertexCount, [&](z64s begin, z64s end) -> zResult {
            work(begin, end);
            return 1;
        });
    };
    if (normals) TRY(normals->prepare(mesh));
    const VertexFacets* const around = normals ? &normals->rounds.around : nullptr;
    TRY(inBands([&](z64s begin, z64s end) {
        std::fill(s.vertexNormals + begin, s.vertexNormals + end, zPoint3d32f{});
        if (around) sumFacetNormals(s, *around, begin, end);
    }));
    if (!around) TRY(sumAllNormals(queue, mesh, s));
    if (repair && mesh->OrientationCheck) {
        TRY(turnOpposedFacets(queue, s, around));
        mesh->OrientationCheck = 0;
    }
    TRY(inBands([&](z64s begin, z64s end) { normalise(s.vertexNormals + begin, end - begin); }));
    mesh->VertexNormalState = 1;
    return 1;
}

zResult computeAndSmooth(RvoGeomBcd* mesh, z32s passes) {
    if (!hasData(*mesh->Core)) return 1;
    MeshNormals normals;
    TRY(normals.compute(mesh));
    return normals.smooth(std::min(passes, mostMeshPasses), [](z64s, z64s) {});
}

}

zResult MeshNormals::compute(RvoGeomBcd* mesh) { return computeVertices(mesh, true, this); }

[[gnu::flatten]] WIDEST_LOOPS void setFacetNormals(const MeshArrays& s, z64s begin, z64s end) {
    for (z64s f = begin; f < end; ++f)
        s.normals[f] = isValid(s.facets[f], s.vertexCount) ? areaOf(s, s.facets[f]) : zPoint3d32f{};
    normalise(s.normals + begin, end - begin);
    for (z64s f = begin; f < end; ++f)
        if (!(product(s.normals[f], s.normals[f]) > 0)) s.facets[f] = {};
}

[[gnu::flatten]] WIDEST_LOOPS void smoothFacetNormals(const MeshArrays& s, z64s begin, z64s end) {
    for (z64s f = begin; f < end; ++f)
        if (s.facets[f].a != s.facets[f].b) // others are out of use
            s.normals[f] = pointOf(lanesOf(s.normals[f]) + cornerNormals(s, s.facets[f]));
    normalise(s.normals + begin, end - begin);
}

[[gnu::flatten]] WIDEST_LOOPS void addFacetNormals(const MeshArrays& s, const VertexFacets& around,
                                                   z64s begin, z64s end) {
    sumFacetNormals(s, around, begin, end);
    normalise(s.vertexNormals + begin, end - begin);
}

zResult RvoGeomBcd_SetFaceNormal(RvoGeomBcd* mesh) {
    CHECK(mesh);
    if (!hasData(*mesh->Core)) return 1;
    TRY(RvoGeomBcd_InitFacetNormal(mesh));
    MeshArrays s;
    TRY(arraysOf(mesh, s, false));
    return computeAllFacets(mesh, s);
}

zResult RvoGeomBcd_CheckFacetNormal(RvoGeomBcd* mesh) {
    CHECK(mesh);
    if (!mesh->Core->FacetNormal) return RvoGeomBcd_SetFaceNormal(mesh);
    MeshArrays s;
    TRY(arraysOf(mesh, s, false));
    for (z64s f = 0; f < s.facetCount; ++f) {
        RvoBcdFacet& facet = s.facets[f];
        if (!isValid(facet, s.vertexCount)) continue;
        const zPoint3d32f area = areaOf(s, facet);
        const z64f length = lengthOf(toDouble(area));
        if (!(length > 0)) continue;
        const bool opposed = product(s.normals[f], area) < 0;
        s.normals[f] = divided(opposed ? negative(area) : area, length);
        if (opposed) std::swap(facet.b, facet.c);
    }
    return 1;
}

zResult RvoGeomBcd_SetVertexNormal(RvoGeomBcd* mesh, z32s passes) {
    CHECK(mesh);
    return passes > 1 ? computeAndSmooth(mesh, passes) : computeVertices(mesh, true, nullptr);
}

zResult RvoGeomBcd_SmoothNormal(RvoGeomBcd* mesh, z32s passes) {
    CHECK(mesh);
    return passes > 0 ? computeAndSmooth(mesh, passes) : computeVertices(mesh, true, nullptr);
}

zResult RvoGeomBcd_CheckNormalDirection(RvoGeomBcd* mesh) {
    CHECK(mesh);
    return computeVertices(mesh, false, nullptr);
}

zResult RvoGeomBcd_CheckFaceNormalFromVertex(RvoGeomBcd* mesh) {
    CHECK(mesh);
    if (!hasData(*mesh->Core)) return 1;
    if (!mesh->Core->VertexNormal || !mesh->VertexNormalState) return RvoGeomBcd_SetVertexNormal(mesh, 1);
    MeshArrays s;
    TRY(arraysOf(mesh, s, true));
    TRY(computeAllFacets(mesh, s));
    mesh->VertexNormalState = 1;
    return 1;
}

zResult RvoGeomBcd_InversSurface(RvoGeomBcd* mesh) {
    CHECK(mesh);
    MeshArrays s;
    TRY(arraysOf(mesh, s, false));
    for (z64s f = 0; f < s.facetCount; ++f) {
        std::swap(s.facets[f].a, s.facets[f].b);
        s.normals[f] = negative(s.normals[f]);
    }
    return 1;
}

zResult RvoGeomBcd_CheckVertexNormal(RvoGeomBcd* mesh) {
    CHECK(mesh);
    zBool unchanged;
    TRY(RvoGeomBcdCore_InitVertexNormal(mesh->Core, &unchanged));
    if (mesh->VertexNormalState && mesh->FacetNormalState && unchanged) return 1;
    return RvoGeomBcd_SetVertexNormal(mesh, 1);
}

zResult RvoGeomBcd_UpdateNormal(RvoGeomBcd* mesh) {
    CHECK(mesh);
    mesh->VertexNormalState = 0;
    TRY(RvoGeomBcd_CheckFacetNormal(mesh));
    return RvoGeomBcd_SetVertexNormal(mesh, 1);
}

// ---- the facets around each vertex

zResult RvoGeomBcd_InitVertexNet(RvoGeomBcd* mesh) {
    CHECK(mesh);
    if (!hasData(*mesh->Core)) return 0;
    const z64s count = mesh->Params.vertexCount;
    if (zArray_Count(mesh->VertexNet) >= count) return 1;
    TRY(makeArray<zArrayList*>(mesh->VertexNet, count));
    const Items<zArrayList*> lists = itemsOf<zArrayList*>(mesh->VertexNet.get());
    return runInBands(mesh->JobQueue, mesh->JobQueueCount, 0, count, [&](z64s begin, z64s end) -> zResult {
        for (z64s i = begin; i < end; ++i) TRY(zArrayList_Construct(&lists[i], typeOf<z32s>(), 6, nullptr));
        return 1;
    });
}

zResult RvoGeomBcd_SetVertexNet(RvoGeomBcd* mesh) {
    CHECK(mesh);
    if (!hasData(*mesh->Core)) return 0;
    if (mesh->VertexNet) return 1;
    TRY(RvoGeomBcd_InitVertexNet(mesh));
    MeshArrays s;
    TRY(arraysOf(mesh, s, false));
    const Items<zArrayList*> lists = itemsOf<zArrayList*>(mesh->VertexNet.get());
    if (lists.count < s.vertexCount) return zFailure_BadArgument; // the counts exceed the room
    zResult status = 1;
    eachCorner(nullptr, mesh, s.allFacets(), s.vertexCount, [&](z32s vertex, z32s, z32s, z64s facet) {
        const z32s item = z32s(facet);
        if (status == 1) status = zArrayList_Add(lists[vertex], &item);
    });
    if (status != 1) mesh->VertexNet.reset(); // half a net would pass for a whole one
    return status;
}

zArray1* RvoGeomBcd_VertexNet(RvoGeomBcd* mesh) {
    CHECK(mesh);
    return RvoGeomBcd_SetVertexNet(mesh) == 1 ? mesh->VertexNet.get() : nullptr;
}

zResult RvoGeomBcd_DeleteVertexNet(RvoGeomBcd* mesh) {
    CHECK(mesh);
    mesh->VertexNet.reset();
    return 1;
}

// ---- samples

zResult RvoGeomBcd_SetVertexWeightStep(RvoGeomBcd* mesh) {
    CHECK(mesh);
    if (!hasData(*mesh->Core)) return 1;
    TRY(RvoGeomBcd_SetFaceNormal(mesh)); // the areas
    MeshArrays s;
    TRY(arraysOf(mesh, s, false));
    const Items<RvoBcdVertexRecord> weights = itemsOf<RvoBcdVertexRecord>(RvoGeomBcd_VertexMap(mesh));
    const Items<RvoBcdViewPoint> points = itemsOf<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh));
    const z64s count = s.vertexCount;
    if (weights.count < count || points.count < count) return zFailure_NoMemory;
    TRY(zArray1_Zero(mesh->VertexMap));
    eachCorner(nullptr, mesh, s.allFacets(), s.vertexCount,
               [&](z32s vertex, z32s, z32s, z64s facet) { weights[vertex].Value += s.records[facet].Area; });

    // A running sum in single precision would stand still on a large mesh.
    z64f total = 0;
    for (z64s i = 0; i < count; ++i) total += weights[i].Value;
    const z64f step = total * mesh->Step / z64f(count);
    z64f sum = 0, next = 0;
    z32s samples = 0;
    for (z64s i = 0; i < count; ++i) {
        sum += weights[i].Value;
        points[i].State = sum >= next ? samples++ : -1;
        if (points[i].State >= 0) next = sum + step;
    }
    mesh->BackupVertexCount = samples + 1;
    return 1;
}
