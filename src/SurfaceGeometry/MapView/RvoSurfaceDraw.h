// The host's view of a height map: from above, as a surface in space, or from the sensor among other frames.
//
// The host gives the view an element and a size, selects a sensor and a frame, hands on its mouse events, and
// fetches the picture whenever it wants to show it. Pictures have three bytes a pixel: blue, green, red.
// Their first row is the lowest. Mouse positions count in pixels from its first one.
//
// The view borrows all that it is given. It looks for the selected maps anew in every call, so a job may run
// and replace them in between.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Names/RvoGeomUnits.h"

struct RVOElementSurfaceData;
struct RvoElement;
struct RvoElementItem;
struct RvoJobQueue;
struct RvoPalette;

SXL_CLASS(RvoSurfaceDraw);

// What the mouse does. The first three also select the kind of view, and marking needs the one from above.
enum RvoSurfaceDrawMode : z32s {
    RvoSurfaceDrawMode_Space = 300,
    RvoSurfaceDrawMode_Top = 301,
    RvoSurfaceDrawMode_Sensor = 308,
    RvoSurfaceDrawMode_Line = 312,
    RvoSurfaceDrawMode_Rectangle = 313,
    RvoSurfaceDrawMode_Circle = 314,
    RvoSurfaceDrawMode_Ellipse = 315,
    RvoSurfaceDrawMode_Polygon = 319,
    RvoSurfaceDrawMode_Brush = 340, // the smallest of eight
    // Commands. All but the first lead back to the mode of the view.
    RvoSurfaceDrawMode_ClearMarkings = 310,
    RvoSurfaceDrawMode_Fit = 304,
    RvoSurfaceDrawMode_Nothing = 305,
    RvoSurfaceDrawMode_UseMarkings = 349,
    RvoSurfaceDrawMode_Keep = 350, // changes nothing
    RvoSurfaceDrawMode_ToggleIntensity = 351,
    RvoSurfaceDrawMode_SetReference = 352,
    RvoSurfaceDrawMode_RemoveReference = 353
};

SXL_API zResult RvoSurfaceDraw_Construct(RvoSurfaceDraw** view, zAlloc* allocator);

// ---- links

SXL_API zResult RvoSurfaceDraw_SetElement(RvoSurfaceDraw* view, RvoElement* element); // brings all the others
SXL_API zResult RvoSurfaceDraw_SetSurface(RvoSurfaceDraw* view, RVOElementSurfaceData* surface);
SXL_API zResult RvoSurfaceDraw_SetJobQueue(RvoSurfaceDraw* view, RvoJobQueue* queue);
SXL_API zResult RvoSurfaceDraw_SetPalette(RvoSurfaceDraw* view, RvoPalette* palette);

// ---- selection and size

SXL_API zResult RvoSurfaceDraw_SetSensorIndex(RvoSurfaceDraw* view, z32s sensor);
SXL_API zResult RvoSurfaceDraw_SetFrameIndex(RvoSurfaceDraw* view, z32s frame); // -1 - n shows output slot n
SXL_API zResult RvoSurfaceDraw_SetViewSize(RvoSurfaceDraw* view, z32s width,
                                           z32s height); // for the next Resize
SXL_API zResult RvoSurfaceDraw_SetScaleSize(RvoSurfaceDraw* view, z32s width, z32s height);
// Looks for the selected maps; with `reset` the whole map is shown. Resize does it for a new view size.
SXL_API zResult RvoSurfaceDraw_Setup(RvoSurfaceDraw* view, z32s reset);
SXL_API zResult RvoSurfaceDraw_Resize(RvoSurfaceDraw* view, z32s reset);
SXL_API zResult RvoSurfaceDraw_Sleep(RvoSurfaceDraw* view); // frees what the next Resize makes again

// ---- pictures, which stay the view's own: maps of z8u with three bytes a pixel

