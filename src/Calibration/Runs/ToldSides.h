// Bodies that look the same mirrored don't show which way a table turns, nor which side of a sensor is up.
// Users check that once, and want to hear of it again only when something that matters to it has changed.
#pragma once

#include "Calibration/System/RvoSensorConfig.x.h"
#include "Calibration/System/TableTurn.h"
#include "Platform/Numbers.h"

// What a sensor's sides rest on, as it is set now; never 0. `size` is that of a body which counts, too, mm.
inline z32s settingsOfSides(RvoSensorConfig* config, z32s sensor, z64f size = 0) {
    const RvoSensorConfigSensor& set = config->block.sensors[sensor];
    RvoGlobalParams* const params = config->GlobalParams;
    const z32s parts[] = {set.XReversed,
                          set.YReversed,
                          set.ZReversed,
                          hasTurnedBack(config, 0),
                          set.SensorType,
                          set.SeriesNumber,
                          params ? RvoGlobalParams_InvertY(params) : 0,
                          params ? RvoGlobalParams_RotationMode(params) : 0,
                          roundInt32(size * 1000)};
    z32u sum = 1;
    for (const z32s part : parts) sum = 1000003 * sum + z32u(part);
    return z32s(sum | 1);
}
inline bool isToldOfSides(RvoSensorConfig* config, z32s sensor, z64f size = 0) {
    return config->block.sensors[sensor].ToldSides == settingsOfSides(config, sensor, size);
}
inline void noteToldSides(RvoSensorConfig* config, z32s sensor, bool isTold, z64f size = 0) {
    config->block.sensors[sensor].ToldSides = isTold ? settingsOfSides(config, sensor, size) : 0;
}
