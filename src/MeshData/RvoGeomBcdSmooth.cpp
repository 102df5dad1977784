// A vertex's offset from a facet is its height above the facet's centre, along its own normal. Smoothing
// takes away a part of its mean offset. The vertex map keeps the sums:
//
//     Value    of the offsets
//     X, Y, Z  of the ways to the centres; X of the squared offsets where only these are needed
//     State    how many facets there are, at most 255, and above that the angle that is missing around the
//              vertex, in degrees: 0 on a smooth surface, 180 at a straight border
#include "MeshData/RvoGeomBcdSmooth.h"

#include "MeshData/Elements/RvoGeomBcdCreate.h"
#include "MeshData/RvoGeomBcd.x.h"
#include "MeshData/RvoGeomBcdDeviation.h"
#include "MeshData/View/RvoGeomBcdView.h"
#include "Platform/Class.h"

namespace {

// The count fills the low eight bits and the angle starts at bit eight: six facets at a straight
// border give 180 * 256 + 6 = 46086.
constexpr z32s facetMask = 0xFF, angleUnit = 0x100;
constexpr z32s sharpAngle = 30;

// Views into the mesh's own arrays: writing to positions moves the mesh's vertices.
struct Vertices {
    Items<zPoint3d32f> positions;
    const zPoint3d32f* normals;
    RvoBcdVertexRecord* records;
};

// Fails unless normals and records both cover all vertices, so the loops that follow index them by
// vertex number without checking again.
zResult verticesWithSums(RvoGeomBcd* mesh, Vertices& v) {
    const Items<zPoint3d32f> normals = itemsOf<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh));
    const Items<RvoBcdVertexRecord> records = itemsOf<RvoBcdVertexRecord>(RvoGeomBcd_VertexMap(mesh));
    v = {verticesOf(mesh), normals.data, records.data};
    return std::min(normals.count, records.count) >= v.positions.count ? 1 : zFailure_NoMemory;
}

// `keep` gets the record of the corner's vertex, the way to the facet's centre and the offset.
template <class Keep> struct AddOffsets {
    const Vertices& v;
    Keep& keep;

    // Handles one corner, where the overload below handles all three of a facet. Both go through
    // add, so the sums come out the same whichever one is called.
    void operator()(z32s at, z32s next, z32s last, z64s) const {
        add(at, toDouble(v.positions[at]), toDouble(v.positions[next]), toDouble(v.positions[last]));
    }
    void operator()(const RvoBcdFacet& f, z64s) const {
        const zPoint3d64f a = toDouble(v.positions[f.a]), b = toDouble(v.positions[f.b]),
                          c = toDouble(v.positions[f.c]);
        add(f.a, a, b, c);
        add(f.b, b, c, a);
        add(f.c, c, a, b);
    }
    void add(z32s at, zPoint3d64f p, zPoint3d64f next, zPoint3d64f last) const {
        RvoBcdVertexRecord& record = v.records[at];
        // One more facet would carry into the angle: 255 + 1 reads as no facets and one more
        // degree. Leaving before anything is added keeps the sums and the count in step, so the
        // mean is then that of the first 255 facets.
        if ((record.State & facetMask) == facetMask) return;
        // Equals the facet's centre minus p. With p = (0, 0, 1), next = (3, 0, 0) and last = (0,
        // 3, 0) it is (1, 1, -2/3); for the normal (0, 0, 1) the offset is 2/3, positive because
        // the vertex stands out.
        const zPoint3d64f toCentre = 1 / 3.0 * ((next - p) + (last - p));
        const z64f offset = -dot(toCentre, toDouble(v.normals[at]));
        record.Value += z32f(offset);
        ++record.State;
        keep(record, toCentre, offset);
    }
};
template <class Keep> zResult addOffsets(RvoGeomBcd* mesh, const Vertices& v, Keep&& keep) {
    return eachCorner(queueWhen(mesh->ParallelSorted, mesh), mesh, facetsOf(mesh), v.positions.count,
                      AddOffsets<Keep>{v, keep});
}

// Moves every vertex that has facets by what move(record, normal, number of facets) gives.
template <class Move> zResult moveVertices(RvoGeomBcd* mesh, const Vertices& v, Move&& move) {
    // Runs after the sums are complete, so all offsets were measured on the same unmoved surface.
    // A vertex needs only its own record, normal and position here, which lets the bands work
    // independently.
    return runInBands(
        mesh->JobQueue, mesh->JobQueueCount, 0, v.positions.count, [&](z64s begin, z64s end) -> zResult {
            for (z64s i = begin; i < end; ++i) {
                const z32s facets = v.records[i].State & facetMask;
                // Also keeps the callbacks, which divide by the number of facets, from dividing by
                // zero.
                if (facets == 0) continue;
                v.positions[i] =
                    toFloat(toDouble(v.positions[i]) + move(v.records[i], toDouble(v.normals[i]), facets));
            }
            return 1;
        });
}

