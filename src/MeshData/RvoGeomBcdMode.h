// What the view of a mesh shows of it.
#pragma once

#include "Platform/Declare.h"

struct RvoGeomBcd;

enum RvoBcdViewCommand : z32s { // in place of an image mode
    RvoBcdViewCommand_HideMesh = 7,
    RvoBcdViewCommand_HideElements = 8
};
SXL_API z32s RvoGeomBcd_ViewImageMode(RvoGeomBcd* mesh); // RvoBcdImageMode
SXL_API zResult RvoGeomBcd_SetViewImageMode(RvoGeomBcd* mesh, z32s mode);
SXL_API zResult RvoGeomBcd_UpdateViewVertexTextureMap(RvoGeomBcd* mesh); // colours as the vertices' values

// Keeps only these bits in the flags of all facets and view points.
SXL_API zResult RvoGeomBcd_ResetSurfaceBit(RvoGeomBcd* mesh, z32u mask);
