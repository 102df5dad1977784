// Meshes for tests.
#pragma once

#include "Library.h"

#include "MeshData/RvoGeomBcd.h"

template <class T> Items<T> items(zArray1* array) { return itemsOf<T>(array); }

inline Owned<RvoGeomBcd> emptyMesh(z32s vertices, z32s facets, z8u content = RvoBcdContent_FacetNormals) {
    RvoGeomBcdSettings settings;
    settings.vertexCount = vertices;
    settings.facetCount = facets;
    settings.DataInitMode = content;
    Owned<RvoGeomBcd> mesh;
    EXPECT_EQ(RvoGeomBcd_Construct(mesh.out(), settings, nullptr), 1);
    return mesh;
}

// The surface z = height(x, y) over a grid of points one apart, two facets for each cell, facing up.
template <class Height>
Owned<RvoGeomBcd> gridMesh(z32s columns, z32s rows, Height&& height, z8u content = RvoBcdContent_FacetNormals,
                           z8u sortMode = 0) {
    const z32s vertices = columns * rows, facets = 2 * (columns - 1) * (rows - 1);
    Owned<RvoGeomBcd> mesh = emptyMesh(vertices, facets, content);
    RvoGeomBcd_SetSortMode(mesh, sortMode);
    zPoint3d32f* vertex = items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh)).data;
    RvoBcdFacet* facet = items<RvoBcdFacet>(RvoGeomBcd_Facet(mesh)).data;
    for (z32s y = 0; y < rows; ++y)
        for (z32s x = 0; x < columns; ++x) {
            *vertex++ = {z32f(x), z32f(y), z32f(height(x, y))};
            if (x + 1 == columns || y + 1 == rows) continue;
            const z32s a = y * columns + x, b = a + 1, c = a + columns, d = c + 1;
            *facet++ = {a, b, d};
            *facet++ = {a, d, c};
        }
    RvoGeomBcd_SetVertexCount(mesh, vertices);
    RvoGeomBcd_SetFacetCount(mesh, facets);
    return mesh;
}
