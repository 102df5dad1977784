// A wavy surface of a million facets or so for benchmarks.
#pragma once

#include "MeshData/RvoGeomBcd.h"
#include "Platform/Class.h"

#include <cmath>

// Two facets for each cell of a grid of points 0.1 mm apart.
inline Owned<RvoGeomBcd> waveMesh(z32s columns, z32s rows) {
    RvoGeomBcdSettings settings;
    settings.vertexCount = columns * rows;
    settings.facetCount = 2 * (columns - 1) * (rows - 1);
    settings.sortMode = 1;
    Owned<RvoGeomBcd> mesh;
    RvoGeomBcd_Construct(mesh.out(), settings, nullptr);
    const Items<zPoint3d32f> vertices = itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(mesh));
    RvoBcdFacet* facet = itemsOf<RvoBcdFacet>(RvoGeomBcd_Facet(mesh)).data;
    for (z32s y = 0; y < rows; ++y)
        for (z32s x = 0; x < columns; ++x) {
            const z32s i = y * columns + x;
            vertices[i] = {x * 0.1f, y * 0.1f, z32f(5 * std::sin(x * 0.01) * std::cos(y * 0.013))};
            if (x + 1 == columns || y + 1 == rows) continue;
            *facet++ = {i, i + 1, i + columns + 1};
            *facet++ = {i, i + columns + 1, i + columns};
        }
    RvoGeomBcd_SetVertexCount(mesh, settings.vertexCount);
    RvoGeomBcd_SetFacetCount(mesh, settings.facetCount);
    return mesh;
}
