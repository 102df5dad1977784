#include "MeshData/MeshSides.x.h"

#include <algorithm>

zResult MeshSides::separate(Items<zPoint3d32f> allVertices, Items<RvoBcdFacet> allFacets,
                            const VertexFacets& around) {
    constexpr z64f most = 0.4;     // of the facets; half are backs when all have one
    constexpr z64f oneSided = 0.1; // share of the area that isn't opposed by other fronts
    const z32s count = z32s(allVertices.count);
    Buffer<z32s> backs;
    zPoint3d64f normals = {};
    z64f area = 0;
    z64s valid = 0;
    for (z32s i = 0; i < z32s(allFacets.count); ++i) {
        const RvoBcdFacet& f = allFacets[i];
        if (!isValid(f, count)) continue;
        ++valid;
        if (around.isBack(allFacets, i)) {
            TRY(backs.append(i));
            continue;
        }
        const zPoint3d64f a = toDouble(allVertices[f.a]),
                          own = cross(toDouble(allVertices[f.b]) - a, toDouble(allVertices[f.c]) - a);
        if (!std::isfinite(lengthOf(own))) continue;
        normals += own;
        area += lengthOf(own);
    }
    if (backs.empty()) return 1;
    const bool isSheet = z64f(backs.size()) > most * z64f(valid) && lengthOf(normals) > oneSided * area;
    TRY(vertices.allocate(isSheet ? 2 * z64s(count) : count));
    for (z64s i = 0; i < vertices.size(); ++i) vertices[i] = allVertices[i % count];
    TRY(facets.allocate(allFacets.count));
    std::copy(allFacets.begin(), allFacets.end(), facets.begin());
    for (const z32s back : backs) {
        if (!isSheet)
            facets[back] = {};
        else
            for (const auto corner : facetCorners) facets[back].*corner += count;
    }
    return 1;
}
