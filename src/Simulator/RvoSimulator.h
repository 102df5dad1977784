// The scan simulator: what sensors would see of a virtual scene.
#pragma once

#include "Platform/Class.h"

struct RvoGeomBcd;
struct RvoJobQueue;
struct RvoSensorConfig;

SXL_CLASS(RvoSimulator);

SXL_API zResult RvoSimulator_SetSensorConfig(RvoSimulator* simulator, RvoSensorConfig* config);
SXL_API zResult RvoSimulator_SetJobQueue(RvoSimulator* simulator, RvoJobQueue* queue);

SXL_API z32s RvoSimulator_RvoDataSource(RvoSimulator* simulator);  // 0 top, 1 bottom, 4 both
SXL_API RvoGeomBcd* RvoSimulator_BcdFile(RvoSimulator* simulator); // the scene; null when there is none

// The maps of the sensors 0 to 5, which stay the simulator's. Null when there is none. Slots have a grid of
// their own, which may differ from that of the configured sensors.
SXL_API zArray2* RvoSimulator_SlotRange(RvoSimulator* simulator, z32s slot);
SXL_API zArray2* RvoSimulator_SlotRawRange(RvoSimulator* simulator, z32s slot);
SXL_API zArray2* RvoSimulator_SlotIntensity(RvoSimulator* simulator, z32s slot);
SXL_API zPoint3d64f RvoSimulator_SlotScale(RvoSimulator* simulator, z32s slot);
SXL_API zPoint3d64f RvoSimulator_SlotOffset(RvoSimulator* simulator, z32s slot);
