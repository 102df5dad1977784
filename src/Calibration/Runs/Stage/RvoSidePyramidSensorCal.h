// Calibrates sensors and motion axes with a plate that has pyramids at its sides.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Geometry/Vector.h"

struct RvoElementItem;
struct RVOElementSurfaceData;
struct RvoSidePyramid;

SXL_CLASS(RvoSidePyramidSensorCal);

SXL_API zResult RvoSidePyramidSensorCal_Construct(RvoSidePyramidSensorCal** tool, zAlloc* allocator);
SXL_API zResult RvoSidePyramidSensorCal_SetSurface(RvoSidePyramidSensorCal* tool,
                                                   RVOElementSurfaceData* surface);
SXL_API zResult RvoSidePyramidSensorCal_SetPyramidPlate(RvoSidePyramidSensorCal* tool, RvoSidePyramid* body);
SXL_API zResult RvoSidePyramidSensorCal_SetReportFileName(RvoSidePyramidSensorCal* tool, const char* path);
SXL_API zResult RvoSidePyramidSensorCal_SetActiveSensor(RvoSidePyramidSensorCal* tool, z32s sensor);
SXL_API zResult RvoSidePyramidSensorCal_SetFrameCount(RvoSidePyramidSensorCal* tool, z32s count);
SXL_API zResult RvoSidePyramidSensorCal_SetSensorCount(RvoSidePyramidSensorCal* tool, z32s count);
SXL_API zResult RvoSidePyramidSensorCal_SetStep(RvoSidePyramidSensorCal* tool, z32s step);
// One sensor after the other, each in a run of its own. With `useResultFiles` the runs hand their results on
// in files, from which the final step aligns all sensors.
SXL_API zResult RvoSidePyramidSensorCal_Run(RvoSidePyramidSensorCal* tool, RvoElementItem* item,
                                            z32s useResultFiles);
SXL_API zResult RvoSidePyramidSensorCal_RunFinal(RvoSidePyramidSensorCal* tool, RvoElementItem* item,
                                                 z32s useResultFiles);
SXL_API z32s RvoSidePyramidSensorCal_IsFinal(RvoSidePyramidSensorCal* tool); // it has done that step
// All sensors, and the final step.
SXL_API zResult RvoSidePyramidSensorCal_RunMultiSensor(RvoSidePyramidSensorCal* tool, RvoElementItem* item);
// The same for a stage that the drives X1, X2 and Y move.
SXL_API zResult RvoSidePyramidSensorCal_RunMultiSensorX1X2Y(RvoSidePyramidSensorCal* tool,
                                                            RvoElementItem* item);

// Where such a stage stands: X, Y and its rotation in degrees, and the drives X1, X2 and Y.
SXL_API zPoint3d64f RvoSidePyramidSensorCal_XYR_To_X1X2Y(RvoSidePyramidSensorCal* tool, zPoint3d64f pose);
SXL_API zPoint3d64f RvoSidePyramidSensorCal_X1X2Y_To_XYR(RvoSidePyramidSensorCal* tool, zPoint3d64f drives);
