// The one place where calibrations write a sensor's pose. A tool tests all its sensors first: a configuration
// that is partly new would be worse than an old one.
#pragma once

#include "Calibration/System/RvoSensorConfig.h"

struct RvoElementItem;

struct SensorResult {
    z32s sensor;
    RvoCoordinate main, pose;
    RvoElementItem* item; // gets the sensor's place in the common frame; or null
    RvoCoordinate rigid = {};
};
zResult storeSensor(RvoSensorConfig* config, const SensorResult& result);
