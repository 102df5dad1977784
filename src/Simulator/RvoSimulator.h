// Scans a virtual scene.
#pragma once

#include "Platform/Class.h"

struct RvoJobQueue;
struct RvoSensorConfig;

SXL_CLASS(RvoSimulator);

SXL_API zResult RvoSimulator_SetSensorConfig(RvoSimulator* simulator, RvoSensorConfig* config);
SXL_API zResult RvoSimulator_SetJobQueue(RvoSimulator* simulator, RvoJobQueue* queue);
