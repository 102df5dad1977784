#include "Calibration/Runs/CalibrationResult.h"

#include "InfoManage/Items/RvoElementItem.h"
#include "Platform/Class.h"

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
