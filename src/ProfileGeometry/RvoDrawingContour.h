// Contours that the user draws. Control points, the contour's references, say where it runs; samples at equal
// steps, its profile, are what everything else reads. Both are kept in step here.
//
// A contour's pose is that of its plane, LowThreshold its step, AngleMax the width of its rim as a body.
// Functions that find nothing to do return 1.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RvoGeomBcd;

SXL_CLASS(RvoDrawingContour);

// ---- single calls

// Draws the outline anew beside control points that have moved, and keeps the rest.
SXL_API zResult DrawingContour_UpdateMarkingContour(RvoElementItem* contour);
// Draws the ellipse of the contour's dimension, which has eight handles for references.
SXL_API zResult DrawingContour_UpdateDrawingContour(RvoElementItem* contour, z16s unused);
// Adds a control point on the outline, near a place in the contour's plane.
SXL_API zResult DrawingContour_AddContourPoint(RvoGeomBcd* mesh, RvoElementItem* contour, z64f x, z64f y);
// Applies a command, from RvoCommand_PointVertexDelete to PointVertexToOpen, to the control points that are
// selected in the mesh's elements.
SXL_API zResult DrawingContour_EditingControlPoints(RvoGeomBcd* mesh, z32s command);

// ---- the same as an object; everything is borrowed

SXL_API zResult RvoDrawingContour_Construct(RvoDrawingContour** drawing, zAlloc* allocator);
SXL_API zResult DrawingContour_SetContourItem(RvoDrawingContour* drawing, RvoElementItem* contour);
SXL_API zResult DrawingContour_SetBcdFile(RvoDrawingContour* drawing, RvoGeomBcd* mesh);
SXL_API zResult DrawingContour_SetCommand(RvoDrawingContour* drawing, z32s command);
SXL_API zResult RvoDrawingContour_Run(RvoDrawingContour* drawing);

// Makes the contour the half section of a body that turns about its y axis: x isn't negative, normals point
// outwards, and the dimension holds the diameter and the height.
SXL_API zResult RvoDrawingContour_Alignment(RvoDrawingContour* drawing);

// ---- the marking map: a closed contour's plane in cells, and what belongs to which vertex of a mesh

// Smooths the contour's normals, limits its step and makes the map. 0 without a contour.
SXL_API zResult RvoDrawingContour_CreateMarkenMap(RvoDrawingContour* drawing);
// Of zPoint3d32s: the cell of the vertex that a cell belongs to; the vertex, or -3 outside; and how far a
// rounded rim lies back there, in steps of the resolution. The contour's samples are the first vertices.
SXL_API zArray2* RvoDrawingContour_MaskenMap(RvoDrawingContour* drawing); // the drawing's own
SXL_API z32s RvoDrawingContour_VertexCount(RvoDrawingContour* drawing);
SXL_API z64f RvoDrawingContour_MapScale(RvoDrawingContour* drawing); // the size of a cell
SXL_API z64f RvoDrawingContour_MapMinimumX(RvoDrawingContour* drawing);
SXL_API z64f RvoDrawingContour_MapMinimumY(RvoDrawingContour* drawing);
SXL_API z64f RvoDrawingContour_Resolution(RvoDrawingContour* drawing);
