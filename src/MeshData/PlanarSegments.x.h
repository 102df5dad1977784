// The planes that a mesh consists of, as far as facets hang together.
//
//     PlanarSegments planes;
//     TRY(planes.find(mesh, [&](z64s facet, zPoint3d64f normal) { return isOfInterest; }));
//     planes.segments[0]       // the one with the most facets
//     planes.segmentOf(facet)  // or none
//
// Steps, edges, and surfaces that are curved as a whole separate planes or belong to none; noise doesn't
// matter up to about a fifth of the distance between vertices.
#pragma once

#include "MeshData/VertexFacets.x.h"

struct MeshPlane {
    zPoint3d64f centre = {}; // mm
    zPoint3d64f normal = {}; // to the side that the facets face

    z64f above(zPoint3d64f point) const { return dot(normal, point - centre); }
};

struct PlanarSegment {
    MeshPlane plane;
    z64f area = 0; // without its border, mm2
    z32s facetCount = 0;
};

class PlanarSegments {
public:
    static constexpr z32s none = -1;

    // The mesh must have data. Leaves out what has less than that share of the largest segment's facets, or
    // a 400th of all.
    template <class Test> zResult find(RvoGeomBcd* mesh, Test&& isUsed, z64f leastShare = 0.025) {
        TRY(setUp(mesh));
        for (z64s i = 0; i < labels_.size(); ++i)
            if (isValid(facets_[i], z32s(vertices_.count)) && isUsed(i, toDouble(normals_[i])))
                labels_[i] = none;
        return search(leastShare);
    }
    z32s segmentOf(z64s facet) const { return std::max(labels_[facet], none); }
    // Not near the border, where other surfaces may have a share in a facet.
    bool isInside(z64s facet) const { return labels_[facet] >= 0 && !isBorder_[facet]; }
    z64f noise() const { return noise_; } // of the vertices along their normals, mm

    Buffer<PlanarSegment> segments;

private:
    static constexpr z32s unused = -2;
    struct Flatness;
    static const Flatness bowed, flat;

    zResult setUp(RvoGeomBcd* mesh);
    zResult smoothPoints(Items<zPoint3d32f> vertexNormals);
    zResult search(z64f leastShare);
    zResult grow(z32s seed, const Flatness& flatness);
    zResult collect(z32s seed, MeshPlane& plane, z64f bow, bool refines);
    bool fit(MeshPlane& plane) const;
    bool isRounding(const MeshPlane& plane) const;
    bool isCurved(const MeshPlane& plane, z64f leastTurn, z32s terms) const;
    zResult findOpenShare(const MeshPlane& plane, z64f& share);
    zResult takeBorder(PlanarSegment& segment);
    zResult sortSegments(z64f leastShare);

    Items<zPoint3d32f> vertices_;
    Items<RvoBcdFacet> facets_;
    VertexFacets around_;
    Buffer<zPoint3d32f> normals_, middles_; // of the facets; smooth
    Buffer<z32f> areas_;
    Buffer<z32f> flatness_; // the least cosine between the normals of a facet and its corners
    Buffer<z32s> labels_;
    Buffer<z8u> isBorder_;
    Buffer<z8u> isOnBorder_;             // vertices where the mesh ends
    Buffer<z8u> tries_;                  // to grow a plane over the facet
    Buffer<z32s> visits_, cornerVisits_; // the last collection that came by
    z32s visit_ = 0;
    Buffer<z32s> region_;
    z64s searched_ = 0; // facets
    z64f noise_ = 0;
};
