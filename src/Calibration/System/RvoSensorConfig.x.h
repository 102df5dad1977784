// The measuring system from inside.
#pragma once

#include "Calibration/System/RvoSensorConfig.h"
#include "Platform/Class.h"

struct RvoSensorConfigAxis {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfigAxis.fields.h"
};
static_assert(sizeof(RvoSensorConfigAxis) == 344);

struct RvoSensorConfigSensor {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfigSensor.fields.h"
};
static_assert(sizeof(RvoSensorConfigSensor) == 1520);

struct RvoSensorConfigFrame {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfigFrame.fields.h"
};
static_assert(sizeof(RvoSensorConfigFrame) == 496);

struct RvoSensorConfigCamera {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfigCamera.fields.h"
};
static_assert(sizeof(RvoSensorConfigCamera) == 1712);

struct RvoSensorConfigBlock {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfig.fields.h"
};
static_assert(sizeof(RvoSensorConfigBlock) == 93216);

struct RvoSensorConfigState {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfig.state.h"
};

// What belongs to a sensor and isn't stored with its record.
struct RvoSensorState {
    Owned<zArray1> CalibrationParams;  // of z8u
    Owned<zArrayList> contourVertices; // of zPoint32f
    Owned<zArrayList> contourFacets;   // of zPoint3d32s
    z64f CurrentPosition = 0;          // of its own axis
    zText256 TempName = "";
};

struct RvoSensorConfig : zObject {
    RvoGlobalParams* GlobalParams = nullptr; // not owned
    RvoSensorConfigBlock block;
    RvoSensorConfigState state;
    RvoSensorState sensorStates[16];
    Owned<zArrayList> DefaultSensorType; // of zText32

    z32s ActiveSensorIndex[16] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
    z32s SensorGroups[16] = {}; // bits

    z64f AxisCurrentPositions[11] = {};
    z64f AxisWorkPositions[11] = {};
    z32s AxesOrderTable[11] = {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1};
    z32s AxesOrderCount = 0;
    RvoTransform3D XYZTransform = unitTransform; // its columns are the directions of the axes X, Y and Z
    RvoTransform3D XYZTransformInverse = unitTransform;
    Buffer<RvoCoordinate> AxisMovePlan; // empty without a plan

    RvoSensorConfigFrame LiveFrame;
    OwnedWithItems<zArrayList> CameraCal; // of zArray1; null until it is loaded
};

// A calibration has measured the axes X, Y, Z, R and RY and the sensor on them: no job's nominal geometry may
// take their place.
bool isCalibratedMachine(RvoSensorConfig* config);

void repairField(RvoSensorConfigCamera& record); // for a record that comes from outside

// Takes the settings from the bytes of a file, as many as there are, and makes them safe to use. The sensors
// lose their calibration parameters.
void takeStoredConfig(RvoSensorConfig* config, const void* bytes, z64s count);

// Of one sensor: a loaded system may have names for the others.
zResult setDefaultTempName(RvoSensorConfig* config, z32s sensor, const char* folder);

// What a job has offered the host to change, or as features, is offered no more. The values stay.
void withdrawSettings(RvoSensorConfig* config);
