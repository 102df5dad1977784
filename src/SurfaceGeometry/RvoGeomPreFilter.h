// Removes outliers from the current height map of the surface data, smooths it and fills its gaps, as the
// job's filter settings say: by medians and means over windows, as hosts know them. Jobs filter their input
// themselves, and keep bends and steps.
#pragma once

#include "Platform/Declare.h"

struct RVOElementSurfaceData;
struct RvoFilterSettings;

SXL_CLASS(RvoGeomPreFilter);

SXL_API zResult RvoGeomPreFilter_Construct(RvoGeomPreFilter** filter, zAlloc* allocator);
SXL_API zResult RvoGeomPreFilter_Run(RvoGeomPreFilter* filter, RVOElementSurfaceData* surface,
                                     const RvoFilterSettings* settings);
