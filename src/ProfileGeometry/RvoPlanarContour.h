// Measures straight bands on the height maps of one or all sensors, and the motion between two sets of them.
//
// A job describes the bands of a sensor with a group (command 8515) of plane items, each with region items:
// its faces. The faces of the first plane are the reference: their pixels give the sensor a reference line.
// Those of the second one are measured: they are to lie at a nominal distance from that line. The motion, a
// turn about z and a shift, that brings those of all sensors there is the result.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RvoFilterSettings;
struct RvoSensorConfig;

SXL_CLASS(RvoPlanarContour);

SXL_API zResult RvoPlanarContour_Construct(RvoPlanarContour** tool, zAlloc* allocator);
SXL_API zResult RvoPlanarContour_SetSensorCount(RvoPlanarContour* tool, z32s count);
SXL_API zResult RvoPlanarContour_SetSensorIndex(RvoPlanarContour* tool, z32s index);
SXL_API zResult RvoPlanarContour_SetFrameIndex(RvoPlanarContour* tool, z32s index); // else the selected one
SXL_API zResult RvoPlanarContour_SetRepeat(RvoPlanarContour* tool, z32s count);     // of the fits: 1 and more
// In deviations from a plane, beyond which pixels don't belong to it: 1.5 and more.
SXL_API zResult RvoPlanarContour_SetEliminationFactor(RvoPlanarContour* tool, z64f factor);
SXL_API zResult RvoPlanarContour_SetPreFiltering(RvoPlanarContour* tool, const RvoFilterSettings* settings);
SXL_API zResult RvoPlanarContour_SetUseDebugMode(RvoPlanarContour* tool, const char* folder, z32s mode);
SXL_API zResult RvoPlanarContour_SetSensorConfig(RvoPlanarContour* tool, RvoSensorConfig* config); // borrowed

// The sensor of the index; its group is the item's second reference. The motion is fitted when the item's
// decision says so. `store` writes the bands into the sensor's data file.
SXL_API zResult RvoPlanarContour_Run(RvoPlanarContour* tool, RvoElementItem* item, z32s store);
// All sensors: the group of sensor s is reference s + 1.
SXL_API zResult RvoPlanarContour_RunMS(RvoPlanarContour* tool, RvoElementItem* item);
