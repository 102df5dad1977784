/* Takes a mesh apart as a host does: keeps its large parts, and says how many there are. */
#include "SxlLib.h"

z32s keepLargeParts(RvoGeomBcd* mesh, double leastShare) {
    if (RvoGeomMesh_ResetVertexMask(mesh, -1, 0) != 1 || RvoGeomMesh_SetContinuousVertexMask(mesh) != 1 ||
        RvoGeomMesh_DyeSurface(mesh) != 1 || RvoGeomMesh_SegmentAfterSurfaceSize(mesh) != 1 ||
        RvoGeomMesh_EliminateLittelSurface(mesh, leastShare) != 1)
        return -1;
    /* A part has the number of one of its facets, which counts its vertices. */
    const RvoBcdFacetDev* records = (const RvoBcdFacetDev*)zArray_Data(RvoGeomBcd_FacetDev(mesh));
    const RvoBcdFacet* facets = (const RvoBcdFacet*)zArray_Data(RvoGeomBcd_Facet(mesh));
    z32s parts = 0;
    for (z32s i = 0; i < RvoGeomBcd_FacetCount(mesh); ++i)
        parts += records[i].State == (z32u)i && facets[i].a != facets[i].b;
    return RvoGeomBcd_Cleanup(mesh) == 1 ? parts : -1;
}

/* The height of the highest or the lowest plane that faces up. */
zResult planeHeight(RvoGeomBcd* mesh, z32s isHighest, double* height) {
    RvoBcdNormHisto* tool = 0;
    RvoElementItem* plane = 0;
    zResult status = RvoBcdNormHisto_Construct(&tool, 0);
    if (status == 1) status = RvoElementItem_Construct(&plane, 0);
    if (status == 1) status = RvoBcdNormHisto_SetSearchDirection(tool, 0);
    if (status == 1) status = RvoBcdNormHisto_SetPlaneDetectionMode(tool, isHighest ? 1 : 2);
    if (status == 1) status = RvoBcdNormHisto_RunOnePlaneSegement(tool, mesh, plane);
    if (status == 1 && !RvoElementItem_IsMeasured(plane)) status = 0;
    if (status == 1) *height = RvoElementItem_CoordinateZ(plane);
    xzObject_DestroyImpl(plane);
    xzObject_DestroyImpl(tool);
    return status;
}
