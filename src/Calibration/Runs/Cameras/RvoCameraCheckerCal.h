// Calibrates cameras with images of a checker board.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RVOElementInputDirs;
struct RVOElementSurfaceData;
struct RvoSensorConfig;

SXL_CLASS(RvoCameraCheckerCal);

SXL_API zResult RvoCameraCheckerCal_Construct(RvoCameraCheckerCal** tool, zAlloc* allocator);
SXL_API zResult RvoCameraCheckerCal_SetSurface(RvoCameraCheckerCal* tool, RVOElementSurfaceData* surface);
SXL_API zResult RvoCameraCheckerCal_SetSensorConfig(RvoCameraCheckerCal* tool, RvoSensorConfig* config);
SXL_API zResult RvoCameraCheckerCal_Setup(RvoCameraCheckerCal* tool); // after the links
SXL_API zResult RvoCameraCheckerCal_SetReportFileName(RvoCameraCheckerCal* tool, const char* path);
SXL_API zResult RvoCameraCheckerCal_SetExternalDirectory(RvoCameraCheckerCal* tool,
                                                         RVOElementInputDirs* folders); // may be null
SXL_API zResult RvoCameraCheckerCal_SetCameraCount(RvoCameraCheckerCal* tool, z32s count);
// Takes the images of one frame. With the last one it calibrates.
SXL_API zResult RvoCameraCheckerCal_Run(RvoCameraCheckerCal* tool, RvoElementItem* item);
SXL_API zBool RvoCameraCheckerCal_IsCalibSuccess(RvoCameraCheckerCal* tool);
SXL_API zResult RvoCameraCheckerCal_ResetFrameIndex(RvoCameraCheckerCal* tool); // the job's too
