// A vertex's offset from a facet is its height above the facet's centre, along its own normal. Smoothing
// takes away a part of its mean offset. The vertex map keeps the sums:
//
//     Value    of the offsets
//     X, Y, Z  of the ways to the centres; X of the squared offsets where only these are needed
//     State    how many facets there are, at most 255, and above that the angle that is missing around the
//              vertex, in degrees: 0 on a smooth surface, 180 at a straight border
#include "MeshData/Repair/RvoGeomBcdSmooth.h"

#include "MeshData/Elements/RvoGeomBcdCreate.h"
#include "MeshData/MeshNormals.x.h"
#include "MeshData/Repair/RvoGeomBcdReduce.h"
#include "MeshData/RvoGeomBcdDeviation.h"
#include "MeshData/RvoGeomBcdMode.h"
#include "Platform/Class.h"
#include "Platform/WideLoops.h"
#include "Utilities/Geometry/PointLanes.h"

namespace {

constexpr z32s facetMask = 0xFF, angleUnit = 0x100;
constexpr z32s sharpAngle = 30;

struct Vertices {
    Items<zPoint3d32f> positions;
    const zPoint3d32f* normals;
    RvoBcdVertexRecord* records;
    const RvoGeomBcd* mesh;
};

zResult verticesWithSums(RvoGeomBcd* mesh, Vertices& v) {
    const Items<zPoint3d32f> normals = itemsOf<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh));
    const Items<RvoBcdVertexRecord> records = itemsOf<RvoBcdVertexRecord>(RvoGeomBcd_VertexMap(mesh));
    v = {verticesOf(mesh), normals.data, records.data, mesh};
    return std::min(normals.count, records.count) >= v.positions.count ? 1 : zFailure_NoMemory;
}

// Sums up the offsets of the vertices in [begin, end), and what else the pass keeps of them.
template <class Pass>
[[gnu::flatten]] WIDE_LOOPS void sumOffsets(const Vertices& v, const MeshNormals& mesh, z64s begin,
                                            z64s end) {
    for (z64s i = begin; i < end; ++i) {
        const auto p = WidePoint(v.positions[i]).lanes, normal = WidePoint(v.normals[i]).lanes;
        RvoBcdVertexRecord record = {0, 0, 0, 0, v.records[i].State & ~facetMask};
        for (const z32s facet : mesh.rounds.around.of(z32s(i))) {
            const RvoBcdFacet& f = mesh.arrays.facets[facet];
            if (f.a == f.b || (record.State & facetMask) == facetMask) continue;
            const auto toA = WidePoint(v.positions[f.a]).lanes - p,
                       toB = WidePoint(v.positions[f.b]).lanes - p,
                       toC = WidePoint(v.positions[f.c]).lanes - p; // one of them is zero
            const auto toCentre = 1 / 3.0 * (toA + toB + toC), along = toCentre * normal;
            const z64f offset = -(along[0] + along[1] + along[2]);
            record.Value += z32f(offset);
            ++record.State;
            Pass::keep(record, {toCentre[0], toCentre[1], toCentre[2]}, offset);
        }
        v.records[i] = record;
    }
}

// Moves the vertices in [begin, end) that have facets by what way(record, normal, number of facets) gives.
template <class Way> void moveVertices(const Vertices& v, z64s begin, z64s end, Way&& way) {
    for (z64s i = begin; i < end; ++i) {
        const z32s facets = v.records[i].State & facetMask;
        if (facets == 0) continue;
        v.positions[i] =
            toFloat(toDouble(v.positions[i]) + way(v.records[i], toDouble(v.normals[i]), facets));
    }
}

z64f limited(const RvoGeomBcd* mesh, z64f step) {
    return std::max(-mesh->MaxSmooth, std::min(step, mesh->MaxSmooth));
}

// ---- the two kinds of passes

