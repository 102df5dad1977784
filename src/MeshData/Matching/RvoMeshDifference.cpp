#include "MeshData/Matching/RvoMeshDifference.h"

#include "InfoManage/Items/MatchingItem.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "MeshData/Matching/MeshMatch.x.h"
#include "MeshData/MeshParts.x.h"
#include "MeshData/RvoGeomBcd.x.h"
#include "MeshData/RvoGeomBcdDeviation.h"
#include "MeshData/RvoMeshDeviation.h"
#include "MeshData/View/RvoGeomBcdView.h"
#include "Platform/Accessors.h"
#include "Platform/Numbers.h"

struct RvoMeshDifference : zObject {
    RvoGeomBcd* templateMesh = nullptr; // the host's; runs don't need it
};
DEFINE_CLASS(RvoMeshDifference)

zResult RvoMeshDifference_Construct(RvoMeshDifference** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}

DEFINE_SETTER(RvoMeshDifference, Template, RvoGeomBcd*, templateMesh);

namespace {

// How far a point lies outside of the template. False when nothing lies across from it.
bool deviationOf(const MatchTemplate& reference, zPoint3d64f p, const NearestPoint& on, z64f* deviation) {
    if (on.facet < 0) return false;
    const z64f distance = std::sqrt(on.squaredDistance);
    *deviation = dot(p - on.point, on.normal);
    constexpr z64f straight = 0.999; // cosine
    if (std::abs(*deviation) >= straight * distance) return true;
    const bool isClose = distance <= 1e-3 * reference.size;
    const z32s side = reference.surface.sideOf(p, on); // beside an edge the way to it counts
    if (side != 0) *deviation = side * distance;
    // Where a scan ends, its last facets may face anywhere.
    return isClose || (side != 0 && !reference.surface.isBeyondEnd(p, on));
}

// Whether the point lies beside the face that is nearest to it.
bool isAside(zPoint3d64f p, const NearestPoint& on) {
    constexpr z64f straight = 0.99; // cosine; round faces have facets
    return std::abs(dot(p - on.point, on.normal)) < straight * std::sqrt(on.squaredDistance);
}

// Whether a face that doesn't face alike lies much nearer.
bool hasNearerFace(const MatchTemplate& reference, zPoint3d64f p, z64f deviation) {
    constexpr z64f least = 0.002, nearer = 0.25; // the former of the template's size
    NearestPoint other;
    return std::abs(deviation) > least * reference.size &&
           reference.surface.find(p, {}, nearer * std::abs(deviation), &other);
}

// At edges and where a sensor grazes the part, single vertices may face anywhere, and are compared with a
// face beyond the part. They differ from their neighbours by more than they are apart, or have none. Those of
// thin parts that are bent don't.
zResult dropStrays(RvoGeomBcd* mesh, const MatchTemplate& reference, const Buffer<z8u>& isDoubtful,
                   Items<RvoBcdViewPoint> points, Buffer<z32s>& across) {
    constexpr z64s fewest = 100; // a hundredth of the vertices is a face
    constexpr z64f close = 0.001;
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const z64f step = RvoGeomBcd_Scale(mesh).z;
    MeshParts groups;
    Buffer<z32s> held; // for each group: by how many more neighbours than not
    TRY(groups.setUp(z32s(vertices.count)));
    TRY(held.allocate(vertices.count));
    const auto eachEdge = [&](auto&& use) {
        for (const RvoBcdFacet& f : facetsOf(mesh)) {
            if (!isValid(f, z32s(points.count))) continue;
            for (const auto [a, b] : {zPoint32s{f.a, f.b}, {f.b, f.c}, {f.c, f.a}})
                if (isDoubtful[a] || isDoubtful[b]) use(a, b);
        }
    };
    eachEdge([&](z32s a, z32s b) {
        if (isDoubtful[a] && isDoubtful[b]) groups.join({a, b, b});
    });
    groups.count();
    eachEdge([&](z32s a, z32s b) {
        if ((isDoubtful[a] && isDoubtful[b]) || points[a].State < 0 || points[b].State < 0) return;
        const z64f apart = lengthBetween(vertices[a], vertices[b]) + close * reference.size;
        const bool isHeld = std::abs(z64f(points[a].Value) - points[b].Value) * step < apart;
        held[groups.rootOf(isDoubtful[a] ? a : b)] += isHeld ? 1 : -1;
    });
    for (z32s i = 0; i < points.count; ++i) {
        if (!isDoubtful[i]) continue;
        const z32s root = groups.rootOf(i);
        if (held[root] > 0 || groups.sizeOf(root) * fewest > points.count) continue;
        points[i].Value = 0;
        points[i].State = across[i] = -1;
    }
    return 1;
}

// Jaws, posts and wires lie beside the part or above it, and don't grow out of it as burrs do. Neither do
// single points beside all their neighbours.
class OtherThings {
public:
    Buffer<z8u> isFar, isBeside; // of the template; the latter: no face lies across from it
    bool areAbove = false;       // some hid the part

