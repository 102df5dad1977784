#include "Calibration/Runs/CalibrationResult.h"

#include "InfoManage/Items/RvoElementItem.h"

namespace {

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
    const RvoTransform3D frame = RvoGeomCommon_Transform3d(pose) * RvoGeomCommon_Transform3d(rigid) *
                                 RvoGeomCommon_SetSensorAffineMatrix(main);
    RvoCoordinate place = {frame.tx, frame.ty, frame.tz, 0, 0, 0, RvoCoordinateMode_AffineYZX, 0};
    TRY(RvoGeomCommon_YZX_EulerAnglesFromTransDegree(&place.B, &place.C, &place.A, frame));
    TRY(RvoElementItem_SetCoordinate(item, place));
    return RvoElementItem_SetMeasureStatus(item, 1);
}

zResult storeSensors(RvoSensorConfig* config, const Buffer<SensorResult>& results) {
    constexpr z64f farthest = 0.3, reach = 100; // mm; the latter around each sensor
    const auto placeOf = [&](z64s i) {          // without the slant of its scans
        return RvoSensorConfig_SensorDisplayTransformMatrix(config, results[i].sensor);
    };
    Buffer<RvoTransform3D> before;
    for (z64s i = 0; i < results.size(); ++i) TRY(before.append(placeOf(i)));
    for (const SensorResult& result : results) TRY(storeSensor(config, result));
    if (results.size() < 2) return 1;
    const RvoTransform3D motion = placeOf(0) * rigidInverse(before[0]);
    for (z64s i = 1; i < results.size(); ++i)
        for (const zPoint3d64f& p : {zPoint3d64f{0, 0, 0}, {reach, 0, 0}, {0, reach, 0}})
            if (!(lengthOf(pointToOuter(motion * before[i], p) - pointToOuter(placeOf(i), p)) < farthest))
                return 1;
    return moveCameras(config, motion);
}