struct ToCentres {
    static void keep(RvoBcdVertexRecord& record, zPoint3d64f toCentre, z64f) {
        record.X += z32f(toCentre.x);
        record.Y += z32f(toCentre.y);
        record.Z += z32f(toCentre.z);
    }
    static zPoint3d64f wayToCentres(const RvoGeomBcd* mesh, const RvoBcdVertexRecord& record) {
        return mesh->LateralSmoothWeight / (record.State & facetMask) *
               zPoint3d64f{record.X, record.Y, record.Z};
    }
    static zResult prepare(RvoGeomBcd*, const Vertices&) { return 1; }
    static void move(const RvoGeomBcd* mesh, const Vertices& v, z64s begin, z64s end) {
        moveVertices(v, begin, end, [&](const RvoBcdVertexRecord& record, zPoint3d64f normal, z32s facets) {
            const zPoint3d64f down =
                -limited(mesh, record.Value / facets * mesh->NormalSmoothWeight) * normal;
            if (!mesh->LateralCorrection || record.State / angleUnit > sharpAngle) return down;
            const zPoint3d64f way = wayToCentres(mesh, record);
            return down + way - dot(way, normal) * normal;
        });
    }
};

struct AlongNormals {
    static void keep(RvoBcdVertexRecord& record, zPoint3d64f, z64f offset) {
        record.X += z32f(offset * offset);
    }
    static zResult prepare(RvoGeomBcd* mesh, const Vertices& v) { // the RMS of the offsets
        TRY(runInSlices(mesh->JobQueue, mesh, v.positions.count,
                        [&](z64s begin, z64s end, RvoGeomBcdJobRecord& record) {
                            record.secondMoment = 0;
                            record.count = 0;
                            for (z64s i = begin; i < end; ++i) {
                                record.secondMoment += v.records[i].X;
                                record.count += v.records[i].State & facetMask;
                            }
                        }));
        z64f sum = 0, count = 0;
        for (const RvoGeomBcdJobRecord& record : mesh->JobRecords) {
            sum += record.secondMoment;
            count += record.count;
        }
        mesh->JobRecords[0].secondMoment = count > 0 ? std::sqrt(sum / count) : 0;
        return 1;
    }
    static void move(const RvoGeomBcd* mesh, const Vertices& v, z64s begin, z64s end) {
        const z64f spike = 2.2 * mesh->JobRecords[0].secondMoment, weight = mesh->NormalSmoothWeight;
        const bool leavesSpikes = mesh->SmoothLevel >= 4;
        moveVertices(v, begin, end, [&](const RvoBcdVertexRecord& record, zPoint3d64f normal, z32s facets) {
            const z64f offset = record.Value / facets;
            if (!leavesSpikes) return -limited(mesh, offset * weight) * normal;
            if (std::abs(offset) >= spike) return zPoint3d64f{};
            const z64f step = std::min(offset, spike - offset); // offsets below 0 are the smaller one
            return -(step * weight) * normal;
        });
    }
};

// Smooths the normals, runs the passes, and smooths the normals again after each of them.
template <class Pass>
zResult repeat(RvoGeomBcd* mesh, const MeshNormals& normals, z32s passes, z32s smoothings) {
    Vertices v;
    TRY(verticesWithSums(mesh, v));
    passes = std::min(passes, mostMeshPasses);
    z32s done = 0;
    const auto sum = [&](z64s begin, z64s end) {
        if (done < passes) sumOffsets<Pass>(v, normals, begin, end);
    };
    TRY(normals.smooth(smoothings, sum));
    while (done++ < passes) {
        TRY(Pass::prepare(mesh, v));
        TRY(normals.renew(
            smoothings, [&](z64s begin, z64s end) { Pass::move(mesh, v, begin, end); }, sum));
    }
    return RvoGeomBcd_SetFaceNormal(mesh); // smoothing the vertices' normals has smoothed those of the facets
}

zResult start(RvoGeomBcd* mesh, z32s keepDeviations) {
    TRY(RvoGeomBcd_DeleteVertexMap(mesh));
    TRY(RvoGeomBcd_DeleteVertexBack(mesh));
    return keepDeviations ? RvoGeomBcd_CopyVertexBack(mesh) : 1;
}