    zResult leaveOut(RvoGeomBcd* mesh, const MatchTemplate& reference, Items<RvoBcdViewPoint> points,
                     Buffer<z32s>& across) {
        const bool isJoined = verticesOf(mesh).count < 2 * facetsOf(mesh).count;
        if (!isJoined || std::count(isFar.begin(), isFar.end(), 1) == 0) return 1;
        TRY(findGroups(mesh, points));
        constexpr z64f mostAside = 0.05; // of the template's size; parts that are too large lie nearer
        constexpr z32s fewest = 4;
        const z64s known = std::ranges::count_if(points, [](const auto& point) { return point.State > 0; });
        for (z32s i = 0; i < points.count; ++i) {
            if (!isFar[i]) continue;
            const z32s root = parts_.rootOf(i), size = parts_.sizeOf(root);
            if (2 * size > known) continue; // that is the part
            const Group& group = groups_[root];
            const bool isLoose = group.held + group.steep == 0, isAside = 2 * group.beside > size;
            const bool isOther = (isLoose || isAside) && group.farthest > mostAside * reference.size;
            if (!isOther && !(size < fewest && group.held == 0)) continue;
            areAbove |= isOther && !isAside && size >= fewest;
            points[i].Value = 0;
            points[i].State = across[i] = -1;
        }
        return 1;
    }

private:
    struct Group {
        z32s held = 0, steep = 0; // edges that join it to the part
        z32s beside = 0;
        z64f farthest = 0;
    };

    // Far points that hang together.
    zResult findGroups(RvoGeomBcd* mesh, Items<RvoBcdViewPoint> points) {
        constexpr z64f steep = 0.5;
        const Items<zPoint3d32f> vertices = verticesOf(mesh);
        const z64f step = RvoGeomBcd_Scale(mesh).z;
        TRY(parts_.setUp(z32s(points.count)));
        TRY(groups_.allocate(points.count));
        const auto eachEdge = [&](auto&& use) {
            for (const RvoBcdFacet& f : facetsOf(mesh)) {
                if (!isValid(f, z32s(points.count))) continue;
                for (const auto [a, b] : {zPoint32s{f.a, f.b}, {f.b, f.c}, {f.c, f.a}})
                    if (isFar[a] || isFar[b]) use(a, b);
            }
        };
        eachEdge([&](z32s a, z32s b) {
            if (isFar[a] && isFar[b]) parts_.join({a, b, b});
        });
        parts_.count();
        eachEdge([&](z32s a, z32s b) {
            if ((isFar[a] && isFar[b]) || points[a].State < 0 || points[b].State < 0) return;
            Group& group = groups_[parts_.rootOf(isFar[a] ? a : b)];
            const z64f rise = std::abs(z64f(points[a].Value) - points[b].Value) * step;
            ++(rise > steep * lengthBetween(vertices[a], vertices[b]) ? group.steep : group.held);
        });
        for (z32s i = 0; i < points.count; ++i) {
            if (!isFar[i]) continue;
            Group& group = groups_[parts_.rootOf(i)];
            group.beside += isBeside[i];
            const z64f above = points[i].Value * step; // what lies below a face is the part, too deep
            group.farthest = std::max(group.farthest, isBeside[i] ? std::abs(above) : above);
        }
        return 1;
    }

