/*
 * Manages the sensor slots of a configuration: model and measuring field, pose, calibration data
 * and groups. What is stored lies in block.sensors, and run-time data such as contours and
 * calibration arrays lie in sensorStates under the same index. A changed Affine coordinate shows
 * at once in SensorTransformMatrix, but reaches AffineTransformation only through
 * MultiScanSensorCoordinate. In the same way ActiveSensorIndex and SensorGroupIndex merely read
 * tables, which UpdateActiveSensorIndex and SensorGroupCount must have filled before.
 */
#include "Calibration/System/RvoSensorConfig.x.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"
#include "Platform/zFile.h"
#include "Platform/zThread.h"
#include "Utilities/Names/RvoSensorModel.h"

#include <algorithm>
#include <type_traits>

// The list undefines FIELD at its end, so the macro has to be defined right before the include.
#define FIELD(kind, ...) DEFINE_##kind(RvoSensorConfig, block.sensors, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfigSensor.fields.h"
#include "Utilities/Geometry/PointBox.h"

// CalibrationParams comes from the run-time state here, not from the field of the same name in the
// stored record.
DEFINE_SET_AT(RvoSensorConfig, sensorStates, checked, z64f, SensorCurrentPosition, CurrentPosition)
DEFINE_GET_AT(RvoSensorConfig, sensorStates, checked, zText256, TempName, TempName)
DEFINE_GET_AT(RvoSensorConfig, sensorStates, checked, zArray1*, CalibrationParams, CalibrationParams)
DEFINE_GET_AT(RvoSensorConfig, sensorStates, clamped, zArrayList*, SensorContourVertex, contourVertices)
DEFINE_GET_AT(RvoSensorConfig, sensorStates, clamped, zArrayList*, SensorContourFacet, contourFacets)

namespace {

constexpr z32s sensorSlots = std::extent_v<decltype(RvoSensorConfigBlock::sensors)>;

// An index past the sensors in use gives sensor 0, even if that slot exists: with two sensors,
// index 2 reads sensor 0. This differs from clamped and orFirst, which go by the size of the
// array.
const RvoSensorConfigSensor& sensorInUse(RvoSensorConfig* config, z32s index) {
    const z32s count = RvoSensorConfig_SensorCount(config);
    return config->block.sensors[index >= 0 && index < count ? index : 0];
}

// Repairs an unusable RangeX before it is read, and writes the repair to the config, so the two
// getters that use it can change the sensor. With XRangeMin 60 and XRangeMax 90, a range of 0
// becomes (180 + 60) / 3 = 80 with StartX -40, and a range of 120 becomes 90 with StartX -45. A
// valid range keeps its StartX, centred or not.
const RvoSensorConfigSensor& withUsedRange(RvoSensorConfig* config, z32s index) {
    RvoSensorConfigSensor& sensor = *clamped(config->block.sensors, index);
    if (sensor.RangeX <= 0 || sensor.RangeX > sensor.XRangeMax) {
        sensor.RangeX = sensor.RangeX > 0 ? sensor.XRangeMax : (2 * sensor.XRangeMax + sensor.XRangeMin) / 3;
        sensor.StartX = -sensor.RangeX / 2;
    }
    return sensor;
}

}

// ---- model

zResult RvoSensorConfig_SetSensorType(RvoSensorConfig* config, z32s number, z32s index) {
    CHECK(config);
    // A bad index returns 1 without loading anything, whereas SetSensorMode returns 0 for it. Note
    // that number comes before index here, but after it in SetDefaultSensorParams.
    if (!checked(config->block.sensors, index)) return 1;
    return RvoSensorConfig_SetDefaultSensorParams(config, index, number);
}

zResult RvoSensorConfig_SetSensorCoordinate(RvoSensorConfig* config, z32s index, RvoCoordinate main) {
    CHECK(config);
    RvoSensorConfigSensor* sensor = checked(config->block.sensors, index);
    if (!sensor) return 1;
    sensor->Affine = main;
    // Whatever mode the caller passes is replaced, because placed reads this coordinate as
    // AffineYZX.
    sensor->Affine.Mode = RvoCoordinateMode_AffineYZX;
    return 1;
}

