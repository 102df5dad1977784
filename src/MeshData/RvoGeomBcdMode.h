// What the view of a mesh shows of it.
#pragma once

#include "Platform/Declare.h"

struct RvoGeomBcd;

// What the colours of the view mean. Other modes have no colour scale.
enum RvoBcdImageMode : z32s {
    RvoBcdImageMode_Depth = 1,
    RvoBcdImageMode_Frame = 2,
    RvoBcdImageMode_Points = 3,
    RvoBcdImageMode_PointDepth = 4,
    RvoBcdImageMode_Values = 5,
    RvoBcdImageMode_Texture = 6,
    RvoBcdImageMode_Segments = 9
};
enum RvoBcdViewCommand : z32s { // in place of an image mode
    RvoBcdViewCommand_HideMesh = 7,
    RvoBcdViewCommand_HideElements = 8
};
SXL_API z32s RvoGeomBcd_ViewImageMode(RvoGeomBcd* mesh); // RvoBcdImageMode
SXL_API zResult RvoGeomBcd_SetViewImageMode(RvoGeomBcd* mesh, z32s mode);
SXL_API zResult RvoGeomBcd_UpdateViewVertexTextureMap(RvoGeomBcd* mesh); // colours as the vertices' values

// Keeps only these bits in the flags of all facets and view points.
SXL_API zResult RvoGeomBcd_ResetSurfaceBit(RvoGeomBcd* mesh, z32u mask);
