// Corrects the height maps of the sensors' frames and makes one mesh of them.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RvoElementMapIO;
struct RVOElementSurfaceData;
struct RvoSensorConfig;

SXL_CLASS(RvoOffsetHeightToBcd);

SXL_API zResult RvoOffsetHeightToBcd_Construct(RvoOffsetHeightToBcd** tool, zAlloc* allocator);
SXL_API zResult RvoOffsetHeightToBcd_SetSurface(RvoOffsetHeightToBcd* tool, RVOElementSurfaceData* surface);
SXL_API zResult RvoOffsetHeightToBcd_SetSensorConfig(RvoOffsetHeightToBcd* tool, RvoSensorConfig* config);
SXL_API zResult RvoOffsetHeightToBcd_SetElementMapIO(RvoOffsetHeightToBcd* tool, RvoElementMapIO* store);
// Corrects only, what isn't corrected yet, and notes it in the element map.
SXL_API zResult RvoOffsetHeightToBcd_AffineCorrectionAll(RvoOffsetHeightToBcd* tool);
SXL_API zResult RvoOffsetHeightToBcd_Run(RvoOffsetHeightToBcd* tool,
                                         RvoElementItem* item); // the mesh goes into the surface data
