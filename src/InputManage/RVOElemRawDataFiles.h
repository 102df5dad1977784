// Recorded raw data of sensors.
#pragma once

#include "Platform/Class.h"

struct RvoJobQueue;
struct RVOElementSurfaceData;
struct RvoSensorConfig;

SXL_CLASS(RVOElemRawDataFiles);

SXL_API zResult RVOElemRawDataFiles_SetSensorConfig(RVOElemRawDataFiles* files, RvoSensorConfig* config);
SXL_API zResult RVOElemRawDataFiles_SetSurfaceData(RVOElemRawDataFiles* files,
                                                   RVOElementSurfaceData* surface);
SXL_API zResult RVOElemRawDataFiles_SetJobQueue(RVOElemRawDataFiles* files, RvoJobQueue* queue);
