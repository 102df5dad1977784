#include "MeshData/RvoBcdCut.h"

#include "InfoManage/Items/RegionItem.h"
#include "InfoManage/Items/SurfaceItem.h"
#include "MeshData/Elements/RvoGeomBcdAdders.x.h"
#include "MeshData/MeshParts.x.h"
#include "MeshData/View/RvoGeomBcdView.h"

#include <cmath>

namespace {

void remove(RvoBcdFacet& facet) { facet.b = facet.c = facet.a; }

// ---- shapes

// The vertices as the item sees them.
zResult toLocal(RvoGeomBcd* mesh, const RvoTransform3D& frame, Buffer<zPoint3d32f>& local) {
    TRY(RvoGeomBcd_SetViewTransform(mesh, frame));
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    TRY(local.allocate(vertices.count));
    for (z64s i = 0; i < vertices.count; ++i) local[i] = toFloat(pointToInner(frame, toDouble(vertices[i])));
    return 1;
}

bool isInside(z32s shape, zPoint3d32f half, zPoint3d32f p) {
    if (shape == RvoItemType_Circle || shape == RvoItemType_Ellipse) {
        const z64f x = p.x, y = half.y > 0 ? z64f(p.y) * half.x / half.y : p.y;
        return std::hypot(x, y) <= half.x;
    }
    const bool isAbove = std::abs(p.x) <= half.x && std::abs(p.y) <= half.y;
    return isAbove && (shape != RvoItemType_Region || std::abs(p.z) <= half.z);
}

// Facets on the outline stay in any case.
zResult cutShape(RvoGeomBcd* mesh, const RvoElementItem* shape, bool inside) {
    Buffer<zPoint3d32f> local;
    TRY(toLocal(mesh, RvoGeomCommon_Transform3d(shape->block.Coordinate), local));
    const zPoint3d32f half = toFloat(0.5 * shape->block.Dimension);
    for (RvoBcdFacet& facet : facetsOf(mesh)) {
        if (!isValid(facet, z32s(local.size()))) continue;
        bool goes = true;
        for (const auto corner : facetCorners)
            goes = goes && isInside(shape->block.Type, half, local[facet.*corner]) == inside;
        if (goes) remove(facet);
    }
    return 1;
}

zResult cutReferenced(RvoGeomBcd* mesh, RvoElementItem* item, z32s shape, z32s inside) {
    CHECK(mesh);
    CHECK(item);
    const RvoElementItem* const found = RvoElementItem_FirstReferenceItem(item, shape, 0);
    return found ? cutShape(mesh, found, inside != 0) : 0;
}

// ---- limits

// Keeps what lies above z = 0 of the local frame. Facets that cross the limit are trimmed: a corner below
// moves to where its line to the rest of the facet meets the limit.
class Trim {
public:
    Trim(RvoGeomBcd* mesh, const RvoTransform3D& frame)
        : frame_(frame), mesh_(mesh), facets_(facetsOf(mesh)) {}

    zResult run() {
        const Items<zPoint3d32f> vertices = verticesOf(mesh_);
        TRY(local_.allocate(vertices.count));
        TRY(isMoved_.allocate(vertices.count));
        for (z64s i = 0; i < vertices.count; ++i) local_[i] = pointToInner(frame_, toDouble(vertices[i]));
        for (RvoBcdFacet& facet : facets_)
            if (isValid(facet, z32s(local_.size())) && countBelow(facet) == 3) remove(facet);
        moveCorners(1);
        moveCorners(2);
        moveCorners(1); // what the pairs have left
        for (z64s i = 0; i < vertices.count; ++i)
            if (isMoved_[i]) vertices[i] = toFloat(pointToOuter(frame_, local_[i]));
        return 1;
    }

private:
    bool isBelow(z32s vertex) const { return local_[vertex].z < 0; }
    z32s countBelow(const RvoBcdFacet& facet) const {
        return isBelow(facet.a) + isBelow(facet.b) + isBelow(facet.c);
    }
    void moveCorners(z32s below) {
        for (const RvoBcdFacet& facet : facets_) {
            if (!isValid(facet, z32s(local_.size())) || countBelow(facet) != below) continue;
            zPoint3d64f above = {}; // the middle of the others
            for (const auto corner : facetCorners)
                if (!isBelow(facet.*corner)) above += 1.0 / (3 - below) * local_[facet.*corner];
            for (const auto corner : facetCorners)
                if (isBelow(facet.*corner)) moveUp(facet.*corner, above);
        }
    }
    void moveUp(z32s vertex, zPoint3d64f above) {
        zPoint3d64f& p = local_[vertex];
        p += p.z / (p.z - above.z) * (above - p);
        p.z = 0;
        isMoved_[vertex] = 1;
    }

