// Aligns calibrated cameras with images of a checker board: not built, runs return 0.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RVOElementSurfaceData;
struct RvoSensorConfig;

SXL_CLASS(RvoCameraCheckerAlign);

SXL_API zResult RvoCameraCheckerAlign_Construct(RvoCameraCheckerAlign** tool, zAlloc* allocator);
SXL_API zResult RvoCameraCheckerAlign_SetSurface(RvoCameraCheckerAlign* tool, RVOElementSurfaceData* surface);
SXL_API zResult RvoCameraCheckerAlign_SetSensorConfig(RvoCameraCheckerAlign* tool, RvoSensorConfig* config);
SXL_API zResult RvoCameraCheckerAlign_SetCameraCount(RvoCameraCheckerAlign* tool, z32s count);
SXL_API zResult RvoCameraCheckerAlign_SetReportFileName(RvoCameraCheckerAlign* tool, const char* path);
SXL_API zResult RvoCameraCheckerAlign_Setup(RvoCameraCheckerAlign* tool); // after the links
SXL_API zResult RvoCameraCheckerAlign_Run(RvoCameraCheckerAlign* tool, RvoElementItem* item);
SXL_API zBool RvoCameraCheckerAlign_IsCalibSuccess(RvoCameraCheckerAlign* tool);
SXL_API zResult RvoCameraCheckerAlign_ResetFrameIndex(RvoCameraCheckerAlign* tool); // the job's
