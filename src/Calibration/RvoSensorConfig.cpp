/*
 * Runs the configuration's field lists through macros. Each list first goes through the BLOCK_
 * macros with PROVE, in a namespace of its own, so that Block can name another struct each time.
 * Two lists then go through the DEFINE_ macros for RvoSensorConfig.
 */
#include "Calibration/RvoSensorConfig.x.h"

DEFINE_CLASS(RvoSensorConfig)

namespace axisLayout {
using Block = RvoSensorConfigAxis;
#define FIELD(kind, ...) BLOCK_##kind(PROVE, __VA_ARGS__)
#include "Calibration/RvoSensorConfigAxis.fields.h"
}
namespace sensorLayout {
using Block = RvoSensorConfigSensor;
#define FIELD(kind, ...) BLOCK_##kind(PROVE, __VA_ARGS__)
#include "Calibration/RvoSensorConfigSensor.fields.h"
}
namespace frameLayout {
using Block = RvoSensorConfigFrame;
#define FIELD(kind, ...) BLOCK_##kind(PROVE, __VA_ARGS__)
#include "Calibration/RvoSensorConfigFrame.fields.h"
}
namespace cameraLayout {
using Block = RvoSensorConfigCamera;
#define FIELD(kind, ...) BLOCK_##kind(PROVE, __VA_ARGS__)
#include "Calibration/RvoSensorConfigCamera.fields.h"
}
namespace blockLayout {
using Block = RvoSensorConfigBlock;
#define FIELD(kind, ...) BLOCK_##kind(PROVE, __VA_ARGS__)
#include "Calibration/RvoSensorConfig.fields.h"
}

#define FIELD(kind, ...) DEFINE_##kind(RvoSensorConfig, block, __VA_ARGS__)
#include "Calibration/RvoSensorConfig.fields.h"
// These fields lie in a nested struct, so they are reached through block.sensors.
#define FIELD(kind, ...) DEFINE_##kind(RvoSensorConfig, block.sensors, __VA_ARGS__)
#include "Calibration/RvoSensorConfigSensor.fields.h"