    RvoTransform3D frame_;
    RvoGeomBcd* mesh_;
    Items<RvoBcdFacet> facets_;
    Buffer<zPoint3d64f> local_;
    Buffer<z8u> isMoved_;
};

// ---- by command

using Run = zResult (*)(RvoGeomBcd*, RvoElementItem*);
template <zResult (*cut)(RvoGeomBcd*, RvoElementItem*, z32s), z32s what>
zResult run(RvoGeomBcd* mesh, RvoElementItem* item) {
    return cut(mesh, item, what);
}
struct Cut {
    z32s command;
    Run run;
};
constexpr Cut cuts[] = {
    {RvoCommand_CutIsolated,
     [](RvoGeomBcd* mesh, RvoElementItem*) { return RvoGeomMesh_CutIsolatedSurface(mesh); }},
    {RvoCommand_CutCircle, run<RvoGeomMesh_CutSurfaceCircle, 1>},
    {RvoCommand_CutEllipse, run<RvoGeomMesh_CutSurfaceEllipse, 1>},
    {RvoCommand_CutRectangle, run<RvoGeomMesh_CutSurfaceRectangle, 1>},
    {RvoCommand_CropCircle, run<RvoGeomMesh_CutSurfaceCircle, 0>},
    {RvoCommand_CropEllipse, run<RvoGeomMesh_CutSurfaceEllipse, 0>},
    {RvoCommand_CropRectangle, run<RvoGeomMesh_CutSurfaceRectangle, 0>},
    {RvoCommand_CutInRegion, run<RvoGeomMesh_CutSurfaceRegion, 1>},
    {RvoCommand_CutOutsideRegion, run<RvoGeomMesh_CutSurfaceRegion, 0>},
    {RvoCommand_CutPaint, run<RvoGeomMesh_CutPaintingSurface, 1>},
    {RvoCommand_CropPaint, run<RvoGeomMesh_CutPaintingSurface, 0>},
    {RvoCommand_CutBelowPlane, RvoGeomMesh_CutSurfaceBelowPlane},
};

zResult finish(RvoGeomBcd* mesh) {
    TRY(RvoGeomBcd_Cleanup(mesh));
    TRY(RvoGeomBcd_SetRange(mesh));
    return RvoGeomBcd_ResetSurfaceBit(mesh, ~z32u(RvoBcdFlag_Marked));
}

// What a marked circle, ellipse or rectangle cuts or crops.
z32s commandFor(z32s command, const RvoGeomBcdMarking& marking) {
    if (marking.type < RvoItemType_Circle || marking.type > RvoItemType_Rectangle) return 0;
    return command + 1 + marking.type - RvoItemType_Circle;
}

}

