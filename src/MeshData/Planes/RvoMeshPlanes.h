// Planes in meshes.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RvoGeomBcd;

// Finds the plane that the item's command asks for: PlaneOnMark, PlaneOnMarkDirected or PlaneBounding. The
// option has no effect. Without a plane the item isn't measured. The mesh then has the plane's facets marked
// and shows how far its vertices lie off.
SXL_API zResult RvoGeomMesh_RunOnePlane(RvoGeomBcd* mesh, RvoElementItem* item, z32s option);
// Adds a plane to the mesh's elements, through its active surface or region, or else through what is painted.
SXL_API zResult RvoGeomMesh_ApplyOnePlane(RvoGeomBcd* mesh, z32s command);
SXL_API zResult RvoGeomMesh_RunDetectPlanes(RvoGeomBcd* mesh, RvoElementItem* item);   // kept for hosts:
SXL_API zResult RvoGeomMesh_ApplyDetectPlanes(RvoGeomBcd* mesh, RvoElementItem* item); // do nothing

// ---- the three searches, whatever the item's command is

SXL_CLASS(RvoMeshPlanes);

SXL_API zResult RvoMeshPlanes_Construct(RvoMeshPlanes** planes, zAlloc* allocator);
// In the region or surface that the item refers to. The item says which of several planes it wants.
SXL_API zResult RvoMeshPlanes_RunOnePlane(RvoMeshPlanes* planes, RvoGeomBcd* mesh, RvoElementItem* item);
// Of the facets that face the item's direction.
SXL_API zResult RvoMeshPlanes_RunDirectionPlane(RvoMeshPlanes* planes, RvoGeomBcd* mesh,
                                                RvoElementItem* item);
// Across the item's direction, through the vertex that lies farthest along it.
SXL_API zResult RvoMeshPlanes_RunMaxBorderPlane(RvoMeshPlanes* planes, RvoGeomBcd* mesh,
                                                RvoElementItem* item);
