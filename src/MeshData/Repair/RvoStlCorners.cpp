#include "MeshData/Repair/RvoStlCorners.x.h"

#include "MeshData/RvoGeomBcd.x.h"

zResult writeKeys(RvoGeomBcd* mesh, const Buffer<StlKey>& keys, z32s firstVertex) {
    if (firstVertex < 0 || keys.size() > std::numeric_limits<z32s>::max() - firstVertex)
        return zFailure_BadArgument;
    mesh->Params.vertexCount = firstVertex + z32s(keys.size());
    TRY(RvoGeomBcd_InitVertexArray(mesh));
    TRY(RvoGeomBcd_SetVertexCount(mesh, mesh->Params.vertexCount));
    const Items<zPoint3d32f> vertices = itemsOf<zPoint3d32f>(RvoGeomBcd_Vertex(mesh));
    const z32f step = mesh->Params.DigResolution;
    for (z64s i = 0; i < keys.size(); ++i)
        vertices[firstVertex + i] = {z32f(keys[i].x) * step, z32f(keys[i].y) * step, z32f(keys[i].z) * step};
    return 1;
}

zResult RvoGeomBcd_StlMergeVertices(RvoGeomBcd* mesh, zArray1* corners, z32s cornerCount, z32s firstVertex) {
    CHECK(mesh);
    const Items<RvoStlCorner> all = inUse<RvoStlCorner>(corners, z64u(std::max(cornerCount, 0)));
    StlKeys keys;
    Buffer<z32s> ranks;
    for (RvoStlCorner& corner : all) {
        const StlKey key = {corner.x, corner.y, corner.z};
        TRY(keys.number({&key, 1}, &corner.vertex));
    }
    TRY(keys.sort(ranks));
    TRY(writeKeys(mesh, keys.keys(), firstVertex));

    const bool hasColours = RvoGeomBcd_HasVertexTexture(mesh);
    if (hasColours) TRY(RvoGeomBcd_InitVertexTexture(mesh, mesh->Params.TextureMode));
    const Items<zRgb> colours = itemsOf<zRgb>(hasColours ? RvoGeomBcd_VertexTexture(mesh) : nullptr);
    const Items<RvoBcdFacet> facets = itemsOf<RvoBcdFacet>(RvoGeomBcd_Facet(mesh));
    for (RvoStlCorner& corner : all) {
        corner.vertex = firstVertex + ranks[corner.vertex];
        if (hasColours) colours[corner.vertex] = corner.colour;
        if (corner.facet < 0 || corner.facet >= facets.count) continue;
        RvoBcdFacet& facet = facets[corner.facet];
        (corner.corner == 0 ? facet.a : corner.corner == 1 ? facet.b : facet.c) = corner.vertex;
    }
    return measureRange(mesh);
}