zResult RvoGeomMesh_CutIsolatedSurface(RvoGeomBcd* mesh) {
    CHECK(mesh);
    if (!hasData(*mesh->Core)) return 1;
    const z32s vertexCount = RvoGeomBcd_VertexCount(mesh);
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    MeshParts parts;
    TRY(parts.setUp(vertexCount));
    for (const RvoBcdFacet& facet : facets)
        if (isValid(facet, vertexCount)) parts.join(facet);
    parts.count();
    z32s largest = 0;
    for (z32s i = 0; i < vertexCount; ++i) largest = std::max(largest, parts.sizeOf(i));
    const z64f least = std::round(0.02 * largest);
    for (RvoBcdFacet& facet : facets)
        if (isValid(facet, vertexCount) && parts.sizeOf(parts.rootOf(facet.a)) < least) remove(facet);
    return 1;
}

zResult RvoGeomMesh_CutSurfaceCircle(RvoGeomBcd* mesh, RvoElementItem* item, z32s inside) {
    return cutReferenced(mesh, item, RvoItemType_Circle, inside);
}
zResult RvoGeomMesh_CutSurfaceEllipse(RvoGeomBcd* mesh, RvoElementItem* item, z32s inside) {
    return cutReferenced(mesh, item, RvoItemType_Ellipse, inside);
}
zResult RvoGeomMesh_CutSurfaceRectangle(RvoGeomBcd* mesh, RvoElementItem* item, z32s inside) {
    return cutReferenced(mesh, item, RvoItemType_Rectangle, inside);
}
zResult RvoGeomMesh_CutSurfaceRegion(RvoGeomBcd* mesh, RvoElementItem* item, z32s inside) {
    CHECK(mesh);
    CHECK(item);
    if (item->block.Type == RvoItemType_Region) return cutShape(mesh, item, inside != 0);
    const RvoElementItem* const region = RvoElementItem_FirstReferenceItem(item, RvoItemType_Region, 0);
    return region ? cutShape(mesh, region, inside != 0) : 1;
}

zResult RvoGeomMesh_CutPaintingSurface(RvoGeomBcd* mesh, RvoElementItem*, z32s painted) {
    CHECK(mesh);
    if (!hasData(*mesh->Core)) return 1;
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    const auto records = inUse<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh), z64u(facets.count));
    const auto isPainted = [](const RvoBcdFacetDev& record) {
        return (record.State & RvoBcdFlag_Marked) != 0;
    };
    if (!painted && std::none_of(records.begin(), records.end(), isPainted)) return 0;
    for (z64s i = 0; i < records.count; ++i)
        if (isPainted(records[i]) == (painted != 0)) remove(facets[i]);
    return 1;
}

zResult RvoGeomMesh_SurfaceRegionAlignCut(RvoGeomBcd* mesh, RvoElementItem* item) {
    CHECK(mesh);
    CHECK(item);
    Buffer<zPoint3d32f> local;
    TRY(toLocal(mesh, RvoGeomCommon_Transform3d(item->block.Coordinate), local));
    const zPoint3d32f half = toFloat(0.5 * item->block.Dimension);
    for (RvoBcdFacet& facet : facetsOf(mesh)) {
        if (!isValid(facet, z32s(local.size()))) continue;
        const auto isBeyond = [&](z32f zPoint3d32f::*axis) {
            bool all = true;
            for (const auto corner : facetCorners)
                all = all && std::abs(local[facet.*corner].*axis) > half.*axis;
            return all;
        };
        if (isBeyond(&zPoint3d32f::x) || isBeyond(&zPoint3d32f::y) || isBeyond(&zPoint3d32f::z))
            remove(facet);
    }
    TRY(RvoGeomBcd_Cleanup(mesh));
    return RvoGeomBcd_SetVertexNormalState(mesh, 1);
}

zResult RvoGeomMesh_CutSurfaceBelowPlane(RvoGeomBcd* mesh, RvoElementItem* item) {
    CHECK(mesh);
    CHECK(item);
    if (!hasData(*mesh->Core)) return 1;
    const RvoElementItem* const plane = RvoElementItem_FirstReferenceItem(item, RvoItemType_Plane, 0);
    if (!plane) return 0;
    const RvoTransform3D frame = RvoGeomCommon_Transform3d(plane->block.Coordinate);
    TRY(RvoGeomBcd_SetViewTransform(mesh, frame));
    TRY(Trim(mesh, frame).run());
    return RvoGeomBcd_Cleanup(mesh);
}

