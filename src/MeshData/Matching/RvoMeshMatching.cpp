#include "MeshData/Matching/RvoMeshMatching.h"

#include "InfoManage/Items/MatchingItem.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "MeshData/Matching/EdgeFit.x.h"
#include "MeshData/Matching/MeshMatch.x.h"
#include "MeshData/Matching/PartCheck.x.h"
#include "MeshData/RvoGeomBcd.x.h"
#include "MeshData/View/RvoGeomBcdView.h"
#include "Platform/Accessors.h"

struct RvoMeshMatching : zObject {
    RvoGeomBcd* templateMesh = nullptr; // the host's; runs don't need it
};
DEFINE_CLASS(RvoMeshMatching)

zResult RvoMeshMatching_Construct(RvoMeshMatching** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}

DEFINE_SETTER(RvoMeshMatching, Template, RvoGeomBcd*, templateMesh);

namespace {

// Every n-th vertex with its normal.
zResult takePoints(RvoGeomBcd* mesh, z32s stepMode, Buffer<SurfacePoint>& points) {
    TRY(RvoGeomBcd_CheckVertexNormal(mesh));
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const auto normals = inUse<zPoint3d32f>(RvoGeomBcd_VertexNormal(mesh), z64u(vertices.count));
    constexpr z64s mostPoints = 120000;
    const z64s step = stepMode >= 1 && stepMode <= 8 ? z64s(1) << (stepMode - 1)
                                                     : std::clamp<z64s>(vertices.count / mostPoints, 1, 128);
    TRY(points.reserve(normals.count / step + 1));
    for (z64s i = 0; i < normals.count; i += step)
        if (dot(toDouble(normals[i]), toDouble(normals[i])) > 0.5)
            TRY(points.append({vertices[i], normals[i]}));
    return 1;
}

// The fit finds outliers by itself. An item can ask for more than the usual share to be left out.
z64f excludedShare(RvoElementItem* item) {
    constexpr z64f most = 40; // what is left has to determine a pose
    const z64f percent = matchingItem::outliers.of(item);
    return percent > matchingItem::usualOutliers ? std::min(percent, most) / 100 : 0;
}

struct Match {
    RvoTransform3D moved = unitTransform;
    SurfaceFitResult fit{.isFitted = true};
    bool isFound = true;
    bool isAmbiguous = false; // another pose fits as well
};

zResult tryMatch(RvoGeomBcd* mesh, const ScanTable& table, RvoGeomBcd* templateMesh,
                 const MatchTemplate& reference, RvoElementItem* item, Match& match) {
    const bool searches = matchingItem::searches.of(item) != 0;
    const z32s rounds = matchingItem::rounds.of(item);
    auto& [moved, fit, isFound, isAmbiguous] = match = {};
    if (searches) {
        FoundPose found;
        TRY(findPose(mesh->JobQueue, mesh, table, templateMesh, reference.surface, found, isFound));
        moved = found.moved;
        isAmbiguous = found.isAmbiguous;
    }
    if (!isFound) return 1;
    if (searches && rounds == 0) return isLikeTemplate(mesh, table, templateMesh, reference, moved, isFound);
    Buffer<SurfacePoint> points;
    TRY(takePoints(mesh, matchingItem::stepMode.of(item), points));
    TRY(table.removeFrom(points));
    constexpr z64f near = 0.02, far = 0.15; // of the template's size
    SurfaceFitSettings settings = {.size = reference.size,
                                   .reach = (searches ? near : far) * reference.size,
                                   .rounds = rounds > 0 ? rounds : 100,
                                   .leavesLoose = true,
                                   .excluded = excludedShare(item)};
    TRY(fitToSurface(mesh->JobQueue, reference.surface, points, settings, moved, fit));
    if (fit.isFitted && fit.open.loose > 0) {
        SurfaceFitSettings ofEdges = settings;
        ofEdges.reach = far * reference.size;
        bool isAtEdges = false;
        TRY(fitToEdges(mesh, table, reference.surface, ofEdges, moved, fit, isAtEdges));
        const z32s open = fit.open.count;
        settings.leavesLoose = false;
        if (isAtEdges) settings.reach = near * reference.size;
        const RvoTransform3D before = moved;
        const StepEquations::Open loose = fit.open;
        TRY(fitToSurface(mesh->JobQueue, reference.surface, points, settings, moved, fit));
        if (!fit.isHeld) {
            moved = before;
            settings.fixed = &loose;
            TRY(fitToSurface(mesh->JobQueue, reference.surface, points, settings, moved, fit));
            fit.open.count = loose.loose;
        }
        if (isAtEdges) fit.open.count = open;
    }
    constexpr z64f leastShare = 0.5, worst = 0.02; // another part may share a corner with the template
    isFound = fit.isFitted && fit.share >= leastShare && fit.deviation <= worst * reference.size;
    if (isFound) TRY(isLikeTemplate(mesh, table, templateMesh, reference, moved, isFound));
    return 1;
}

// Without the table, which may pass for a face of the part. But what looks like one may be the part itself.
zResult findMatch(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh, const MatchTemplate& reference,
                  RvoElementItem* item, Match& found) {
    ScanTable table;
    TRY(table.find(mesh, reference.size));
    TRY(tryMatch(mesh, table, templateMesh, reference, item, found));
    return !found.isFound && table.isFound() ? tryMatch(mesh, {}, templateMesh, reference, item, found) : 1;
}

zResult match(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh, RvoElementItem* item) {
    MatchTemplate reference;
    TRY(reference.take(templateMesh));
    Match found;
    TRY(findMatch(mesh, templateMesh, reference, item, found));
    TRY(RvoGeomBcd_SetViewImageMode(mesh, 0));
    if (!found.isFound) return endWithoutMatch(mesh, reference, item);
    TRY(storeMatch(mesh, item, found.moved, found.fit.deviation));
    if (found.isAmbiguous) TRY(warnOfOtherPoses(mesh, item));
    RvoGlobalParams* const params = messagesOf(mesh, item);
    if (found.fit.open.count == 0 || !params) return 1;
    return RvoGlobalParams_SetErrorMessage(
        params, RvoMessageKind_Warning,
        "The part can slide or turn on its template: %d of 6 directions are not measured.",
        found.fit.open.count);
}

}

zResult RvoMeshMatching_Run(RvoMeshMatching* tool, RvoGeomBcd* mesh, RvoGeomBcd* templateMesh,
                            RvoElementItem* item) {
    CHECK(tool);
    if (!mesh || !templateMesh || !item) return 0;
    tool->templateMesh = templateMesh;
    return match(mesh, templateMesh, item);
}

zResult RvoMeshMatching_Apply(RvoMeshMatching* tool, RvoGeomBcd* mesh, RvoGeomBcd* templateMesh,
                              z32s command) {
    CHECK(tool);
    return withMatchItem(mesh, templateMesh, command,
                         [=](auto... given) { return RvoMeshMatching_Run(tool, given...); });
}

zResult RvoGeomMesh_RunFineMatching(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh, RvoElementItem* item) {
    return mesh && templateMesh && item ? match(mesh, templateMesh, item) : 0;
}

zResult RvoGeomMesh_ApplyFineMatching(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh, z32s command) {
    return withMatchItem(mesh, templateMesh, command, match);
}
