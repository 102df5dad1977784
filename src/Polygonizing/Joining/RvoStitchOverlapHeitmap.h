// Joins a continuous scan frame by frame. The tool keeps the rows that are still open between runs.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RVOElementSurfaceData;
struct RvoSensorConfig;

SXL_CLASS(RvoStitchOverlapHeitmap);

SXL_API zResult RvoStitchOverlapHeitmap_Construct(RvoStitchOverlapHeitmap** tool, zAlloc* allocator);
SXL_API zResult RvoStitchOverlapHeitmap_SetSurface(RvoStitchOverlapHeitmap* tool,
                                                   RVOElementSurfaceData* surface);
SXL_API zResult RvoStitchOverlapHeitmap_SetSensorConfig(RvoStitchOverlapHeitmap* tool,
                                                        RvoSensorConfig* config);
SXL_API zResult RvoStitchOverlapHeitmap_SetUp(RvoStitchOverlapHeitmap* tool); // after the links
SXL_API zResult RvoStitchOverlapHeitmap_Run(RvoStitchOverlapHeitmap* tool, RvoElementItem* item);
// Drops the scan: the next frame starts a new one.
SXL_API zResult RvoStitchOverlapHeitmap_Release(RvoStitchOverlapHeitmap* tool);