    MeshParts parts_;
    Buffer<Group> groups_;
};

// Whether a facet holds each point. Single ones are strays, but in clouds.
zResult findHeld(RvoGeomBcd* mesh, Buffer<z8u>& isHeld) {
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    const z64s count = verticesOf(mesh).count;
    TRY(isHeld.allocate(count));
    if (facets.count == 0) std::fill(isHeld.begin(), isHeld.end(), 1);
    for (const RvoBcdFacet& f : facets)
        if (isValid(f, z32s(count))) isHeld[f.a] = isHeld[f.b] = isHeld[f.c] = 1;
    return 1;
}

// Tells for each vertex the facet of the template that is nearest, or -1. Returns how many have one.
zResult measure(RvoGeomBcd* mesh, const MatchTemplate& reference, Buffer<z32s>& across, z64s* count,
                bool& areThingsAbove) {
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const auto normals = inUse<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh), z64u(vertices.count));
    const auto points = inUse<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh), z64u(normals.count));
    const z64f step = RvoGeomBcd_Scale(mesh).z, reach = reference.size / 3;
    constexpr z64f beside = 0.005; // of the template's size
    ScanTable table;
    TRY(table.find(mesh, reference.size));
    TRY(across.allocate(vertices.count));
    Buffer<z8u> doubts;
    TRY(doubts.allocate(vertices.count));
    OtherThings others;
    TRY(others.isFar.allocate(vertices.count));
    TRY(others.isBeside.allocate(vertices.count));
    Buffer<z8u> isHeld;
    TRY(findHeld(mesh, isHeld));
    const z64s bands = 12 * RvoJobQueue_ThreadCount(mesh->JobQueue); // some take longer, those at borders
    TRY(runInBands(mesh->JobQueue, bands, 0, points.count, [&](z64s begin, z64s end) -> zResult {
        PointBatch batch;
        for (z64s first = begin; first < end; first += batch.count) {
            batch.clear();
            for (z64s i = first; i < end && batch.add(toDouble(vertices[i]), toDouble(normals[i]));) ++i;
            reference.surface.find(batch, reach);
            for (z32s k = 0; k < batch.count; ++k) {
                const auto& [point, normal, nearest] = batch.members[k];
                z64f deviation = 0;
                const bool isKnown = isHeld[first + k] &&
                                     deviationOf(reference, point, nearest, &deviation) &&
                                     !(std::abs(deviation) > beside * reference.size && table.has(point));
                points[first + k].Value = isKnown ? roundInt32(deviation / step) : 0;
                points[first + k].State = isKnown ? 1 : -1;
                across[first + k] = isKnown ? nearest.facet : -1;
                doubts[first + k] = isKnown && hasNearerFace(reference, point, deviation);
                others.isFar[first + k] = isKnown && std::abs(deviation) > beside * reference.size;
                others.isBeside[first + k] = isKnown && isAside(point, nearest);
            }
        }
        return 1;
    }));
    if (std::count(doubts.begin(), doubts.end(), 1) > 0)
        TRY(dropStrays(mesh, reference, doubts, points, across));
    TRY(others.leaveOut(mesh, reference, points, across));
    areThingsAbove = others.areAbove;
    *count = std::count_if(across.begin(), across.end(), [](z32s facet) { return facet >= 0; });
    return 1;
}

zResult compare(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh, RvoElementItem* item) {
    MatchTemplate reference;
    TRY(reference.take(templateMesh));
    TRY(RvoGeomBcd_CheckVertexNormal(mesh));
    if (!(RvoGeomBcd_Scale(mesh).z > 0)) return RvoElementItem_SetProcessStatus(item, 1);
    Buffer<z32s> across;
    z64s count = 0;
    bool areThingsAbove = false;
    TRY(measure(mesh, reference, across, &count, areThingsAbove));
    if (count == 0) return RvoElementItem_SetProcessStatus(item, 1);

    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    const auto records = inUse<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh), z64u(facets.count));
    TRY(runInBands(mesh->JobQueue, records.count, [&](z64s i) {
        records[i].Index = isValid(facets[i], z32s(across.size())) ? across[facets[i].a] : -1;
    }));
    constexpr z32s usualRings = 3;
    const z32s rings = matchingItem::filledRings.of(item);
    TRY(RvoGeomBcd_MeshDeviation(mesh, rings > 0 ? std::min(rings, 100) : usualRings));
    TRY(RvoGeomBcd_VertexDeviationRange(mesh));
    TRY(RvoGeomBcd_SetViewImageMode(mesh, RvoBcdImageMode_Values));
    TRY(RvoElementItem_SetDeviation(item, RvoGeomBcd_StandardDeviation(mesh)));
    TRY(RvoElementItem_SetEditItemValue(item, editSlotDeviation, RvoEditSlot_Reserved));
    TRY(RvoGeomBcd_AddDeviationStatics(mesh, item));
    TRY(RvoElementItem_SetMeasureStatus(item, 1));
    if (RvoGlobalParams* const params = messagesOf(mesh, item); params && areThingsAbove)
        TRY(RvoGlobalParams_SetErrorMessage(
            params, RvoMessageKind_Warning,
            "Something lies above the part, apart from it. It doesn't count as a deviation."));
    return RvoGeomBcd_SetActiveElement(mesh, item);
}

}

zResult RvoMeshDifference_Run(RvoMeshDifference* tool, RvoGeomBcd* mesh, RvoGeomBcd* templateMesh,
                              RvoElementItem* item) {
    CHECK(tool);
    if (!mesh || !templateMesh || !item) return 0;
    tool->templateMesh = templateMesh;
    return compare(mesh, templateMesh, item);
}

zResult RvoMeshDifference_Apply(RvoMeshDifference* tool, RvoGeomBcd* mesh, RvoGeomBcd* templateMesh,
                                z32s command) {
    CHECK(tool);
    return RvoGeomMesh_ApplyDifferenceMap(mesh, templateMesh, command);
}

zResult RvoGeomMesh_RunDifferenceMap(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh, RvoElementItem* item) {
    return mesh && templateMesh && item ? compare(mesh, templateMesh, item) : 0;
}

zResult RvoGeomMesh_ApplyDifferenceMap(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh, z32s command) {
    return withMatchItem(mesh, templateMesh, command, compare);
}
