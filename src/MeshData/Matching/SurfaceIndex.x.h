// Finds the nearest point on the facets of a mesh.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoGeomTransform.h"

struct RvoGeomBcd;
struct RvoJobQueue;

struct NearestPoint {
    zPoint3d64f point;
    zPoint3d64f normal; // of the facet, of length 1
    z64f squaredDistance;
    z32s facet;
    z32s place; // where the next search for about the same point begins
};

class SurfaceIndex {
public:
    // Facets without an area are left out. The index keeps what it needs of the mesh.
    zResult build(RvoGeomBcd* mesh);
    bool empty() const { return facets_.empty(); }

    // Only facets count whose normal is within 60 degrees of `normal`, or all when it is zero. False when
    // there is none nearer than the limit. `place` is that of an earlier search, or -1.
    bool find(zPoint3d64f p, zPoint3d64f normal, z64f limit, z32s place, NearestPoint* nearest) const;
    // Whether the point lies outside (1) or inside (-1) of the surface about the point that was found for it;
    // 0 when it is beyond the border of an open surface.
    z32s sideOf(zPoint3d64f p, const NearestPoint& nearest) const;

private:
    static constexpr z32s lanes = 8, mostLevels = 12;
    struct Facet {
        z32s a, b, c, number;
        zPoint3d32f normal;
    };
    struct Triangle {
        zPoint3d64f a, b, c, normal;
    };
    using Lanes [[gnu::vector_size(lanes * sizeof(z32f)), gnu::aligned(sizeof(z32f))]] = z32f;
    struct Box {
        static constexpr z32f far = std::numeric_limits<z32f>::infinity();
        z32f low[3] = {far, far, far}, high[3] = {-far, -far, -far};
    };
    struct Boxes { // around eight triangles, or around eight such groups; missing ones are endlessly far away
        Lanes low[3], high[3];
    };

    zResult sortFacets(RvoGeomBcd* mesh);
    zResult makeBoxes(RvoJobQueue* queue);
    Box boxBelow(z32s level, z64s index) const; // a triangle's, or that of a group
    template <class Look> void eachNear(zPoint3d64f p, const z64f& squaredLimit, Look&& look) const;
    template <class Visit> void eachAt(zPoint3d64f p, Visit&& visit) const;

    Triangle triangleOf(const Facet& facet) const;

    Buffer<zPoint3d32f> points_;
    Buffer<Facet> facets_; // those that lie close together follow each other
    Buffer<Boxes> boxes_;  // from those around triangles to the one around all
    z64s levels_[mostLevels] = {};
    z32s levelCount_ = 0;
    z64f extent_ = 0; // the mesh's diagonal
};
