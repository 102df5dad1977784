// Some programs write each facet once for either side. Tools that compare neighbours need the sides apart.
#pragma once

#include "MeshData/VertexFacets.x.h"

class MeshSides {
public:
    // Leaves everything empty where no facet has a back.
    zResult separate(Items<zPoint3d32f> allVertices, Items<RvoBcdFacet> allFacets,
                     const VertexFacets& around);

    // As the mesh's, but the backs of sheets have vertices of their own. Those of bodies, whose surface faces
    // all ways, are left out, and so are single ones.
    Buffer<zPoint3d32f> vertices;
    Buffer<RvoBcdFacet> facets; // {}: left out
};
