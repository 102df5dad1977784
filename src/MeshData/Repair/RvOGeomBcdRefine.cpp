// Every pass halves the edges that are longer than a threshold, for each facet alone: facets on both sides of
// an edge make the same new vertex, and the two are joined in the end.
#include "MeshData/Repair/RvOGeomBcdRefine.h"

#include "MeshData/Repair/RvoGeomBcdReduce.h"
#include "MeshData/Repair/RvoStlCorners.h"
#include "MeshData/RvoGeomBcd.x.h"
#include "Platform/Class.h"

#include <bit>

namespace {

constexpr z64s mostVertices = 6000000, mostFacets = 12000000;

// How a facet is divided. 0 to 2 are its corners, 3 to 5 the new vertices, each in the middle of an edge.
struct Division {
    z8u edges[3][2];
    z8u first[3];     // takes the old facet's place
    z8u others[3][3]; // as many as there are new vertices
    // Two long edges leave a quadrilateral. `others` cut it from vertex 3 to `from3`. When that isn't the
    // shorter way, `crossed` cut it from vertex 4 to `from4`.
    z8u from3 = 0, from4 = 0;
    z8u crossed[2][3] = {};
};
using NewFacets = const z8u (*)[3];

enum LongEdge : z8u { edgeAB = 1, edgeAC = 2, edgeBC = 4 };
constexpr Division divisions[] = {
    {},
    {{{0, 1}}, {0, 3, 2}, {{3, 1, 2}}},                                                  // ab
    {{{0, 2}}, {0, 1, 3}, {{3, 1, 2}}},                                                  // ac
    {{{0, 1}, {0, 2}}, {0, 3, 4}, {{3, 1, 2}, {3, 2, 4}}, 2, 1, {{3, 1, 4}, {1, 2, 4}}}, // ab, ac
    {{{1, 2}}, {0, 1, 3}, {{3, 2, 0}}},                                                  // bc
    {{{1, 2}, {0, 1}}, {4, 1, 3}, {{0, 3, 2}, {4, 3, 0}}, 0, 2, {{4, 3, 2}, {4, 2, 0}}}, // ab, bc
    {{{0, 2}, {1, 2}}, {3, 4, 2}, {{0, 1, 3}, {1, 4, 3}}, 1, 0, {{0, 4, 3}, {1, 4, 0}}}, // ac, bc
    {{{0, 1}, {0, 2}, {1, 2}}, {0, 3, 4}, {{3, 1, 5}, {3, 5, 4}, {4, 5, 2}}},            // all
};

zPoint3d32f middle(zPoint3d32f a, zPoint3d32f b) {
    return {(a.x + b.x) / 2, (a.y + b.y) / 2, (a.z + b.z) / 2};
}
zPoint32f middle(zPoint32f a, zPoint32f b) { return {(a.x + b.x) / 2, (a.y + b.y) / 2}; }
zRgb middle(zRgb a, zRgb b) {
    return {z8u((a.blue + b.blue) / 2), z8u((a.green + b.green) / 2), z8u((a.red + b.red) / 2), 0};
}

// Divides one facet: of vertices, or of texture coordinates.
struct Corners {
    z32s index[6];
    Corners(const RvoBcdFacet& facet, z32s next)
        : index{facet.a, facet.b, facet.c, next, next + 1, next + 2} {}

