// Measures plane items on the height map of their surface data.
#pragma once

#include "Platform/Declare.h"

struct RvoElement;
struct RvoElementItem;

SXL_CLASS(RvoGeomPlane);

SXL_API zResult RvoGeomPlane_Construct(RvoGeomPlane** plane, zAlloc* allocator);
SXL_API zResult RvoGeomPlane_VInitClone(RvoGeomPlane* plane, RvoGeomPlane* source, zAlloc* allocator);
SXL_API z64s RvoGeomPlane_VSize(RvoGeomPlane* plane);

SXL_API zResult RvoGeomPlane_SetOutlierRate(RvoGeomPlane* plane, z64f rate);
SXL_API zResult RvoGeomPlane_SetRepeat(RvoGeomPlane* plane, z32s count);
// A run takes these from its item and the surface.
SXL_API zResult RvoGeomPlane_SetUseOneSegmenmt(RvoGeomPlane* plane, z32s flag);
SXL_API zResult RvoGeomPlane_SetTolerance(RvoGeomPlane* plane, z64f tolerance); // mm
SXL_API zResult RvoGeomPlane_SetMinmumArea(RvoGeomPlane* plane, z64f area);     // mm2
SXL_API zResult RvoGeomPlane_SetAlignment(RvoGeomPlane* plane, z32s flag);
SXL_API zResult RvoGeomPlane_SetTrimBorder(RvoGeomPlane* plane, z32s flag);
SXL_API zResult RvoGeomPlane_SetScale(RvoGeomPlane* plane, const zPoint3d64f* scale);
SXL_API zResult RvoGeomPlane_SetOffset(RvoGeomPlane* plane, const zPoint3d64f* offset);

// `item` is a plane, or a group of planes. The element isn't used.
SXL_API zResult RvoGeomPlane_RunDetection(RvoGeomPlane* plane, RvoElement* element, RvoElementItem* item);
