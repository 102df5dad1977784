// Where a sensor stands, and how far its axes really go. Its own coordinate counts first, then the rigid one,
// then the pose.
#pragma once

#include "Calibration/System/RvoSensorConfig.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

// From the frame that the sensor's own coordinate leads to into the common one.
inline RvoTransform3D mountOfSensor(RvoSensorConfig* config, z32s sensor) {
    const RvoCoordinate pose = RvoSensorConfig_SensorPoseCoordinate(config, sensor);
    return RvoGeomCommon_Transform3dWithMode(pose, pose.Mode) *
           RvoGeomCommon_Transform3d(RvoSensorConfig_SensorRigidCoordinate(config, sensor));
}
// From the sensor's own frame.
inline RvoTransform3D placeOfSensor(RvoSensorConfig* config, z32s sensor) {
    return mountOfSensor(config, sensor) *
           RvoGeomCommon_SetAffineMatrix(RvoSensorConfig_SensorCoordinate(config, sensor));
}

// What positions of an axis are multiplied by, as its calibration has found.
inline z64f scalingOfAxis(RvoSensorConfig* config, z32s axis) {
    constexpr z64f least = 0.005; // else none was found
    const z64f scaling = RvoSensorConfig_AxisScaling(config, axis);
    return RvoSensorConfig_FitAxisPosition(config, axis) && scaling > least ? scaling : 1;
}
