#include "Calibration/Runs/CalibrationResult.h"

#include "InfoManage/Items/RvoElementItem.h"

namespace {

// In the common frame, without the slant of its scans.
RvoTransform3D placeOf(const SensorResult& sensor) {
    return RvoGeomCommon_Transform3d(sensor.pose) * RvoGeomCommon_Transform3d(sensor.rigid) *
           RvoGeomCommon_SetSensorAffineMatrix(sensor.main);
}

zResult moveCameras(RvoSensorConfig* config, const RvoTransform3D& motion) {
    constexpr z32s mostCameras = 8;
    for (z32s camera = 0; camera < mostCameras; ++camera) {
        if (RvoSensorConfig_CameraCalbStatus(config, camera) < extrinsic) continue;
        const RvoCoordinate at = RvoSensorConfig_CameraRigidCoord(config, camera);
        const RvoTransform3D place = motion * RvoGeomCommon_Transform3dWithMode(at, at.Mode);
        TRY(RvoSensorConfig_SetCameraRigidCoord(
            config, camera, RvoGeomCommon_SetCoordinateUseMode(place, RvoCoordinateMode_Standard)));
        TRY(RvoSensorConfig_FileCameraCal(config, camera));
    }
    return 1;
}

}

zResult storeSensor(RvoSensorConfig* config, const SensorResult& result) {
    const auto& [sensor, main, pose, item, rigid] = result;
    TRY(RvoSensorConfig_SetSensorCoordinate(config, sensor, main));
    TRY(RvoSensorConfig_SetSensorRigidCoordinate(config, sensor, rigid));
    TRY(RvoSensorConfig_SetSensorPoseCoordinate(config, sensor, pose));
    TRY(RvoSensorConfig_SetSensorCalibTimeStamp(config, sensor));
    TRY(RvoSensorConfig_SetCalibrationStatus(config, 1));
    if (!item) return 1;
    const RvoTransform3D frame = placeOf(result);
    RvoCoordinate place = {frame.tx, frame.ty, frame.tz, 0, 0, 0, RvoCoordinateMode_AffineYZX, 0};
    TRY(RvoGeomCommon_YZX_EulerAnglesFromTransDegree(&place.B, &place.C, &place.A, frame));
    TRY(RvoElementItem_SetCoordinate(item, place));
    return RvoElementItem_SetMeasureStatus(item, 1);
}

zResult storeSensors(RvoSensorConfig* config, const Buffer<SensorResult>& results) {
    constexpr z64f farthest = 0.3, reach = 100; // mm; the latter around each sensor
    RvoTransform3D motion = unitTransform;      // of the first sensor, and so of the common frame
    bool isSame = results.size() > 1;
    for (const SensorResult& result : results) {
        const RvoTransform3D before =
            placeOf({.sensor = result.sensor,
                     .main = RvoSensorConfig_SensorCoordinate(config, result.sensor),
                     .pose = RvoSensorConfig_SensorPoseCoordinate(config, result.sensor),
                     .item = nullptr,
                     .rigid = RvoSensorConfig_SensorRigidCoordinate(config, result.sensor)});
        const RvoTransform3D now = placeOf(result);
        if (&result == results.data()) motion = now * rigidInverse(before);
        for (const zPoint3d64f& p : {zPoint3d64f{0, 0, 0}, {reach, 0, 0}, {0, reach, 0}})
            isSame &= lengthOf(pointToOuter(motion * before, p) - pointToOuter(now, p)) < farthest;
    }
    for (const SensorResult& result : results) TRY(storeSensor(config, result));
    return isSame ? moveCameras(config, motion) : 1;
}
