// Finds the nearest point on the facets of a mesh: a tree of boxes around them.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoGeomTransform.h"

struct RvoGeomBcd;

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
    bool empty() const { return triangles_.empty(); }

    // Only facets count whose normal is within 60 degrees of `normal`, or all when it is zero. False when
    // there is none nearer than the limit. `place` is that of an earlier search, or -1.
    bool find(zPoint3d64f p, zPoint3d64f normal, z64f limit, z32s place, NearestPoint* nearest) const;
    // Whether the point lies outside (1) or inside (-1) of the surface about the point that was found for it;
    // 0 when it is beyond the border of an open surface.
    z32s sideOf(zPoint3d64f p, const NearestPoint& nearest) const;

private:
    struct Triangle {
        zPoint3d32f a, b, c, normal;
        z32s facet;
    };
    struct Node {
        zPoint3d32f low, high;
        z32s first; // triangle, or the first of two nodes
        z32s count; // 0 for a node with others below it
    };

    template <class Visit> void eachAt(zPoint3d64f p, Visit&& visit) const;
    void measure(Node& node, z32s first, z32s count) const;
    void divide(Node& node, z32s halves); // two nodes whose triangles are counted already

    Buffer<Triangle> triangles_;
    Buffer<Node> nodes_;
};
