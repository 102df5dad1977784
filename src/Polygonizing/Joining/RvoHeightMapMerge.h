// Merges the frames of a scan by their poses. The tool keeps the merged map between runs.
#pragma once

#include "Platform/Declare.h"

struct RVOElementSurfaceData;
struct RvoSensorConfig;

SXL_CLASS(RvoHeightMapMerge);

SXL_API zResult RvoHeightMapMerge_Construct(RvoHeightMapMerge** tool, zAlloc* allocator);
SXL_API zResult RvoHeightMapMerge_SetSurface(RvoHeightMapMerge* tool, RVOElementSurfaceData* surface);
SXL_API zResult RvoHeightMapMerge_SetSensorConfig(RvoHeightMapMerge* tool, RvoSensorConfig* config);
SXL_API zResult RvoHeightMapMerge_Run(RvoHeightMapMerge* tool);