zResult finish(RvoGeomBcd* mesh, z32s keepDeviations) {
    if (keepDeviations) {
        TRY(RvoGeomBcd_SmoothingDeviation(mesh));
        TRY(RvoGeomBcd_MeshDeviation(mesh, 1));
    }
    TRY(RvoGeomBcd_DeleteVertexBack(mesh));
    return RvoGeomBcd_DeleteVertexMap(mesh);
}

}

zResult RvoGeomBcd_Smooth(RvoGeomBcd* mesh, z32s passes, z32s lateralCorrection, z32s keepDeviations) {
    CHECK(mesh);
    mesh->LateralCorrection = lateralCorrection;
    mesh->LateralSmoothWeight = 0.4;
    mesh->NormalSmoothWeight = 0.75;
    mesh->SmoothLevel = passes;
    if (!hasData(*mesh->Core)) return 1;
    TRY(start(mesh, keepDeviations));
    TRY(RvoGeomBcd_SetVertexNormal(mesh, 3));
    TRY(RvoGeomBcd_SumVertexAngles(mesh));
    TRY(RvoGeomBcd_SetVertexAngleDefect(mesh));
    MeshNormals normals;
    TRY(normals.prepare(mesh));
    TRY(repeat<ToCentres>(mesh, normals, passes, 0));
    return finish(mesh, keepDeviations);
}

zResult RvoGeomBcd_SmoothFast(RvoGeomBcd* mesh, z32s passes, z64f weight, z32s keepDeviations) {
    CHECK(mesh);
    if (!hasData(*mesh->Core)) return 1;
    mesh->NormalSmoothWeight = weight;
    mesh->SmoothLevel = passes;
    mesh->OrientationCheck = 1;
    TRY(start(mesh, keepDeviations));
    MeshNormals normals;
    TRY(normals.compute(mesh));
    TRY(repeat<AlongNormals>(mesh, normals, passes, passes > 3 ? 2 : 0));
    TRY(finish(mesh, keepDeviations));
    if (keepDeviations) TRY(RvoGeomBcd_SetViewImageMode(mesh, RvoBcdImageMode_Values));
    return RvoGeomBcd_CreateNewElement(mesh, RvoItemType_Transform, RvoCommand_MeshSmooth, 0, 0, 0, 0, 0);
}

zResult RvoGeomBcd_EliminateSmallMesh(RvoGeomBcd* mesh, z32s rounds) {
    CHECK(mesh);
    if (rounds <= 0 || !hasData(*mesh->Core)) return RvoGeomBcd_DeleteVertexMap(mesh);
    TRY(RvoGeomBcd_CheckVertexNormal(mesh));
    TRY(RvoGeomBcd_DeleteVertexMap(mesh));
    MeshNormals normals;
    TRY(normals.prepare(mesh));
    TRY(repeat<AlongNormals>(mesh, normals, rounds, 0));
    return RvoGeomBcd_DeleteVertexMap(mesh);
}

zResult RvoGeomBcd_Median(RvoGeomBcd*, z32s) { return 1; }

// ---- the steps of a pass of RvoGeomBcd_SmoothFast

zResult RvoGeomBcd_NormalDeviationRms(RvoGeomBcd* mesh) {
    CHECK(mesh);
    Vertices v;
    TRY(verticesWithSums(mesh, v));
    MeshNormals normals;
    TRY(normals.prepare(mesh));
    TRY(normals.smooth(0, [&](z64s begin, z64s end) { sumOffsets<AlongNormals>(v, normals, begin, end); }));
    return AlongNormals::prepare(mesh, v);
}

zResult RvoGeomBcd_SmoothVertexStep(RvoGeomBcd* mesh) {
    CHECK(mesh);
    Vertices v;
    TRY(verticesWithSums(mesh, v));
    return runInBands(mesh->JobQueue, v.positions.count, [&](z64s begin, z64s end) -> zResult {
        AlongNormals::move(mesh, v, begin, end);
        return 1;
    });
}