// Clamps in both directions: with a MaxSmooth of 0.1, a step of 0.3 becomes 0.1 and -0.3 becomes
// -0.1.
z64f limited(const RvoGeomBcd* mesh, z64f step) {
    return std::max(-mesh->MaxSmooth, std::min(step, mesh->MaxSmooth));
}

// ---- one pass of RvoGeomBcd_Smooth

zResult moveToCentres(RvoGeomBcd* mesh) {
    Vertices v;
    TRY(verticesWithSums(mesh, v));
    // Clears the sums and the count but keeps the angle, which RvoGeomBcd_Smooth has worked out
    // just once, before the first pass.
    for (RvoBcdVertexRecord& record : Items<RvoBcdVertexRecord>{v.records, v.positions.count})
        record = {0, 0, 0, 0, record.State & ~facetMask};
    TRY(addOffsets(mesh, v, [](RvoBcdVertexRecord& record, zPoint3d64f toCentre, z64f) {
        record.X += z32f(toCentre.x);
        record.Y += z32f(toCentre.y);
        record.Z += z32f(toCentre.z);
    }));
    return moveVertices(mesh, v, [&](const RvoBcdVertexRecord& record, zPoint3d64f normal, z32s facets) {
        // Against the normal for a vertex that stands out, along it for one that lies too deep. A
        // Value of 0.8 over 4 facets is a mean of 0.2; a weight of 0.75 makes it a step of 0.15,
        // if MaxSmooth allows that much.
        const zPoint3d64f down = -limited(mesh, record.Value / facets * mesh->NormalSmoothWeight) * normal;
        // At a border the centres all lie on the inner side, so a sideways move would pull the
        // border inwards. From 31 missing degrees on, a vertex moves along its normal only.
        if (!mesh->LateralCorrection || record.State / angleUnit > sharpAngle) return down;
        const zPoint3d64f way =
            mesh->LateralSmoothWeight / facets * zPoint3d64f{record.X, record.Y, record.Z};
        // Taking out the part along the normal leaves a slide within the tangent plane, so the
        // height is changed by the limited step alone.
        return down + way - dot(way, normal) * normal;
    });
}

// ---- what all smoothings have in common

// Runs the passes. The normals are current before and after each of them.
template <class Pass> zResult repeat(RvoGeomBcd* mesh, z32s passes, z32s normalPasses, Pass&& pass) {
    // Zero or negative passes skip the loop, and mostMeshPasses caps large requests.
    for (z32s i = 0; i < std::min(passes, mostMeshPasses); ++i) {
        TRY(pass());
        // The positions have just changed, so the normals count as outdated before they are set
        // again for the next pass.
        mesh->VertexNormalState = mesh->FacetNormalState = 0;
        TRY(RvoGeomBcd_SetVertexNormal(mesh, normalPasses));
    }
    return RvoGeomBcd_SetFaceNormal(mesh); // smoothing the vertices' normals has smoothed those of the facets
}

zResult repeatFast(RvoGeomBcd* mesh, z32s passes, z32s normalPasses) {
    TRY(RvoGeomBcd_InitVertexMap(mesh));
    return repeat(mesh, passes, normalPasses, [&]() -> zResult {
        const Items<RvoBcdVertexRecord> records = itemsOf<RvoBcdVertexRecord>(mesh->VertexMap.get());
        // Clears the angle as well, unlike moveToCentres: the fast step reads nothing but the
        // count from State.
        TRY(runInBands(mesh->JobQueue, records.count, [&](z64s i) { records[i] = {}; }));
        // Must come before the step, which takes both the summed offsets and the spread from it.
        TRY(RvoGeomBcd_NormalDeviationRms(mesh));
        return RvoGeomBcd_SmoothVertexStep(mesh);
    });
}

zResult start(RvoGeomBcd* mesh, z32s keepDeviations) {
    TRY(RvoGeomBcd_DeleteVertexMap(mesh));
    TRY(RvoGeomBcd_DeleteVertexBack(mesh));
    return keepDeviations ? RvoGeomBcd_CopyVertexBack(mesh) : 1;
}

