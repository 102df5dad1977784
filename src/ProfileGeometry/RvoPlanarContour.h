// Extracts the contours of plane faces from the height maps of one or all sensors.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RvoFilterSettings;
struct RvoSensorConfig;

SXL_CLASS(RvoPlanarContour);

SXL_API zResult RvoPlanarContour_Construct(RvoPlanarContour** tool, zAlloc* allocator);
SXL_API zResult RvoPlanarContour_SetSensorCount(RvoPlanarContour* tool, z32s count);
SXL_API zResult RvoPlanarContour_SetSensorIndex(RvoPlanarContour* tool, z32s index);
SXL_API zResult RvoPlanarContour_SetFrameIndex(RvoPlanarContour* tool, z32s index);
SXL_API zResult RvoPlanarContour_SetPreFiltering(RvoPlanarContour* tool, const RvoFilterSettings* settings);
SXL_API zResult RvoPlanarContour_SetUseDebugMode(RvoPlanarContour* tool, const char* folder, z32s mode);
SXL_API zResult RvoPlanarContour_SetSensorConfig(RvoPlanarContour* tool, RvoSensorConfig* config); // borrowed
// The sensor of the index. `store` keeps the data of its faces.
SXL_API zResult RvoPlanarContour_Run(RvoPlanarContour* tool, RvoElementItem* item, z32s store);
SXL_API zResult RvoPlanarContour_RunMS(RvoPlanarContour* tool, RvoElementItem* item); // all sensors
