// The 3-D view of a mesh: what draws it, picks from it and marks its surface.
#pragma once

#include "MeshData/RvoGeomBcd.h"

// The surface under a pixel of the view: 1 when there is one. Else the position lies on the view's plane, the
// normal is (0, 0, 1) and the facet -10000.
SXL_API z32s RvoGeomBcd_PickSurfacePoint(RvoGeomBcd* mesh, zPoint3d64f* position, zPoint3d64f* normal,
                                         z32s* facet, z32s x, z32s y, z32s handleTest);
// The nearest profile point of the active element, which there must be.
SXL_API z32s RvoGeomBcd_MarkProfilePoint(RvoGeomBcd* mesh, zPoint3d64f* position, zPoint3d64f* normal,
                                         z32s* index, z32s x, z32s y);

// The largest depth of the surface along the shape's outline in the view; 0 without a surface there.
SXL_API z64f RvoGeomBcd_LineMaxDepth(RvoGeomBcd* mesh, z32s x0, z32s y0, z32s x1, z32s y1);
SXL_API z64f RvoGeomBcd_EllipseMaxDepth(RvoGeomBcd* mesh, z32s x0, z32s y0, z32s x1, z32s y1);
SXL_API z64f RvoGeomBcd_RectangleMaxDepth(RvoGeomBcd* mesh, z32s x0, z32s y0, z32s x1, z32s y1);

enum RvoBcdViewCommand : z32s { // in place of an image mode
    RvoBcdViewCommand_HideMesh = 7,
    RvoBcdViewCommand_HideElements = 8
};
SXL_API z32s RvoGeomBcd_ViewImageMode(RvoGeomBcd* mesh); // RvoBcdImageMode
SXL_API zResult RvoGeomBcd_SetViewImageMode(RvoGeomBcd* mesh, z32s mode);
SXL_API zResult RvoGeomBcd_UpdateViewVertexTextureMap(RvoGeomBcd* mesh); // colours as the vertices' values

// Keeps only these bits in the flags of all facets and view points.
SXL_API zResult RvoGeomBcd_ResetSurfaceBit(RvoGeomBcd* mesh, z32u mask);
SXL_API zResult RvoGeomBcd_UpdateEditWindow(RvoGeomBcd* mesh);     // of the active element, and redraws
SXL_API zResult RvoGeomBcd_SetElementCoordinate(RvoGeomBcd* mesh); // turns the view to the active element
// Builds the views and the window for editing the active element; `load` takes its pose and size first.
SXL_API zResult RvoGeomBcd_SetupActiveElementView(RvoGeomBcd* mesh, z32s load);
// Centres a plane on what it sees of the mesh, with a margin of a tenth on each side.
SXL_API zResult RvoGeomBcd_SetPlaneDimension(RvoGeomBcd* mesh, RvoTransform3D* pose, zPoint3d64f* size);
