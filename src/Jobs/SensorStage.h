// Three line sensors around a part on a stage that moves along X, Y and Z and turns: those of the jobs that
// align them and correct their maps.
#pragma once

#include "Jobs/JobTable.h"

inline constexpr z64f stageSensorPoses[][6] = {
    {34, 0, 0, 90, 0, 0}, {-34, 0, 0, 90, 180, 180}, {0, 72, 0, 90, 90, 90}};

inline constexpr Row stageSensor[] = {
    // of every sensor that the job may have
    call<RvoSensorConfig_SetSensorCoordX>(0, each),
    call<RvoSensorConfig_SetSensorCoordY>(0, each),
    call<RvoSensorConfig_SetSensorCoordZ>(0, each),
    call<RvoSensorConfig_SetSensorCoordA>(0, each),
    call<RvoSensorConfig_SetSensorCoordB>(0, each),
    call<RvoSensorConfig_SetSensorCoordC>(0, each),
    shared(noRigidCoordinate),
};
inline constexpr Row stageSensorModel[] = {
    call<RvoSensorConfig_SetSensorTransMode>(RvoCoordinateMode_AffineYZX, each),
    call<RvoSensorConfig_SetSensorType>(2737, each),
};

inline constexpr Row slantingSensor[] = {
    // one that looks from the side of the stage
    shared(stageSensor),
    call<RvoSensorConfig_SetSensorCoordA>(-15, each),
    call<RvoSensorConfig_SetSensorTransMode>(RvoCoordinateMode_AffineYZX, each),
    call<RvoSensorConfig_SetSensorType>(2725, each),
    call<RvoSensorConfig_SetSensorXReversed>(off, each),
    call<RvoSensorConfig_SetSensorYReversed>(off, each),
};

inline constexpr Row stageSensors[] = {
    repeat(forEachSensor, stageSensor),
    call<setSensorPoses<stageSensorPoses>>(),
    call<RvoSensorConfig_SetSensorAxisDirectionA>(0, 90),
    call<RvoSensorConfig_SetSensorAxisDirectionB>(0, 90),
    call<RvoSensorConfig_SetSensorAxisDirectionA>(1, 90),
    call<RvoSensorConfig_SetSensorAxisDirectionB>(1, 90),
    call<RvoSensorConfig_SetSensorAxisDirectionA>(2, 90),
    call<RvoSensorConfig_SetSensorAxisDirectionB>(2, 0),
    call<RvoSensorConfig_SetSensorYReversed>(off, 0),
    call<RvoSensorConfig_SetSensorYReversed>(on, 1),
    call<RvoSensorConfig_SetSensorYReversed>(off, 2),
};

// The user may change how the sensors look, but not where their fields begin and end.
inline constexpr Row editStageSensors[] = {
    shared(editPoses),
    call<RvoSensorConfig_SetEditOffsetX>(off),
    call<RvoSensorConfig_SetEditXRange>(off),
    call<RvoSensorConfig_SetEditOffsetY>(off),
    call<RvoSensorConfig_SetEditYReversed>(on),
};
// Nor where the axes do.
inline constexpr Row editStageAxes[] = {
    call<RvoSensorConfig_SetDisplayAxisIndex>(-1, editable),
    call<RvoSensorConfig_SetAxisUsed>(RvoAxisSlot_X, on),
    call<RvoSensorConfig_SetAxisUsed>(RvoAxisSlot_Y, on),
    call<RvoSensorConfig_SetAxisUsed>(RvoAxisSlot_R, on),
    call<RvoSensorConfig_SetAxisDirectionEditable>(on),
    call<RvoSensorConfig_SetAxisStartPositionEditable>(off),
    call<RvoSensorConfig_SetAxisEndPositionEditable>(off),
    call<RvoSensorConfig_SetAxisZeroPositionEditable>(off),
};

inline constexpr Row stageAxes[] = {
    call<setAxisRange>(RvoAxisSlot_X, -20, 20, 0.1),
    call<setAxisRange>(RvoAxisSlot_Y, -20, 20, 0.1),
    call<setAxisRange>(RvoAxisSlot_R, -10, 10, 0.5),
    call<RvoSensorConfig_SetAxisDirection>(RvoAxisSlot_X, 90, 0),
    call<RvoSensorConfig_SetAxisDirection>(RvoAxisSlot_Y, 90, 90),
    call<RvoSensorConfig_SetAxisDirection>(RvoAxisSlot_Z, 0, 0),
    call<RvoSensorConfig_SetAxisDirection>(RvoAxisSlot_R, 180, 0),
};
