// Meshes for tests.
#pragma once

#include "Library.h"

#include "MeshData/RvoGeomBcd.h"

#include <cmath>
#include <map>
#include <vector>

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

inline Owned<RvoGeomBcd> meshOf(const std::vector<zPoint3d32f>& vertices,
                                const std::vector<RvoBcdFacet>& facets) {
    Owned<RvoGeomBcd> mesh = emptyMesh(z32s(vertices.size()), z32s(facets.size()));
    std::copy(vertices.begin(), vertices.end(), items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh)).data);
    std::copy(facets.begin(), facets.end(), items<RvoBcdFacet>(RvoGeomBcd_Facet(mesh)).data);
    RvoGeomBcd_SetVertexCount(mesh, z32s(vertices.size()));
    RvoGeomBcd_SetFacetCount(mesh, z32s(facets.size()));
    return mesh;
}

// ---- models: all points lie on edges

// An upright prism over a convex outline, counter-clockwise, from z = 0 up.
inline Owned<RvoGeomBcd> prismMesh(const std::vector<zPoint64f>& outline, z64f height) {
    std::vector<zPoint3d32f> vertices;
    std::vector<RvoBcdFacet> facets;
    const z32s n = z32s(outline.size());
    for (const z64f z : {0., height})
        for (const zPoint64f p : outline) vertices.push_back(toFloat({p.x, p.y, z}));
    for (z32s i = 0; i < n; ++i) {
        const z32s a = i, b = (i + 1) % n;
        facets.insert(facets.end(), {{a, b, b + n}, {a, b + n, a + n}});
        if (i > 0 && i + 1 < n) facets.insert(facets.end(), {{0, i + 1, i}, {n, n + i, n + i + 1}});
    }
    return meshOf(vertices, facets);
}
inline Owned<RvoGeomBcd> boxMesh(zPoint3d64f size) { // around the z axis
    const z64f x = size.x / 2, y = size.y / 2;
    return prismMesh({{-x, -y}, {x, -y}, {x, y}, {-x, y}}, size.z);
}
inline Owned<RvoGeomBcd> polygonMesh(z32s corners, z64f radius, z64f height) {
    std::vector<zPoint64f> outline;
    for (z32s i = 0; i < corners; ++i) {
        const z64f turn = 6.283185307179586 * (i + 0.5) / corners;
        outline.push_back({radius * std::cos(turn), radius * std::sin(turn)});
    }
    return prismMesh(outline, height);
}
// A plate with a hole along the z axis. The number of segments is a multiple of 4.
inline Owned<RvoGeomBcd> drilledPlateMesh(zPoint3d64f size, z64f radius, z32s segments) {
    std::vector<zPoint3d32f> vertices;
    std::vector<RvoBcdFacet> facets;
    const z32s n = segments, level = n + 4;
    for (const z64f z : {0., size.z}) {
        for (z32s i = 0; i < n; ++i) {
            const z64f turn = 6.283185307179586 * i / n;
            vertices.push_back(toFloat({radius * std::cos(turn), radius * std::sin(turn), z}));
        }
        for (const auto& [x, y] : {zPoint64f{1, 1}, {-1, 1}, {-1, -1}, {1, -1}})
            vertices.push_back(toFloat({x * size.x / 2, y * size.y / 2, z}));
    }
    const auto onBoth = [&](z32s a, z32s b, z32s c) {
        facets.insert(facets.end(), {{a, c, b}, {a + level, b + level, c + level}});
    };
    const auto wall = [&](z32s a, z32s b) {
        facets.insert(facets.end(), {{a, b, b + level}, {a, b + level, a + level}});
    };
    for (z32s i = 0; i < n; ++i) {
        const z32s next = (i + 1) % n, corner = n + 4 * i / n, nextCorner = n + 4 * next / n;
        onBoth(i, corner, next);
        if (corner != nextCorner) onBoth(next, corner, nextCorner);
        wall(next, i);
    }
    for (z32s i = 0; i < 4; ++i) wall(n + i, n + (i + 1) % 4);
    return meshOf(vertices, facets);
}

// An octahedron whose facets were divided into four `divisions` times, with its vertices on the sphere.
inline Owned<RvoGeomBcd> sphereMesh(z64f radius, zPoint3d64f centre, z32s divisions) {
    std::vector<zPoint3d64f> normals = {{1, 0, 0}, {-1, 0, 0}, {0, 1, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};
    std::vector<RvoBcdFacet> facets = {{0, 2, 4}, {2, 1, 4}, {1, 3, 4}, {3, 0, 4},
                                       {2, 0, 5}, {1, 2, 5}, {3, 1, 5}, {0, 3, 5}};
    for (z32s i = 0; i < divisions; ++i) {
        std::map<std::pair<z32s, z32s>, z32s> middles;
        const auto middle = [&](z32s a, z32s b) {
            const auto [at, isNew] = middles.try_emplace(std::minmax({a, b}), z32s(normals.size()));
            if (isNew) normals.push_back(normalized(normals[size_t(a)] + normals[size_t(b)]));
            return at->second;
        };
        std::vector<RvoBcdFacet> finer;
        for (const RvoBcdFacet f : facets) {
            const z32s ab = middle(f.a, f.b), bc = middle(f.b, f.c), ca = middle(f.c, f.a);
            finer.insert(finer.end(), {{f.a, ab, ca}, {ab, f.b, bc}, {ca, bc, f.c}, {ab, bc, ca}});
        }
        facets = finer;
    }
    std::vector<zPoint3d32f> vertices;
    for (const zPoint3d64f normal : normals) vertices.push_back(toFloat(centre + radius * normal));
    return meshOf(vertices, facets);
}

// A low body of four rings with three corners each, 10, 7, 4 and 2 wide. Its edges are so sharp that the
// normal of a vertex opposes that of the lower face.
constexpr z64f roofVolume = 42.95;
inline Owned<RvoGeomBcd> roofMesh() {
    std::vector<zPoint3d32f> vertices;
    std::vector<RvoBcdFacet> facets = {{0, 2, 1}, {9, 10, 11}};
    for (const auto& [radius, z] : {std::pair(10., 5.), {7., 5.3}, {4., 5.6}, {2., 5.8}})
        for (z32s i = 0; i < 3; ++i) {
            const z64f turn = i * 2.0943951023931953;
            vertices.push_back(toFloat({radius * std::cos(turn), radius * std::sin(turn), z}));
        }
    for (z32s ring = 0; ring < 9; ring += 3)
        for (z32s i = 0; i < 3; ++i) {
            const z32s a = ring + i, b = ring + (i + 1) % 3;
            facets.insert(facets.end(), {{a, b, b + 3}, {a, b + 3, a + 3}});
        }
    return meshOf(vertices, facets);
}

// Positive when the facets run counter-clockwise seen from outside.
inline z64f volumeInside(RvoGeomBcd* mesh) {
    const auto vertices = items<zPoint3d32f>(RvoGeomBcd_Vertex(mesh));
    const auto facets = items<RvoBcdFacet>(RvoGeomBcd_Facet(mesh));
    z64f volume = 0;
    for (z32s i = 0; i < RvoGeomBcd_FacetCount(mesh); ++i) {
        const auto corner = [&](z32s index) { return toDouble(vertices[index]); };
        volume += dot(corner(facets[i].a), cross(corner(facets[i].b), corner(facets[i].c))) / 6;
    }
    return volume;
}
