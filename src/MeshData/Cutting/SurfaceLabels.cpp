// Connected surfaces by labels, in steps that hosts can run one by one: the parts of a mesh, and what of it
// faces the view and what faces away. Labels are numbers of facets.
#include "MeshData/Cutting/RvoBcdCut.h"
#include "MeshData/HeightMaps/RvoGeomBcdProjection.h"
#include "MeshData/MeshParts.x.h"
#include "Utilities/Geometry/PlaneVector.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

// A mesh with one kind of records for its vertices: both keep labels in State.
template <class Vertex> struct Labelled {
    Labelled(RvoGeomBcd* mesh, zArray1* vertexRecords)
        : facets(facetsOf(mesh)),
          records(inUse<RvoBcdFacetDev>(RvoGeomBcd_FacetDev(mesh), z64u(facets.count))),
          vertices(inUse<Vertex>(vertexRecords, mesh->Core->VertexCount)) {
        facets.count = records.count;
    }

    bool hasCorners(z64s facet) const { return isValid(facets[facet], z32s(vertices.count)); }
    void raiseCorners(z64s facet, z32s label) const {
        for (const auto corner : facetCorners) {
            auto& state = vertices[facets[facet].*corner].State;
            state = std::max(state, label);
        }
    }

    // Facets that hang together get the highest label among them and their corners.
    template <class Test> zResult spread(Test&& takesPart) const {
        MeshParts parts;
        Buffer<z32s> labels;
        TRY(parts.setUp(z32s(vertices.count)));
        TRY(labels.allocate(vertices.count));
        std::fill(labels.begin(), labels.end(), std::numeric_limits<z32s>::min());
        const auto forEachPart = [&](auto&& work) {
            for (z64s i = 0; i < facets.count; ++i)
                if (hasCorners(i) && takesPart(i)) work(i);
        };
        forEachPart([&](z64s i) { parts.join(facets[i]); });
        forEachPart([&](z64s i) {
            z32s& label = labels[parts.rootOf(facets[i].a)];
            label = std::max(label, z32s(records[i].State));
            for (const auto corner : facetCorners) label = std::max(label, vertices[facets[i].*corner].State);
        });
        forEachPart([&](z64s i) {
            const z32s label = labels[parts.rootOf(facets[i].a)];
            records[i].State = z32u(label);
            for (const auto corner : facetCorners) vertices[facets[i].*corner].State = label;
        });
        return 1;
    }
    void countVertices(z32s RvoBcdFacetDev::*counter) const {
        for (const Vertex& vertex : vertices)
            if (vertex.State >= 0 && vertex.State < records.count) ++(records[vertex.State].*counter);
    }

    Items<RvoBcdFacet> facets;
    Items<RvoBcdFacetDev> records;
    Items<Vertex> vertices;
};

Labelled<RvoBcdViewPoint> partsOf(RvoGeomBcd* mesh) { return {mesh, RvoGeomBcd_ViewPoint(mesh)}; }

// Corners on the outline belong to a surface on either side: their own normals and labels can't tell which.
struct LabelledSides : Labelled<RvoBcdVertexRecord> {
    LabelledSides(RvoGeomBcd* mesh) : Labelled(mesh, mesh->VertexMap) {}

    ViewSide sideOf(z64s facet) const {
        constexpr z64f edgeOn = 1e-5; // a sine: the facet is seen as a line
        const auto placeOf = [&](z32s vertex) { return zPoint64f{vertices[vertex].X, vertices[vertex].Y}; };
        const zPoint64f a = placeOf(facets[facet].a), toB = placeOf(facets[facet].b) - a,
                        toC = placeOf(facets[facet].c) - a;
        const z64f area = cross(toB, toC);
        if (!(std::abs(area) > edgeOn * lengthOf(toB) * lengthOf(toC))) return ViewSide::None;
        return area > 0 ? ViewSide::Upper : ViewSide::Lower;
    }
    template <class Work> void forEachLabelled(Work&& work) const {
        for (z64s i = 0; i < facets.count; ++i)
            if (hasCorners(i) && z32s(records[i].State) >= 0) work(i, sideOf(i));
    }
};

}

// ---- parts

zResult RvoGeomMesh_ResetVertexMask(RvoGeomBcd* mesh, z32s label, z32s value) {
    CHECK(mesh);
    for (RvoBcdViewPoint& vertex : partsOf(mesh).vertices) {
        vertex.State = label;
        vertex.Value = value;
    }
    return 1;
}

zResult RvoGeomMesh_SetContinuousVertexMask(RvoGeomBcd* mesh) {
    CHECK(mesh);
    const auto parts = partsOf(mesh);
    for (z64s i = 0; i < parts.facets.count; ++i) {
        parts.records[i].Value = 0;
        if (!isValid(parts.facets[i], RvoGeomBcd_VertexCount(mesh))) {
            parts.facets[i] = {};
        } else if (parts.hasCorners(i)) {
            parts.records[i].State = z32u(i);
            parts.raiseCorners(i, z32s(i));
        }
    }
    return 1;
}

zResult RvoGeomMesh_DyeSurface(RvoGeomBcd* mesh) {
    CHECK(mesh);
    const auto parts = partsOf(mesh);
    return parts.spread([&](z64s i) {
        const z32s value = parts.records[i].Value;
        return value >= 0 && std::ranges::all_of(facetCorners, [&](auto corner) {
                   return parts.vertices[parts.facets[i].*corner].Value == value;
               });
    });
}

zResult RvoGeomMesh_SegmentAfterSurfaceSize(RvoGeomBcd* mesh) {
    CHECK(mesh);
    partsOf(mesh).countVertices(&RvoBcdFacetDev::Value);
    return 1;
}

