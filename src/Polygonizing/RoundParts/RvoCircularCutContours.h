// Cuts a part that was scanned all around an axis into circular contours.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RvoElementMapIO;
struct RVOElementSurfaceData;
struct RvoSensorConfig;

SXL_CLASS(RvoCircularCutContours);

SXL_API zResult RvoCircularCutContours_Construct(RvoCircularCutContours** tool, zAlloc* allocator);
SXL_API zResult RvoCircularCutContours_SetSurface(RvoCircularCutContours* tool,
                                                  RVOElementSurfaceData* surface);
SXL_API zResult RvoCircularCutContours_SetSensorConfig(RvoCircularCutContours* tool, RvoSensorConfig* config);
SXL_API zResult RvoCircularCutContours_SetElemMapIo(RvoCircularCutContours* tool,
                                                    RvoElementMapIO* store); // gets the items of the contours
SXL_API zResult RvoCircularCutContours_Run(RvoCircularCutContours* tool, RvoElementItem* item);
