// A mesh with a 30th of the vertices, each the mean of those around it: noise shrinks far more than what is
// left of the shape.
#pragma once

#include "MeshData/VertexFacets.x.h"

struct CoarseMesh {
    Buffer<zPoint3d32f> vertices;
    Buffer<RvoBcdFacet> facets;
    Buffer<z32s> sources;  // for each facet one of the fine mesh that lies there
    Buffer<z32s> vertexOf; // the coarse vertex of each fine one, or -1 where it has no facets

    zResult setUp(Items<zPoint3d32f> fineVertices, Items<RvoBcdFacet> fineFacets, const VertexFacets& around);

private:
    zResult makeFacets(Items<RvoBcdFacet> fineFacets);
};
