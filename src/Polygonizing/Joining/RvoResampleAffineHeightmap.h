// Puts height maps on a new grid with the affine corrections of their sensors.
#pragma once

#include "Platform/Declare.h"

struct RVOElementSurfaceData;
struct RvoFilterSettings;
struct RvoSensorConfig;

SXL_CLASS(RvoResampleAffineHeightmap);

SXL_API zResult RvoResampleAffineHeightmap_Construct(RvoResampleAffineHeightmap** tool, zAlloc* allocator);
SXL_API zResult RvoResampleAffineHeightmap_SetSurface(RvoResampleAffineHeightmap* tool,
                                                      RVOElementSurfaceData* surface);
SXL_API zResult RvoResampleAffineHeightmap_SetSensorConfig(RvoResampleAffineHeightmap* tool,
                                                           RvoSensorConfig* config);
SXL_API zResult RvoResampleAffineHeightmap_SetSensorCount(RvoResampleAffineHeightmap* tool, z32s count);
SXL_API zResult RvoResampleAffineHeightmap_SetActiveSensor(RvoResampleAffineHeightmap* tool, z32s sensor);
SXL_API zResult RvoResampleAffineHeightmap_SetFrameIndex(RvoResampleAffineHeightmap* tool, z32s frame);
SXL_API zResult RvoResampleAffineHeightmap_SetPreFiltering(RvoResampleAffineHeightmap* tool,
                                                           const RvoFilterSettings* filter);
SXL_API zResult RvoResampleAffineHeightmap_SetInvertY(RvoResampleAffineHeightmap* tool, z32s invert);
SXL_API zResult RvoResampleAffineHeightmap_SetResampleMode(RvoResampleAffineHeightmap* tool, z32s mode);
SXL_API zResult RvoResampleAffineHeightmap_SetWorkingResampleRate(RvoResampleAffineHeightmap* tool,
                                                                  z64f rate);
// In place of what the mode and the rate give.
SXL_API zResult RvoResampleAffineHeightmap_SetOutputScale(RvoResampleAffineHeightmap* tool,
                                                          zPoint3d64f scale);
SXL_API zResult RvoResampleAffineHeightmap_Run(RvoResampleAffineHeightmap* tool); // the active sensor
SXL_API zResult RvoResampleAffineHeightmap_RunMultiSensor(RvoResampleAffineHeightmap* tool);