zResult RvoSensorConfig_SetSensorMode(RvoSensorConfig* config, z32s index, z32s model) {
    CHECK(config);
    RvoSensorConfigSensor* sensor = checked(config->block.sensors, index);
    if (!sensor) return 0;
    // Takes the model's index and turns it into the model's number, while SetSensorType expects
    // the number itself. An index out of range is clamped, so 50 is treated as 45.
    sensor->SensorType = RvoGeomCommon_SensorType(std::clamp(model, 0, 45));
    return RvoSensorConfig_SetDefaultSensorParams(config, index, sensor->SensorType);
}

zResult RvoSensorConfig_SetDefaultSensorRange(RvoSensorConfig* config, z32s index) {
    CHECK(config);
    RvoSensorConfigSensor* sensor = checked(config->block.sensors, index);
    if (!sensor) return 1;
    sensor->RangeX = sensor->XRangeMax;
    sensor->RangeY = sensor->YRangeMax;
    // Centres the full field on the sensor: a range of 80 starts at -40.
    sensor->StartX = -sensor->RangeX / 2;
    sensor->StartY = -sensor->RangeY / 2;
    // Lines the sensors up side by side, each by its own range: at a range of 80, sensor 2 is
    // moved by 160. The y offset is left alone.
    sensor->InputOffset.x = sensor->RangeX * index;
    sensor->InputOffset.z = 0;
    sensor->TypeChanged = 0;
    return 1;
}

zResult RvoSensorConfig_ResetSensorTypeChanged(RvoSensorConfig* config) {
    CHECK(config);
    // Clears the mark in all slots, not just those of the sensors in use.
    for (RvoSensorConfigSensor& sensor : config->block.sensors) sensor.TypeChanged = 0;
    return 1;
}

z64f RvoSensorConfig_SensorXRange(RvoSensorConfig* config, z32s index) {
    CHECK(config);
    return withUsedRange(config, index).RangeX;
}

z64f RvoSensorConfig_SensorStartX(RvoSensorConfig* config, z32s index) {
    CHECK(config);
    return withUsedRange(config, index).StartX;
}

// More than a query: if the contours are not there yet, it has the model's defaults set, and then
// looks again.
zBool RvoSensorConfig_SensorContourExists(RvoSensorConfig* config, z32s index) {
    CHECK(config);
    index = std::clamp(index, 0, sensorSlots - 1);
    const RvoSensorState& state = config->sensorStates[index];
    // state is a reference, so the second call sees what SetDefaultSensorParams has put there in
    // the meantime.
    const auto exists = [&] { return state.contourVertices && state.contourFacets; };
    // By the model's index, since an external sensor has no number.
    const z32s number = RvoGeomCommon_SensorType(config->block.sensors[index].Mode);
    if (!exists() && number != 0) RvoSensorConfig_SetDefaultSensorParams(config, index, number);
    return exists();
}

// Sensor type 7 in slot 2 gives tempData_7_2.bcd; the slot keeps sensors of the same type apart.
// The type is taken at the time of the call, so a name does not follow a later change of type.
zResult setDefaultTempName(RvoSensorConfig* config, z32s sensor, const char* folder) {
    zText64 name;
    zText256& path = config->sensorStates[sensor].TempName;
    if (!zDirectory_Exists(folder)) zDirectory_Create(folder);
    TRY(zStrPrintf(name, sizeof name, "tempData_%d_%d.bcd", config->block.sensors[sensor].SensorType,
                   sensor));
    return zPath_Combine(path, sizeof path, folder, name);
}
zResult RvoSensorConfig_SetDefaultTempName(RvoSensorConfig* config, const char* folder) {
    CHECK(config);
    // Covers unused slots too, so a sensor added later already has a name.
    for (z32s s = 0; s < sensorSlots; ++s) TRY(setDefaultTempName(config, s, folder));
    return 1;
}

zResult RvoSensorConfig_SetSensorSeriesNumber(RvoSensorConfig* config, z32s number, z32s index) {
    CHECK(config);
    RvoSensorConfigSensor* sensor = checked(config->block.sensors, index);
    if (!sensor) return 0;
    sensor->SeriesNumber = number;
    return 1;
}

zResult RvoSensorConfig_SetUseAccelerator(RvoSensorConfig* config, z32s used, z32s editable, z32s index) {
    CHECK(config);
    if (RvoSensorConfigSensor* sensor = checked(config->block.sensors, index)) {
        sensor->UseAccelerator = used;
        sensor->UseAcceleratorEditable = editable;
    }
    return 1;
}

zResult RvoSensorConfig_SetSensorOrderIndex(RvoSensorConfig* config, z32s index, z8s order) {
    CHECK(config);
    if (RvoSensorConfigSensor* sensor = checked(config->block.sensors, index)) sensor->OrderIndex = order;
    return 1;
}