    template <class T> void addMiddles(T* items, const Division& division, z32s added) const {
        for (z32s i = 0; i < added; ++i)
            items[index[3 + i]] =
                middle(items[index[division.edges[i][0]]], items[index[division.edges[i][1]]]);
    }
    NewFacets shorterCut(const zPoint3d32f* vertices, const Division& division, z32s added) const {
        const auto length = [&](z32s a, z32s b) {
            return lengthBetween(vertices[index[a]], vertices[index[b]]);
        };
        const bool isCrossed = added == 2 && !(length(4, division.from4) > length(3, division.from3));
        return isCrossed ? division.crossed : division.others;
    }
    RvoBcdFacet facet(const z8u (&corners)[3]) const {
        return {index[corners[0]], index[corners[1]], index[corners[2]]};
    }
    void replace(RvoBcdFacet* facets, z64s place, z64s next, const Division& division, NewFacets others,
                 z32s added) const {
        facets[place] = facet(division.first);
        for (z32s i = 0; i < added; ++i) facets[next + i] = facet(others[i]);
    }
};

// Returns how many there are.
z64s findLongEdges(Items<zPoint3d32f> vertices, Items<RvoBcdFacet> facets, z32f threshold,
                   Buffer<z8u>& longEdges) {
    z64s count = 0;
    for (z64s i = 0; i < facets.count; ++i) {
        const RvoBcdFacet f = facets[i];
        if (!isValid(f, z32s(vertices.count))) continue;
        const zPoint3d32f a = vertices[f.a], b = vertices[f.b], c = vertices[f.c];
        longEdges[i] =
            z8u((lengthBetween(a, b) > threshold) * edgeAB | (lengthBetween(a, c) > threshold) * edgeAC |
                (lengthBetween(b, c) > threshold) * edgeBC);
        count += std::popcount(longEdges[i]);
    }
    return count;
}

// Texture coordinates that go with the vertices would lose them when vertices are joined. Facets of their own
// keep them.
zResult keepTexture(RvoGeomBcd* mesh) {
    if (!RvoGeomBcd_HasTextureUV(mesh)) return 1;
    mesh->TextureUVCount = z32s(textureCount(mesh));
    if (RvoGeomBcd_HasTextureFacet(mesh)) return 1;
    TRY(RvoGeomBcd_InitTextureFacet(mesh));
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    std::copy(facets.begin(), facets.end(), itemsOf<RvoBcdFacet>(mesh->TextureFacet.get()).data);
    return 1;
}

// Room for this many more vertices, facets and texture coordinates.
zResult makeRoom(RvoGeomBcd* mesh, z64s added, bool hasTexture) {
    const RvoGeomBcdCore& core = *mesh->Core;
    const z64s vertices = z64s(core.VertexCount) + added, facets = z64s(core.FacetCount) + added;
    if (std::max(vertices, facets) > std::numeric_limits<z32s>::max()) return zFailure_NoMemory;
    TRY(RvoGeomBcd_AddItem(mesh, z32s(std::max<z64s>(vertices - mesh->Params.vertexCount, 0)),
                           z32s(std::max<z64s>(facets - mesh->Params.facetCount, 0))));
    TRY(RvoGeomBcd_InitFacetNormal(mesh));
    if (!hasTexture) return 1;
    const z64s missing = mesh->TextureUVCount + added - zArray_Count(mesh->TextureUV);
    if (missing > 0) TRY(zArray1_Append(mesh->TextureUV, z64u(missing)));
    mesh->Params.TextureUVCount = z32u(zArray_Count(mesh->TextureUV));
    return 1;
}

zResult splitLongEdges(RvoGeomBcd* mesh, z32f threshold) {
    RvoGeomBcdCore& core = *mesh->Core;
    const z64s facetCount = facetsOf(mesh).count;
    Buffer<z8u> longEdges;
    TRY(longEdges.allocate(facetCount));
    const z64s added = findLongEdges(verticesOf(mesh), facetsOf(mesh), threshold, longEdges);
    if (added == 0) return 1;

    const bool hasColours = RvoGeomBcd_HasVertexTexture(mesh);
    const bool hasTexture = RvoGeomBcd_HasTextureUV(mesh) && RvoGeomBcd_HasTextureFacet(mesh);
    TRY(makeRoom(mesh, added, hasTexture));
    zPoint3d32f* vertices = itemsOf<zPoint3d32f>(core.Vertex.get()).data;
    zPoint3d32f* normals = itemsOf<zPoint3d32f>(core.FacetNormal.get()).data;
    RvoBcdFacet* facets = itemsOf<RvoBcdFacet>(core.Facet.get()).data;
    zRgb* colours = hasColours ? itemsOf<zRgb>(RvoGeomBcd_VertexTexture(mesh)).data : nullptr;
    const Items<zPoint32f> texture = itemsOf<zPoint32f>(hasTexture ? mesh->TextureUV.get() : nullptr);
    RvoBcdFacet* textureFacets = itemsOf<RvoBcdFacet>(mesh->TextureFacet.get()).data;

    z32s nextVertex = z32s(core.VertexCount), nextTexture = mesh->TextureUVCount;
    z64s nextFacet = facetCount;
    for (z64s i = 0; i < facetCount; ++i) {
        const z32s count = std::popcount(longEdges[i]);
        if (count == 0) continue;
        const Division& division = divisions[longEdges[i]];
        const Corners corners(facets[i], nextVertex);
        corners.addMiddles(vertices, division, count);
        if (colours) corners.addMiddles(colours, division, count);
        const NewFacets others = corners.shorterCut(vertices, division, count);
        corners.replace(facets, i, nextFacet, division, others, count);
        std::fill_n(normals + nextFacet, count, normals[i]);
        if (hasTexture) {
            RvoBcdFacet& f = textureFacets[i];
            if (std::min({f.a, f.b, f.c}) < 0 || std::max({f.a, f.b, f.c}) >= nextTexture) f = {};
            const Corners textureCorners(f, nextTexture);
            textureCorners.addMiddles(texture.data, division, count);
            textureCorners.replace(textureFacets, i, nextFacet, division, others, count);
            nextTexture += count;
        }
        nextVertex += count;
        nextFacet += count;
    }
    mesh->TextureUVCount = nextTexture;
    TRY(RvoGeomBcd_SetVertexCount(mesh, nextVertex));
    return RvoGeomBcd_SetFacetCount(mesh, z32s(nextFacet));
}

// What belongs to single vertices doesn't fit any more.
zResult start(RvoGeomBcd* mesh) {
    mesh->ViewPoint.reset();
    mesh->VertexBack.reset();
    mesh->VertexNormalBack.reset();
    mesh->VertexNet.reset();
    mesh->VertexLinkFacets.reset();
    TRY(RvoGeomBcd_DeleteVertexNormal(mesh));
    TRY(RvoGeomBcd_DeleteVertexCurvature(mesh));
    mesh->VertexOffset = z32s(mesh->Core->VertexCount);
    return keepTexture(mesh);
}

zResult updateNormals(RvoGeomBcd* mesh) {
    mesh->FacetNormalState = 0; // the new facets have no areas yet
    return RvoGeomBcd_UpdateNormal(mesh);
}

// About how many facets there will be when thresholds go down by halves as long as they are above the last
// one. An edge is halved at each threshold that it exceeds.
z64f facetsAfter(RvoGeomBcd* mesh, z64f threshold, z64f last) {
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const auto partsOf = [&](z32s a, z32s b) {
        z64f parts = 1, length = lengthBetween(vertices[a], vertices[b]);
        for (z64f limit = threshold; limit > last; limit /= 2)
            if (length > limit) length /= 2, parts *= 2;
        return parts;
    };
    z64f sum = 0;
    for (const RvoBcdFacet f : facetsOf(mesh)) {
        if (!isValid(f, z32s(vertices.count))) continue;
        const auto [fewest, most] = std::minmax({partsOf(f.a, f.b), partsOf(f.b, f.c), partsOf(f.c, f.a)});
        sum += fewest * most;
    }
    return sum;
}

z64s limitOf(z64u count, z64f factor, z64s most) {
    return factor > 0 ? z64s(std::min(z64f(count) * factor, z64f(most))) : 0;
}

}

