// Finds how a line sensor leans on the X axis that carries it, from scans of a plate with pyramids at equal
// distances along X. The surface data have the scans as those of sensors 0, 1, and so on.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RvoPyramidGrid;
struct RVOElementSurfaceData;

SXL_CLASS(RvoPyramidGridScanCal);

SXL_API zResult RvoPyramidGridScanCal_Construct(RvoPyramidGridScanCal** tool, zAlloc* allocator);
SXL_API zResult RvoPyramidGridScanCal_SetSurface(RvoPyramidGridScanCal* tool, RVOElementSurfaceData* surface);
SXL_API zResult RvoPyramidGridScanCal_SetPyramidGrid(RvoPyramidGridScanCal* tool, RvoPyramidGrid* grid);
SXL_API zResult RvoPyramidGridScanCal_SetFrameCount(RvoPyramidGridScanCal* tool, z32s count); // of the scans
SXL_API zResult RvoPyramidGridScanCal_SetStep(RvoPyramidGridScanCal* tool, z32s step);
SXL_API zResult RvoPyramidGridScanCal_SetReportFileName(RvoPyramidGridScanCal* tool, const char* path);
// The item refers to a plane item for each scan, which has found its planes. They get the sensor's angles,
// and so does sensor 0 of the surface data. When the scans don't tell them, the item stays unmeasured, with a
// message. The masks get the numbers of the plate's faces: 0 for its top, -1 for what is none of them, and -2
// without a plane item.
SXL_API zResult RvoPyramidGridScanCal_Run(RvoPyramidGridScanCal* tool, RvoElementItem* item);
