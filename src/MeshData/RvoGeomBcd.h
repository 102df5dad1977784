// Triangle meshes and point clouds.
#pragma once

#include "Platform/Class.h"

SXL_CLASS(RvoGeomBcd);

// A record for each vertex, for whoever works on the mesh.
struct RvoBcdVertexRecord {
    z32f values[4];
    z32s index;
};

SXL_API z32s RvoGeomBcd_VertexCount(RvoGeomBcd* mesh);
// The mesh's own arrays. Null when it has none and can't make it.
SXL_API zArray1* RvoGeomBcd_Vertex(RvoGeomBcd* mesh);       // zPoint3d32f
SXL_API zArray1* RvoGeomBcd_VertexNormal(RvoGeomBcd* mesh); // zPoint3d32f
SXL_API zArray1* RvoGeomBcd_VertexMap(RvoGeomBcd* mesh);    // RvoBcdVertexRecord
SXL_API zArray1* RvoGeomBcd_TextureUV(RvoGeomBcd* mesh);    // zPoint32f, in pixels

SXL_API z32f RvoGeomBcd_LateralScale(RvoGeomBcd* mesh);  // mm
SXL_API z32f RvoGeomBcd_DigResolution(RvoGeomBcd* mesh); // mm