SXL_API zArray2* RvoSurfaceDraw_BmpArray(RvoSurfaceDraw* view); // draws; null before the first Resize
SXL_API zArray2* RvoSurfaceDraw_ScaleArray(RvoSurfaceDraw* view);

// ---- what is shown

SXL_API zResult RvoSurfaceDraw_ResetDataRange(RvoSurfaceDraw* view);                 // the whole map
SXL_API zResult RvoSurfaceDraw_SetRangeZ(RvoSurfaceDraw* view, z64f low, z64f high); // of the colours
// Moves the surface by pixels; a factor above 1 shows more of it.
SXL_API zResult RvoSurfaceDraw_SetZoomScaleXY(RvoSurfaceDraw* view, z32s dx, z32s dy, z64f factor);
SXL_API zResult RvoSurfaceDraw_ChangeCenter(RvoSurfaceDraw* view, z64f x, z64f y); // x and y aren't read
SXL_API zResult RvoSurfaceDraw_SetScaleRange(RvoSurfaceDraw* view);                // the axes' scales

// x and y in millimetres from the middle of the map, z as measured.
SXL_API z64f RvoSurfaceDraw_MinX(RvoSurfaceDraw* view);
SXL_API z64f RvoSurfaceDraw_MaxX(RvoSurfaceDraw* view);
SXL_API z64f RvoSurfaceDraw_MinY(RvoSurfaceDraw* view);
SXL_API z64f RvoSurfaceDraw_MaxY(RvoSurfaceDraw* view);
SXL_API z64f RvoSurfaceDraw_MinZ(RvoSurfaceDraw* view);
SXL_API z64f RvoSurfaceDraw_MaxZ(RvoSurfaceDraw* view);
SXL_API RvoScaleRange RvoSurfaceDraw_ScaleRangeX(RvoSurfaceDraw* view);
SXL_API RvoScaleRange RvoSurfaceDraw_ScaleRangeY(RvoSurfaceDraw* view);
SXL_API RvoScaleRange RvoSurfaceDraw_ScaleRangeZ(RvoSurfaceDraw* view);

SXL_API z32s RvoSurfaceDraw_Status(RvoSurfaceDraw* view); // 1 when there is a map to show
SXL_API const char* RvoSurfaceDraw_Label(RvoSurfaceDraw* view);

// The sensor's group, which is added to the job. Of the items in its RvoElementItem_RefTab, those with a
// RvoElementItem_DisplayStatus are drawn over the surface: see examples/report.cpp.
SXL_API RvoElementItem* RvoSurfaceDraw_ActiveItem(RvoSurfaceDraw* view);
SXL_API z32s RvoSurfaceDraw_ImageSizeX(RvoSurfaceDraw* view); // of the map
SXL_API z32s RvoSurfaceDraw_ImageSizeY(RvoSurfaceDraw* view);
SXL_API z32s RvoSurfaceDraw_ValidPointCount(RvoSurfaceDraw* view);
SXL_API z64f RvoSurfaceDraw_ZoomValue(RvoSurfaceDraw* view); // pixels a millimetre

// ---- the mouse. Buttons: 1 moves or turns, 2 turns or moves, 4 tilts, 5 spins. While marking, 2 takes the
// last marking away or ends a polygon.

SXL_API z32s RvoSurfaceDraw_SetDrawMode(RvoSurfaceDraw* view, z32s mode); // the mode that it leads to
SXL_API z32s RvoSurfaceDraw_DrawMode(RvoSurfaceDraw* view);
SXL_API zResult RvoSurfaceDraw_SetMouseDown(RvoSurfaceDraw* view, z32s x, z32s y, z32s buttons);
SXL_API zResult RvoSurfaceDraw_SetMouseMove(RvoSurfaceDraw* view, z32s x, z32s y);
SXL_API z32s RvoSurfaceDraw_SetMouseUp(RvoSurfaceDraw* view, z32s x, z32s y); // the change mode
SXL_API zResult RvoSurfaceDraw_SetMouseWheel(RvoSurfaceDraw* view, z32s x, z32s y, z16s delta);
SXL_API z32s RvoSurfaceDraw_ChangeMode(RvoSurfaceDraw* view);
SXL_API zResult RvoSurfaceDraw_ResetChangeMode(RvoSurfaceDraw* view);     // to 1
SXL_API zPoint3d64f RvoSurfaceDraw_SurfacePosition(RvoSurfaceDraw* view); // under the mouse

