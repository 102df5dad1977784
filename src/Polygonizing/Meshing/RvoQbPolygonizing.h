// Makes one mesh of the sensors' height maps.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RvoElementMapIO;
struct RVOElementSurfaceData;

SXL_CLASS(RvoQbPolygonizing);

SXL_API zResult RvoQbPolygonizing_Construct(RvoQbPolygonizing** tool, zAlloc* allocator);
SXL_API zResult RvoQbPolygonizing_SetSurface(RvoQbPolygonizing* tool, RVOElementSurfaceData* surface);
SXL_API zResult RvoQbPolygonizing_SetElementMapIO(RvoQbPolygonizing* tool, RvoElementMapIO* store);
// For whoever stores the mesh: the tool writes no file.
SXL_API zResult RvoQbPolygonizing_SetBcdFileName(RvoQbPolygonizing* tool, const char* path, z32s store);
SXL_API zResult RvoQbPolygonizing_SetBcdTemplateName(RvoQbPolygonizing* tool, const char* path, z32s used);
// How maps that overlap are joined (0: not at all), and up to which distance. Items may have settings of
// their own, which come first.
SXL_API zResult RvoQbPolygonizing_RepairMode(RvoQbPolygonizing* tool, z32s mode);
SXL_API zResult RvoQbPolygonizing_SetTolerance(RvoQbPolygonizing* tool, z64f millimetres);
// Above 1, masks tell how good a pixel is. Where maps overlap, the better ones count more.
SXL_API zResult RvoQbPolygonizing_SetMaskMax(RvoQbPolygonizing* tool, z16s best);
// The mesh goes into the surface data. A run without one succeeds, too.
SXL_API zResult RvoQbPolygonizing_Run(RvoQbPolygonizing* tool, RvoElementItem* item);
// The selected sensor's map, in the sensor's own frame.
SXL_API zResult RvoQbPolygonizing_RunSingleMap(RvoQbPolygonizing* tool, RVOElementSurfaceData* surface,
                                               z64f unused);
SXL_API z32s RvoQbPolygonizing_Success(RvoQbPolygonizing* tool);