zResult RvoSensorConfig_SetSensorAxisOrderIndex(RvoSensorConfig* config, z32s index, z8s order) {
    CHECK(config);
    if (RvoSensorConfigSensor* sensor = checked(config->block.sensors, index))
        sensor->Axis_Y.OrderIndex = order;
    return 1;
}

zResult RvoSensorConfig_SetSensorDistance(RvoSensorConfig* config, z64f distance) {
    CHECK(config);
    // The distance is kept as the step of the X axis, which placeFrames uses as the spacing from
    // frame to frame.
    config->block.axes[RvoAxisSlot_X].Step = distance;
    return 1;
}

zResult RvoSensorConfig_SetSensorZeroPosition(RvoSensorConfig* config, z32s index) {
    CHECK(config);
    RvoSensorConfig_SensorCount(config);
    return RvoSensorConfig_SetSensorCurrentPosition(config, index,
                                                    RvoSensorConfig_SensorAxisZeroPosition(config, index));
}

// ---- pose

template <class Affine> static RvoTransform3D placed(RvoSensorConfig* config, z32s index, Affine&& affine) {
    // Multiplies Pose, Rigid and Affine in this order, afresh on each call, and does not touch the
    // stored transformations. The function passed in builds only the last factor, which is the one
    // difference between the plain and the display matrix. An invalid index gives sensor 0.
    const RvoSensorConfigSensor& sensor = *orFirst(config->block.sensors, index);
    const RvoTransform3D rigid = RvoGeomCommon_Matrix_AxB(RvoGeomCommon_Transform3d(sensor.Pose),
                                                          RvoGeomCommon_Transform3d(sensor.Rigid));
    return RvoGeomCommon_Matrix_AxB(rigid, affine(sensor.Affine, RvoCoordinateMode_AffineYZX));
}

RvoTransform3D RvoSensorConfig_SensorTransformMatrix(RvoSensorConfig* config, z32s index) {
    CHECK(config);
    return placed(config, index, RvoGeomCommon_Transform3dWithMode);
}

RvoTransform3D RvoSensorConfig_SensorDisplayTransformMatrix(RvoSensorConfig* config, z32s index) {
    CHECK(config);
    return placed(config, index, RvoGeomCommon_SensorTransform3dWithMode);
}

#define DEFINE_OF_SENSOR_IN_USE(Type, Name, part)                                                            \
    Type RvoSensorConfig_##Name(RvoSensorConfig* config, z32s index) {                                       \
        CHECK(config);                                                                                       \
        return sensorInUse(config, index).part;                                                              \
    }
// The two transformations are handed out as last stored and not recomputed from their coordinates.
DEFINE_OF_SENSOR_IN_USE(RvoCoordinate, AffineCoordinate, Affine)
DEFINE_OF_SENSOR_IN_USE(RvoCoordinate, RigidCoordinate, Rigid)
DEFINE_OF_SENSOR_IN_USE(RvoCoordinate, PoseCoordinate, Pose)
DEFINE_OF_SENSOR_IN_USE(RvoCoordinate, InputCoordinate, InputCoordinate)
DEFINE_OF_SENSOR_IN_USE(RvoTransform3D, SensorAffineTransformation, AffineTransformation)
DEFINE_OF_SENSOR_IN_USE(RvoTransform3D, SensorRigidTransformation, RigidTransformation)

zResult RvoSensorConfig_SetInputCoordinate(RvoSensorConfig* config, RvoCoordinate coordinate, z32s index) {
    CHECK(config);
    // The limit is the number of sensors in use, not of slots. Past it the coordinate is dropped,
    // and the result is still 1.
    if (index >= 0 && index < RvoSensorConfig_SensorCount(config))
        config->block.sensors[index].InputCoordinate = coordinate;
    return 1;
}

zResult RvoSensorConfig_SetSensorCameraCoord(RvoSensorConfig* config, RvoCoordinate coordinate, z32s index,
                                             z32s camera) {
    CHECK(config);
    // An invalid sensor is ignored, but an invalid camera writes to the sensor's first camera.
    // SetSensorCameraScale does the same.
    if (RvoSensorConfigSensor* sensor = checked(config->block.sensors, index))
        *orFirst(sensor->CameraCoord, camera) = coordinate;
    return 1;
}