// The point that a pixel shows, in the map's axes and in the world's. With `flat` its height is 0.
SXL_API zPoint3d64f RvoSurfaceDraw_PixelToLocal(RvoSurfaceDraw* view, z32s x, z32s y, z32s flat);
SXL_API zPoint3d64f RvoSurfaceDraw_PixelToWorld(RvoSurfaceDraw* view, z32s x, z32s y, z32s flat);

// ---- markings

// From the last press to the last position: 2 point, 3 line, 4 circle, 5 ellipse, 6 rectangle, 7 the polygon.
// With `remove` the last marking goes instead.
SXL_API zResult RvoSurfaceDraw_AddMarking(RvoSurfaceDraw* view, z16s type, z32s remove);
SXL_API zResult RvoSurfaceDraw_ClearMarkings(RvoSurfaceDraw* view); // those of the brush, too
SXL_API zArrayList* RvoSurfaceDraw_Polygon(RvoSurfaceDraw* view);   // zPoint3d32s, not closed yet
// Marks valid pixels of the map along a line in the view, or takes their marks away.
SXL_API zResult RvoSurfaceDraw_PaintBrush(RvoSurfaceDraw* view, z32s x0, z32s y0, z32s x1, z32s y1,
                                          z32s mark);

// ---- the sensor and its references, which the view from the sensor shows as well

SXL_API zResult RvoSurfaceDraw_SetAsReference(RvoSurfaceDraw* view);
SXL_API zResult RvoSurfaceDraw_RemoveReference(RvoSurfaceDraw* view);
SXL_API zResult RvoSurfaceDraw_CheckReferenceExists(RvoSurfaceDraw* view); // 1, 0 or a failure
// 18 gives the sensor the pose of the view in space; 53, 59 and 60 mirror its y, x and z. Setup shows it.
SXL_API zResult RvoSurfaceDraw_SetSensorConfig(RvoSurfaceDraw* view, z32s command);
SXL_API z32s RvoSurfaceDraw_SensorConfig(RvoSurfaceDraw* view, z32s command); // whether it is mirrored

// ---- the steps of drawing, which the functions above take

SXL_API zResult RvoSurfaceDraw_UpdateDataRange(RvoSurfaceDraw* view);
SXL_API zResult RvoSurfaceDraw_AllocateBuffers(RvoSurfaceDraw* view);
SXL_API zResult RvoSurfaceDraw_UpdateScaleArray(RvoSurfaceDraw* view);
SXL_API zResult RvoSurfaceDraw_UpdateViewMatrix(RvoSurfaceDraw* view);
SXL_API zResult RvoSurfaceDraw_UpdatePixelMap(RvoSurfaceDraw* view);
SXL_API zResult RvoSurfaceDraw_UpdateBmp(RvoSurfaceDraw* view);
SXL_API zResult RvoSurfaceDraw_DrawElementItems(RvoSurfaceDraw* view);
SXL_API zResult RvoSurfaceDraw_DrawMarkings(RvoSurfaceDraw* view);
SXL_API zResult RvoSurfaceDraw_DrawCoordinateAxes(RvoSurfaceDraw* view);
SXL_API zResult RvoSurfaceDraw_DrawSensors(RvoSurfaceDraw* view);
SXL_API zResult RvoSurfaceDraw_UseMarkings(RvoSurfaceDraw* view);     // does nothing
SXL_API zResult RvoSurfaceDraw_RestoreDrawMode(RvoSurfaceDraw* view); // the one of the kind of view
