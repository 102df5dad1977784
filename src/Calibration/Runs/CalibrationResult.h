// The one place where calibrations write a sensor's pose. A tool tests all its sensors first: a configuration
// that is partly new would be worse than an old one.
#pragma once

#include "Calibration/System/RvoSensorConfig.h"
#include "Platform/Class.h"

struct RvoElementItem;

struct SensorResult { // a point p of a scan lies at pose * rigid * main * p in the common frame
    z32s sensor;
    RvoCoordinate main, pose;
    RvoElementItem* item; // gets the sensor's place in the common frame; or null
    RvoCoordinate rigid = {};
};
zResult storeSensor(RvoSensorConfig* config, const SensorResult& result);

// All sensors that a calibration has placed together. The common frame lies as its body does: cameras that
// have their places go with the sensors, if these stand to each other as before. Else nobody knows where the
// cameras are now, and they stay as they were.
zResult storeSensors(RvoSensorConfig* config, const Buffer<SensorResult>& results);

constexpr z32s extrinsic = 2; // the status of a calibrated camera that has its place
