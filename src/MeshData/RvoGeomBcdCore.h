// The raw store of a mesh: facets, vertices, and the arrays that go with them.
//
// The counts in use say how many items hold data. The allocated counts say how long the arrays are; an array
// is made, zeroed, when it is first asked for. Nothing here knows geometry.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

SXL_CLASS(RvoGeomBcdCore);

struct RvoBcdFacet {
    z32s a, b, c;
}; // indexes of vertices, counter-clockwise seen from outside

SXL_API zResult RvoGeomBcdCore_Construct(RvoGeomBcdCore** core, zAlloc* allocator);
SXL_API zResult RvoGeomBcdCore_Clone(RvoGeomBcdCore* source, RvoGeomBcdCore** core);
SXL_API zResult RvoGeomBcdCore_Assign(RvoGeomBcdCore* core, RvoGeomBcdCore* source); // not the transform

// ---- counts. Setting one resizes no array.

SXL_API zResult RvoGeomBcdCore_SetVertexCount(RvoGeomBcdCore* core, z32s count);
SXL_API zResult RvoGeomBcdCore_SetFacetCount(RvoGeomBcdCore* core, z32s count);
SXL_API zResult RvoGeomBcdCore_SetAllocVertexCount(RvoGeomBcdCore* core, z32s count);
SXL_API zResult RvoGeomBcdCore_SetAllocFacetCount(RvoGeomBcdCore* core, z32s count);
SXL_API z64u RvoGeomBcdCore_VertexCount(RvoGeomBcdCore* core);
SXL_API z64u RvoGeomBcdCore_FacetCount(RvoGeomBcdCore* core);
SXL_API z64u RvoGeomBcdCore_AllocVertexCount(RvoGeomBcdCore* core);
SXL_API z64u RvoGeomBcdCore_AllocFacetCount(RvoGeomBcdCore* core);

// ---- arrays. The core owns them. For each of them:
//
//     Init<Name>(core, &unchanged)   brings it to its allocated length; `unchanged` tells whether its items
//                                    are still what they were
//     Set<Name>(core, array)         takes the array over and destroys the old one. 0, and nothing taken, for
//                                    null.
//     <Name>(core)                   the array, made when it is missing; null when its allocated count is 0
//     Delete<Name>(core)

#define RVO_BCD_CORE_ARRAY(Name)                                                                             \
    SXL_API zResult RvoGeomBcdCore_Init##Name(RvoGeomBcdCore* core, zBool* unchanged);                       \
    SXL_API zResult RvoGeomBcdCore_Set##Name(RvoGeomBcdCore* core, zArray1* array);                          \
    SXL_API zArray1* RvoGeomBcdCore_##Name(RvoGeomBcdCore* core);                                            \
    SXL_API zResult RvoGeomBcdCore_Delete##Name(RvoGeomBcdCore* core)
RVO_BCD_CORE_ARRAY(Facet);           // RvoBcdFacet
RVO_BCD_CORE_ARRAY(FacetNormal);     // zPoint3d32f
RVO_BCD_CORE_ARRAY(Vertex);          // zPoint3d32f
RVO_BCD_CORE_ARRAY(VertexNormal);    // zPoint3d32f
RVO_BCD_CORE_ARRAY(VertexTexture);   // zRgb; Set also refuses one that is shorter than the allocated count
RVO_BCD_CORE_ARRAY(VertexCurvature); // z32f
#undef RVO_BCD_CORE_ARRAY

// ---- the whole

// A usable mesh has room for more than 10 vertices and facets, and 3 vertices and a facet in use.
SXL_API zBool RvoGeomBcdCore_HasData(RvoGeomBcdCore* core);
SXL_API zResult RvoGeomBcdCore_CheckHasData(RvoGeomBcdCore* core);
SXL_API zResult RvoGeomBcdCore_Sleep(RvoGeomBcdCore* core); // drops what can be computed again
SXL_API zResult RvoGeomBcdCore_DeleteAll(RvoGeomBcdCore* core);

// ---- kept for hosts

SXL_API zPoint3d64f RvoGeomBcdCore_Offset(RvoGeomBcdCore* core);
SXL_API zPoint3d64f RvoGeomBcdCore_Range(RvoGeomBcdCore* core);
SXL_API RvoTransform3D RvoGeomBcdCore_TransformMatrix(RvoGeomBcdCore* core);
SXL_API zResult RvoGeomBcdCore_SetOffset(RvoGeomBcdCore* core, zPoint3d64f offset);
SXL_API zResult RvoGeomBcdCore_SetRange(RvoGeomBcdCore* core, zPoint3d64f range);
SXL_API zResult RvoGeomBcdCore_SetTransformMatrix(RvoGeomBcdCore* core, const RvoTransform3D& transform);