RvoCoordinate RvoSensorConfig_SensorCameraCoord(RvoSensorConfig* config, z32s index, z32s camera) {
    CHECK(config);
    // When reading, both indices fall back to the first entry, so a bad sensor index returns
    // sensor 0's camera.
    return *orFirst(orFirst(config->block.sensors, index)->CameraCoord, camera);
}

zResult RvoSensorConfig_SetSensorCameraScale(RvoSensorConfig* config, zPoint3d64f scale, z32s index,
                                             z32s camera) {
    CHECK(config);
    if (RvoSensorConfigSensor* sensor = checked(config->block.sensors, index))
        *orFirst(sensor->CameraScale, camera) = scale;
    return 1;
}

zPoint3d64f RvoSensorConfig_SensorCameraScale(RvoSensorConfig* config, z32s index, z32s camera) {
    CHECK(config);
    return *orFirst(orFirst(config->block.sensors, index)->CameraScale, camera);
}

// ---- several scans, simulated errors

zResult RvoSensorConfig_SetResetCalibration(RvoSensorConfig* config, z32s reset) {
    CHECK(config);
    // While the flag is set, the sensors get unit transformations. Their Affine coordinates are
    // kept, so a call with 0 brings the calibrated placement back.
    config->state.ResetCalibration = reset;
    return RvoSensorConfig_MultiScanSensorCoordinate(config);
}

// Each frame of a single sensor gets the transformation of the sensor with its number.
static void placeFrames(RvoSensorConfigBlock& block, z32s frameCount) {
    RvoSensorConfigAxis& axis = block.axes[RvoAxisSlot_X];
    axis.Transform = RvoGeomCommon_Transform3d(axis.Coordinate);
    const RvoTransform3D first = block.sensors[0].AffineTransformation;
    // Only tx and ty are collected, so the centring below leaves the height as it is.
    PointBox box;
    box.include({first.tx, first.ty, 0});
    for (z32s f = 1; f < frameCount; ++f) {
        RvoTransform3D& placed = block.sensors[f].AffineTransformation;
        // Frame f lies f steps along the X axis from the first one. If that axis is not used, the
        // frames all coincide.
        placed = axis.Used
                     ? RvoGeomCommon_Matrix_AxB(RvoGeomCommon_AxisMove(axis.Transform, f * axis.Step), first)
                     : first;
        box.include({placed.tx, placed.ty, 0});
    }
    // Moves the frames so that their common middle lies at the origin: frames at x = 0, 100 and
    // 200 end at -100, 0 and 100.
    for (z32s f = 0; f < frameCount; ++f) {
        block.sensors[f].AffineTransformation.tx -= box.middle().x;
        block.sensors[f].AffineTransformation.ty -= box.middle().y;
    }
}

zResult RvoSensorConfig_MultiScanSensorCoordinate(RvoSensorConfig* config) {
    CHECK(config);
    const z32s sensorCount = RvoSensorConfig_SensorCount(config);
    // placeFrames uses one sensor slot for each frame, so further frames would run past the array.
    const z32s frameCount = std::min(RvoSensorConfig_FrameCount(config), sensorSlots);
    for (z32s s = 0; s < sensorCount; ++s) {
        RvoSensorConfigSensor& sensor = config->block.sensors[s];
        // Starting again from Affine drops the shift of an earlier centring, so repeated calls do
        // not add up.
        sensor.AffineTransformation =
            config->state.ResetCalibration ? unitTransform : RvoGeomCommon_SetAffineMatrix(sensor.Affine);
    }
    // With several sensors the slots hold their own transformations, which placing the frames
    // would overwrite.
    if (sensorCount == 1) placeFrames(config->block, frameCount);
    return 1;
}

zResult RvoSensorConfig_AddSensorMisalignment(RvoSensorConfig* config) {
    CHECK(config);
    // Spreads the error evenly between -most and most: a random quotient of 0.75 with most = 2
    // gives 0.25 * 2 * 2 = 1.
    const auto error = [](z64f most) { return (zRandom() / z64f(zRandom_Max) - 0.5) * 2 * most; };
    const z32s sensorCount = RvoSensorConfig_SensorCount(config);
    RvoSensorConfig_FrameCount(config);
    for (z32s s = 0; s < sensorCount; ++s) {
        // The errors go into the stored main coordinate itself, so each further call adds new ones
        // on top. AffineTransformation follows only when MultiScanSensorCoordinate runs again.
        RvoCoordinate& pose = config->block.sensors[s].Affine;
        for (z64f* angle : {&pose.A, &pose.B, &pose.C}) *angle += error(config->state.SensorMisalignment);
        for (z64f* length : {&pose.X, &pose.Y, &pose.Z}) *length += error(config->state.DisplacementError);
    }
    return 1;
}