zResult RvoGeomMesh_CutSurfaceZminZmax(RvoGeomBcd* mesh, z64f minimum, z64f maximum) {
    CHECK(mesh);
    if (!hasData(*mesh->Core)) return 1;
    if (!(minimum <= maximum)) return zFailure_BadArgument;
    TRY(Trim(mesh, transformOf({1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, minimum})).run());
    TRY(Trim(mesh, transformOf({1, 0, 0}, {0, -1, 0}, {0, 0, -1}, {0, 0, maximum})).run());
    return RvoGeomBcd_Cleanup(mesh);
}

zResult RvoGeomMesh_RunCutSurface(RvoGeomBcd* mesh, RvoElementItem* item) {
    if (!mesh || !item || !hasData(*mesh->Core)) return 1;
    const auto cut = std::ranges::find(cuts, z32s(item->block.Command), &Cut::command);
    const bool isDone = cut != std::end(cuts) && cut->run(mesh, item) == 1;
    TRY(finish(mesh));
    TRY(RvoElementItem_SetMeasureStatus(item, isDone));
    TRY(RvoElementItem_SetProcessStatus(item, 1));
    constexpr z32s withoutMarkings = 10;
    RvoGeomBcd_SetDrawMode(mesh, withoutMarkings);
    return 1;
}

zResult RvoGeomMesh_ApplyCutSurface(RvoGeomBcd* mesh, z32s command) {
    if (!mesh || !hasData(*mesh->Core)) return 1;
    RvoElementItem* cut = nullptr;
    bool hasPicked = false;
    if (command == RvoCommand_CutMark || command == RvoCommand_CropMark) {
        const Items<RvoBcdFacet> facets = facetsOf(mesh);
        for (const RvoGeomBcdMarking& marking : itemsOf<RvoGeomBcdMarking>(mesh->Marking.get())) {
            if (command == RvoCommand_CutMark && marking.type == RvoItemType_Point &&
                marking.facetIndex >= 0 && marking.facetIndex < facets.count) {
                remove(facets[marking.facetIndex]);
                hasPicked = true;
            }
            if (const z32s own = commandFor(command, marking))
                TRY(addCutSurface(mesh, &cut, nullptr, own, &marking));
        }
    } else if (command == RvoCommand_CutIsolated ||
               (command >= RvoCommand_CutInRegion && command <= RvoCommand_CutBelowPlane)) {
        TRY(addCutSurface(mesh, &cut, nullptr, command, nullptr));
    }
    if (hasPicked) {
        TRY(RvoGeomBcd_Cleanup(mesh));
        TRY(RvoGeomBcd_SetRange(mesh));
    } else if (cut) {
        TRY(RvoGeomMesh_RunCutSurface(mesh, cut));
    }
    return RvoGeomBcd_ClearMarking(mesh);
}

zResult RvoElement_RunCutMeshSurface(RvoGeomBcd* mesh, RvoElementItem* item) {
    if (!mesh || !item || !hasData(*mesh->Core)) return 1;
    RvoElementItem* const region = RvoElementItem_FirstReferenceItem(item, RvoItemType_Region, 0);
    const bool crops = region && regionItem::isUsed.of(region),
               dropsIsolated = surfaceItem::dropsIsolated.of(item);
    if (crops) TRY(RvoGeomMesh_CutSurfaceRegion(mesh, region, 0));
    if (dropsIsolated) TRY(RvoGeomMesh_CutIsolatedSurface(mesh));
    if (crops || dropsIsolated) TRY(finish(mesh));
    TRY(RvoElementItem_SetMeasureStatus(item, 1));
    return RvoElementItem_SetProcessStatus(item, 1);
}