zResult RvoGeomBcd_RefineSurface(RvoGeomBcd* mesh, z64f factor) {
    CHECK(mesh);
    const RvoGeomBcdCore& core = *mesh->Core;
    if (!hasData(core)) return 1;
    const z64s vertexLimit = limitOf(core.VertexCount, factor, mostVertices);
    const z64s facetLimit = limitOf(core.FacetCount, factor, mostFacets);
    TRY(start(mesh));
    TRY(RvoGeomBcd_UpdateEdgeLengths(mesh));

    const z32f finest = 2 * mesh->Params.LateralScale;
    z32f threshold = z32f(mesh->MaxEdgeLength) / 4;
    for (z32s pass = 0; pass < 40; ++pass, threshold /= 2) {
        if (z64s(core.FacetCount) >= facetLimit || z64s(core.VertexCount) >= vertexLimit) break;
        if (pass > 0 && 2 * threshold <= finest) break;
        TRY(splitLongEdges(mesh, threshold));
    }
    TRY(RvoGeomBcd_CombinePoint(mesh));
    return updateNormals(mesh);
}

zResult RvoGeomBcd_RefineSurfaceWithDistance(RvoGeomBcd* mesh, z64f distance) {
    CHECK(mesh);
    TRY(RvoGeomBcd_UpdateEdgeLengths(mesh));
    if (!hasData(*mesh->Core) || !(distance > 0)) return 1;
    if (5 * distance > mesh->MaxEdgeLength || 2.5 * distance > mesh->MeanEdgeLength) return 1;
    const z32f longest = z32f(mesh->MaxEdgeLength) / 2;
    if (facetsAfter(mesh, longest, 1.4 * distance) > z64f(mostFacets)) return zFailure_NoMemory;
    TRY(start(mesh));
    for (z32f threshold = longest; threshold > 1.4 * distance; threshold /= 2)
        TRY(splitLongEdges(mesh, threshold));
    TRY(RvoGeomBcd_CombinePoint(mesh));
    TRY(RvoGeomBcd_DeleteSharpTriangle(mesh, 0.7 * distance));
    return updateNormals(mesh);
}

