/*
 * Sets what the view of a mesh shows and refreshes the per-vertex view data that a mode depends
 * on. Choosing the texture mode goes straight on to copying the vertex colours into the view
 * points.
 */
#include "MeshData/RvoGeomBcdMode.h"

#include "MeshData/RvoGeomBcd.x.h"

zResult RvoGeomBcd_SetViewImageMode(RvoGeomBcd* mesh, z32s mode) {
    CHECK(mesh);
    mesh->MeshHidden = mode == RvoBcdViewCommand_HideMesh;
    if (mode == RvoBcdViewCommand_HideElements) mesh->ElementDisplayMode = 0;
    // Both hide commands leave before ViewImageMode is written, so the last image mode outlives
    // them.
    if (mode == RvoBcdViewCommand_HideMesh || mode == RvoBcdViewCommand_HideElements) return 1;
    mesh->ViewImageMode = mode;
    mesh->ElementDisplayMode = 1;
    return mode == RvoBcdImageMode_Texture ? RvoGeomBcd_UpdateViewVertexTextureMap(mesh) : 1;
}

zResult RvoGeomBcd_UpdateViewVertexTextureMap(RvoGeomBcd* mesh) {
    CHECK(mesh);
    if (!RvoGeomBcd_HasVertexTexture(mesh)) return 1;
    const Items<zRgb> colours = inUse<zRgb>(RvoGeomBcd_VertexTexture(mesh), mesh->Core->VertexCount);
    const Items<RvoBcdViewPoint> points = itemsOf<RvoBcdViewPoint>(RvoGeomBcd_ViewPoint(mesh));
    // Red ends up in the lowest byte: red 255, green 128, blue 0 gives 0x0080FF.
    for (z64s i = 0; i < std::min(colours.count, points.count); ++i)
        points[i].Value = colours[i].blue << 16 | colours[i].green << 8 | colours[i].red;
    return 1;
}

zResult RvoGeomBcd_ResetSurfaceBit(RvoGeomBcd* mesh, z32u mask) {
    CHECK(mesh);
    if (!hasData(*mesh->Core)) return 1;
    RvoJobQueue* const queue = queueWhen(mesh->ParallelGeneral, mesh);
    const auto records = inUse<RvoBcdFacetDev>(mesh->FacetDev, mesh->Core->FacetCount);
    const auto points = inUse<RvoBcdViewPoint>(mesh->ViewPoint, mesh->Core->VertexCount);
    // A bit survives only where the mask has a 1.
    TRY(runInBands(queue, records.count, [&](z64s i) { records[i].State &= mask; }));
    TRY(runInBands(queue, points.count, [&](z64s i) { points[i].State &= z32s(mask); }));
    mesh->MarkedOnly = 0;
    return 1;
}