// ---- calibration

zResult RvoSensorConfig_SetSensorCalibTimeStamp(RvoSensorConfig* config, z32s index) {
    CHECK(config);
    if (RvoSensorConfigSensor* sensor = checked(config->block.sensors, index))
        sensor->CalibTimeStamp = zDateTime_Now();
    return 1;
}

// On success the sensor's state takes over params and lets go of the array it had. Null clears the
// calibration and the used flag. With a bad index 0 is returned and params still belongs to the
// caller.
zResult RvoSensorConfig_SetCalibrationParams(RvoSensorConfig* config, zArray1* params, z32s index) {
    CHECK(config);
    RvoSensorConfigSensor* sensor = checked(config->block.sensors, index);
    if (!sensor) return 0;
    config->sensorStates[index].CalibrationParams.reset(params);
    sensor->CalibrationParamsUsed = params != nullptr;
    return 1;
}

zResult RvoSensorConfig_CopyCalibrationParams(RvoSensorConfig* config, const zArray1* params, z32s index) {
    CHECK(config);
    // Has to come before the copy: SetCalibrationParams does not take over the array for a bad
    // index, and the released copy would then have no owner.
    if (!checked(config->block.sensors, index)) return 0;
    Owned<zArray1> copy;
    if (params) {
        // The copy has z8u elements, so the count also serves as the number of bytes to copy. Null
        // params skip this, and the empty copy clears the calibration.
        TRY(makeArray<z8u>(copy, zArray_Count(params)));
        TRY(zMemCopy(zArray_Data(copy), zArray_Data(params), z64u(zArray_Count(params))));
    }
    return RvoSensorConfig_SetCalibrationParams(config, copy.release(), index);
}

// ---- groups

zResult RvoSensorConfig_UpdateActiveSensorIndex(RvoSensorConfig* config) {
    CHECK(config);
    // Each position starts out as its own index, and the group's sensors then overwrite the front.
    // For four sensors in groups 1, 2, 1, 2 with group 2 shown, the table begins 1, 3, 2, 3, so
    // entries after the group's last member do not belong to it.
    for (z32s s = 0; s < sensorSlots; ++s) config->ActiveSensorIndex[s] = s;
    const RvoSensorConfigSensor* shown = checked(config->block.sensors, config->block.DisplaySensorIndex);
    // Used of the sensor's own axis doubles as its group number. Below 1 there is no group, and
    // the table stays in plain order.
    const z32s group = shown ? shown->Axis_Y.Used : 0;
    if (group < 1 || !RvoGlobalParams_UseConfigActiveSensor(config->GlobalParams)) return 1;
    const z32s count = RvoSensorConfig_SensorCount(config);
    z32s* next = config->ActiveSensorIndex;
    for (z32s s = 0; s < count; ++s)
        if (config->block.sensors[s].Axis_Y.Used == group) *next++ = s;
    return 1;
}

z32s RvoSensorConfig_ActiveSensorIndex(RvoSensorConfig* config, z32s position) {
    CHECK(config);
    return *orFirst(config->ActiveSensorIndex, position);
}

// Rebuilds SensorGroups and returns the highest group number, not how many groups have members.
// For three sensors in groups 1, 3, 3 the result is 3 and the masks are 1, 0 and 6.
z32s RvoSensorConfig_SensorGroupCount(RvoSensorConfig* config) {
    CHECK(config);
    std::ranges::fill(config->SensorGroups, 0);
    const z32s count = RvoSensorConfig_SensorCount(config);
    z32s highest = 0;
    for (z32s s = 0; s < count; ++s) {
        const z32s group = config->block.sensors[s].Axis_Y.Used;
        // Group numbers above the sensor count are left out, which also bounds the write into
        // SensorGroups.
        if (group < 1 || group > count) continue;
        config->SensorGroups[group - 1] |= 1 << s;
        highest = std::max(highest, group);
    }
    return highest;
}

// Returns the bit mask of a group's sensors, with bit s for sensor s. The index counts from 0, so
// group 3 is at index 2, and an invalid index gives the mask of group 1.
z32s RvoSensorConfig_SensorGroupIndex(RvoSensorConfig* config, z32s index) {
    CHECK(config);
    return *orFirst(config->SensorGroups, index);
}