zResult RvoGeomMesh_EliminateLittelSurface(RvoGeomBcd* mesh, z64f share) {
    CHECK(mesh);
    const auto parts = partsOf(mesh);
    z32s most = 0, largest = -1;
    for (z64s i = 0; i < parts.facets.count; ++i) {
        if (parts.records[i].Value <= most || z64u(parts.facets[i].a) >= z64u(parts.vertices.count)) continue;
        most = parts.records[i].Value;
        largest = parts.vertices[parts.facets[i].a].State;
    }
    if (largest < 0) return 1;
    const z64f least = std::round(most * share);
    const auto isSmall = [&](z32s label) {
        return label != largest && label >= 0 && label < parts.records.count &&
               parts.records[label].Value < least;
    };
    for (z64s i = 0; i < parts.facets.count; ++i)
        if (parts.hasCorners(i) && std::ranges::any_of(facetCorners, [&](auto corner) {
                return isSmall(parts.vertices[parts.facets[i].*corner].State);
            }))
            remove(parts.facets[i]);
    return 1;
}

// ---- sides

zResult RvoGeomMesh_SetVertexMapAffineSurface(RvoGeomBcd* mesh, void*) {
    CHECK(mesh);
    if (!hasData(*mesh->Core)) return 1;
    const zPoint3d64f scale = mesh->HeightMapScale;
    if (!(scale.x > 0 && scale.y > 0 && scale.z > 0)) return 0;
    TRY(RvoGeomBcd_DeleteVertexMap(mesh));
    TRY(RvoGeomBcd_InitVertexMap(mesh));
    return RvoGeomBcd_SetVertexMapViewScale(mesh, &scale);
}

zResult RvoGeomMesh_SegmentVertexMapProjectSurface(RvoGeomBcd* mesh) {
    CHECK(mesh);
    if (!hasData(*mesh->Core)) return 1;
    TRY(RvoGeomBcd_CheckVertexNormal(mesh));
    TRY(RvoGeomMesh_SetVertexMapAffineSurface(mesh, nullptr));
    if (!mesh->ProjectionSegmentMode) return 1;
    TRY(RvoGeomMesh_SetProjectionVertexMapMask(mesh));
    TRY(RvoGeomMesh_DyeVertexMapProjectionSurface(mesh));
    TRY(RvoGeomMesh_SegmentVertexMapSurfaceSize(mesh));
    return RvoGeomMesh_EliminateVertexMapSurface(mesh);
}

zResult RvoGeomMesh_SetProjectionVertexMapMask(RvoGeomBcd* mesh) {
    CHECK(mesh);
    const LabelledSides sides(mesh);
    for (z64s i = 0; i < sides.facets.count; ++i) {
        sides.records[i].Index = 0;
        if (!sides.hasCorners(i)) continue;
        const z32s label = sides.sideOf(i) != ViewSide::None ? z32s(i) : -1;
        sides.records[i].State = z32u(label);
        sides.raiseCorners(i, label);
    }
    return 1;
}

zResult RvoGeomMesh_DyeVertexMapProjectionSurface(RvoGeomBcd* mesh) {
    CHECK(mesh);
    const LabelledSides sides(mesh);
    SideParts parts;
    Buffer<z32s> labels;
    TRY(parts.setUp(z32s(sides.vertices.count)));
    TRY(labels.allocate(2 * sides.vertices.count));
    sides.forEachLabelled([&](z64s i, ViewSide side) { parts.join(sides.facets[i], side); });
    sides.forEachLabelled([&](z64s i, ViewSide side) {
        z32s& label = labels[parts.rootOf(sides.facets[i], side)];
        label = std::max(label, z32s(sides.records[i].State));
    });
    sides.forEachLabelled([&](z64s i, ViewSide side) {
        const z32s label = labels[parts.rootOf(sides.facets[i], side)];
        sides.records[i].State = z32u(label);
        sides.raiseCorners(i, label);
    });
    return 1;
}

zResult RvoGeomMesh_SegmentVertexMapSurfaceSize(RvoGeomBcd* mesh) {
    CHECK(mesh);
    const LabelledSides sides(mesh);
    SideParts parts;
    TRY(parts.setUp(z32s(sides.vertices.count)));
    sides.forEachLabelled([&](z64s i, ViewSide side) { parts.join(sides.facets[i], side); });
    parts.count();
    sides.forEachLabelled([&](z64s i, ViewSide side) {
        const z32u label = sides.records[i].State;
        if (label < z64u(sides.records.count))
            sides.records[label].Index = parts.sizeOf(parts.rootOf(sides.facets[i], side));
    });
    return 1;
}

zResult RvoGeomMesh_EliminateVertexMapSurface(RvoGeomBcd* mesh) {
    CHECK(mesh);
    constexpr z32u neither = 0, upper = 1, lower = 2;
    const LabelledSides sides(mesh);
    struct Surface {
        z32s size = 0, label = -1;
    } above, below;
    sides.forEachLabelled([&](z64s i, ViewSide side) {
        Surface& largest = side == ViewSide::Upper ? above : below;
        if (sides.records[i].Index > largest.size) largest = {sides.records[i].Index, z32s(i)};
    });
    for (z64s i = 0; i < sides.facets.count; ++i) {
        if (!sides.hasCorners(i)) continue;
        z32u& state = sides.records[i].State;
        state = z32s(state) < 0              ? neither
                : z32s(state) == above.label ? upper
                : z32s(state) == below.label ? lower
                                             : neither;
    }
    return 1;
}