// Expects the same keepDeviations as start. The deviations are worked out before the back copy and
// the vertex map are deleted.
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
    // These settings are stored even when the mesh turns out to have no data.
    mesh->LateralCorrection = lateralCorrection;
    mesh->LateralSmoothWeight = 0.4;
    mesh->NormalSmoothWeight = 0.75;
    mesh->SmoothLevel = passes;
    if (!hasData(*mesh->Core)) return 1;
    TRY(start(mesh, keepDeviations));
    TRY(RvoGeomBcd_SetVertexNormal(mesh, 3));
    // The angles must be in place before the passes, since moveToCentres reads and preserves them
    // but doesn't compute them.
    TRY(RvoGeomBcd_SumVertexAngles(mesh));
    TRY(RvoGeomBcd_SetVertexAngleDefect(mesh));
    TRY(repeat(mesh, passes, 1, [&] { return moveToCentres(mesh); }));
    return finish(mesh, keepDeviations);
}

zResult RvoGeomBcd_SmoothFast(RvoGeomBcd* mesh, z32s passes, z64f weight, z32s keepDeviations) {
    CHECK(mesh);
    if (!hasData(*mesh->Core)) return 1;
    mesh->NormalSmoothWeight = weight;
    mesh->SmoothLevel = passes;
    mesh->OrientationCheck = 1;
    // From 4 passes on the normals are smoothed twice; SmoothLevel, set from the same number,
    // makes RvoGeomBcd_SmoothVertexStep leave spikes alone from there on too.
    const z32s normalPasses = passes > 3 ? 2 : 1;
    TRY(start(mesh, keepDeviations));
    TRY(RvoGeomBcd_SetVertexNormal(mesh, normalPasses));
    TRY(repeatFast(mesh, passes, normalPasses));
    TRY(finish(mesh, keepDeviations));
    if (keepDeviations) TRY(RvoGeomBcd_SetViewImageMode(mesh, RvoBcdImageMode_Values));
    return RvoGeomBcd_CreateNewElement(mesh, RvoItemType_Transform, RvoCommand_MeshSmooth, 0, 0, 0, 0, 0);
}

// Runs rounds of the fast smoothing and takes out no facets itself. It uses the NormalSmoothWeight
// and SmoothLevel that the mesh already holds.
zResult RvoGeomBcd_EliminateSmallMesh(RvoGeomBcd* mesh, z32s rounds) {
    CHECK(mesh);
    if (rounds <= 0 || !hasData(*mesh->Core)) return RvoGeomBcd_DeleteVertexMap(mesh);
    TRY(RvoGeomBcd_CheckVertexNormal(mesh));
    TRY(repeatFast(mesh, rounds, 1));
    return RvoGeomBcd_DeleteVertexMap(mesh);
}

zResult RvoGeomBcd_Median(RvoGeomBcd*, z32s) { return 1; }

// ---- the steps of a pass of RvoGeomBcd_SmoothFast

zResult RvoGeomBcd_NormalDeviationRms(RvoGeomBcd* mesh) {
    // Adds to whatever the records hold, so the caller has to clear them first, as repeatFast
    // does.
    CHECK(mesh);
    Vertices v;
    TRY(verticesWithSums(mesh, v));
    TRY(addOffsets(mesh, v, [](RvoBcdVertexRecord& record, zPoint3d64f, z64f offset) {
        record.X += z32f(offset * offset);
    }));
    TRY(runInSlices(mesh->JobQueue, mesh, v.positions.count,
                    [&](z64s begin, z64s end, RvoGeomBcdJobRecord& record) {
                        // Starts from zero because the first job record still holds the result of
                        // the previous pass.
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
    // The first record now changes its meaning from a sum of squares to the root mean square over
    // all corners: 0.08 over 2 corners gives 0.2.
    mesh->JobRecords[0].secondMoment = count > 0 ? std::sqrt(sum / count) : 0;
    return 1;
}

zResult RvoGeomBcd_SmoothVertexStep(RvoGeomBcd* mesh) {
    CHECK(mesh);
    Vertices v;
    TRY(verticesWithSums(mesh, v));
    // Relies on RvoGeomBcd_NormalDeviationRms having run in this pass. A spread of 0.1 puts the
    // spike limit at 0.22.
    const z64f spike = 2.2 * mesh->JobRecords[0].secondMoment, weight = mesh->NormalSmoothWeight;
    const bool leavesSpikes = mesh->SmoothLevel >= 4;
    return moveVertices(mesh, v, [&](const RvoBcdVertexRecord& record, zPoint3d64f normal, z32s facets) {
        const z64f offset = record.Value / facets;
        if (!leavesSpikes) return -limited(mesh, offset * weight) * normal;
        if (std::abs(offset) >= spike) return zPoint3d64f{};
        // With a limit of 0.22, an offset of 0.05 counts in full, 0.15 counts as 0.07, and the
        // move fades to nothing towards 0.22. MaxSmooth plays no part in this branch.
        return -(std::min(offset, spike - offset) * weight) * normal; // offsets below 0 are the smaller one
    });
}