zResult RvoGeomBcd_CombinePoint(RvoGeomBcd* mesh) {
    CHECK(mesh);
    if (!hasData(*mesh->Core)) return 1;
    TRY(RvoGeomBcd_SetRange(mesh));
    const Items<zPoint3d32f> vertices = verticesOf(mesh);
    const Items<RvoBcdFacet> facets = facetsOf(mesh);
    const z32s first = std::max(mesh->VertexOffset, 0);
    const auto isNew = [&](z32s vertex) { return vertex >= first && vertex < vertices.count; };
    z64s count = 0;
    for (const RvoBcdFacet f : facets) count += isNew(f.a) + isNew(f.b) + isNew(f.c);
    if (first > vertices.count || count > std::numeric_limits<z32s>::max()) return zFailure_BadArgument;

    Owned<zArray1> corners;
    TRY(makeArray<RvoStlCorner>(corners, count));
    RvoStlCorner* next = itemsOf<RvoStlCorner>(corners.get()).data;
    const zRgb* colours =
        RvoGeomBcd_HasVertexTexture(mesh) ? itemsOf<zRgb>(RvoGeomBcd_VertexTexture(mesh)).data : nullptr;
    const z32f step = mesh->Params.DigResolution;
    for (z64s i = 0; i < facets.count; ++i)
        for (z32s corner = 0; corner < 3; ++corner) {
            const z32s vertex = facets[i].*facetCorners[corner];
            if (!isNew(vertex)) continue;
            const zPoint3d32f p = vertices[vertex];
            *next = {0, 0, 0, z32s(i), corner, 0, colours ? colours[vertex] : zRgb{}};
            if (!toStlKey(p.x, step, next->x) || !toStlKey(p.y, step, next->y) ||
                !toStlKey(p.z, step, next->z))
                return zFailure_BadArgument;
            ++next;
        }
    return RvoGeomBcd_StlMergeVertices(mesh, corners, z32s(count), first);
}
