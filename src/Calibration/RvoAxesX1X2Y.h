// A stage with the axes X1, X2 and Y.
#pragma once

#include "Platform/Class.h"

struct RvoSensorConfig;

SXL_CLASS(RvoAxesX1X2Y);

SXL_API zResult RvoAxesX1X2Y_Construct(RvoAxesX1X2Y** axes, zAlloc* allocator);
SXL_API zResult RvoAxesX1X2Y_Clone(RvoAxesX1X2Y* source,
                                   RvoAxesX1X2Y** axes); // `axes` is set on success only
SXL_API zResult RvoAxesX1X2Y_SetSensorConfig(RvoAxesX1X2Y* axes, RvoSensorConfig* config);
SXL_API zResult RvoAxesX1X2Y_Setup(RvoAxesX1X2Y* axes); // takes the stage from the configuration
