// Where sensors and maps lie in space.
#include "DataManage/RVOElementSurfaceData.x.h"

#include "Platform/Class.h"

#include <algorithm>
#include <cstdlib>
#include <functional>

// ---- poses

namespace {

// Compares exactly, without tolerance, since an unchanged configuration yields the same numbers
// again. Mode is left out of the comparison.
bool isSame(const RvoCoordinate& a, const RvoCoordinate& b) {
    return a.X == b.X && a.Y == b.Y && a.Z == b.Z && a.A == b.A && a.B == b.B && a.C == b.C;
}

// What the configuration says about all sensors. With `onlyChanged`, sensors for which it says the same as
// the last time keep what they have been given since.
zResult placeSensors(RVOElementSurfaceData* surface, bool onlyChanged) {
    RvoSensorConfig* config = surface->SensorConfig;
    // Without a configuration or global parameters there is nothing to place, and that counts as
    // success.
    if (!config || !surface->GlobalParams) return 1;
    for (z32s s = 0; s < surface->usedSensors(); ++s) {
        const RvoCoordinate affine = RvoSensorConfig_SensorCoordinate(config, s);
        const RvoTransform3D turn = RvoGeomCommon_SetSensorAffineMatrix(affine);
        const RvoTransform3D rigid =
            RvoGeomCommon_Transform3d(RvoSensorConfig_SensorRigidCoordinate(config, s));
        const RvoTransform3D pose =
            RvoGeomCommon_Transform3d(RvoSensorConfig_SensorPoseCoordinate(config, s));

        // The pose takes over the affine matrix's rotation; what is left of the matrix is scale and shear.
        RvoSurfaceDataSensor& sensor = surface->sensors[s];
        // For a rotation the transpose is the inverse, so multiplying by the transposed turn takes
        // the rotation out. This is stored ahead of the check below and is therefore refreshed for
        // unchanged sensors too.
        sensor.AffineMatrix = RvoGeomCommon_Matrix_ATxB(turn, RvoGeomCommon_SetAffineMatrix(affine));
        // The order of the product matters, as rotations do not commute: turn is innermost, then
        // rigid, then pose.
        RvoCoordinate configured = RvoGeomCommon_CoordinateParams(
            RvoGeomCommon_Matrix_AxB(pose, RvoGeomCommon_Matrix_AxB(rigid, turn)));
        configured.Mode = RvoCoordinateMode_Standard;
        // Compares with what was configured last, not with the current coordinate. If X was
        // configured as 10 and later set to 12 by hand, another 10 from the configuration keeps
        // the 12, while an 11 replaces it.
        if (onlyChanged && isSame(configured, sensor.ConfiguredCoordinate)) continue;
        sensor.Coordinate = sensor.ConfiguredCoordinate = configured;
    }
    return 1;
}

}

// Puts the used sensors back to their configured poses, dropping coordinates that were set by hand
// since.
zResult RVOElementSurfaceData_InitSensorCoordinate(RVOElementSurfaceData* surface) {
    CHECK(surface);
    return placeSensors(surface, false);
}

// Keeps coordinates set by hand for as long as the configuration of that sensor yields the same
// pose.
zResult followConfiguredPoses(RVOElementSurfaceData* surface) { return placeSensors(surface, true); }

// ConfiguredCoordinate stays as it is, and this is how followConfiguredPoses can leave the new
// coordinate in place.
zResult RVOElementSurfaceData_SetSensorCoordinate(RVOElementSurfaceData* surface, RvoCoordinate coordinate) {
    CHECK(surface);
    surface->sensor().Coordinate = coordinate;
    return 1;
}

RvoCoordinate RVOElementSurfaceData_SensorCoordinate(RVOElementSurfaceData* surface, z32s sensor) {
    CHECK(surface);
    return surface->sensorOrCurrent(sensor).Coordinate;
}

zResult RVOElementSurfaceData_UpdateSensorPose(RVOElementSurfaceData* surface, const RvoTransform3D& pose,
                                               z32s sensor) {
    CHECK(surface);
    // A sensor outside the used range is ignored and not reported as an error.
    if (sensor < 0 || sensor >= surface->usedSensors()) return 1;
    const RvoCoordinate zero = RvoGeomCommon_ZeroTransformCoordinate();
    // The affine and rigid coordinates are reset so that they add nothing to the product in
    // placeSensors and the pose alone decides the rotation.
    TRY(RvoSensorConfig_SetSensorCoordinate(surface->SensorConfig, sensor, zero));
    TRY(RvoSensorConfig_SetSensorRigidCoordinate(surface->SensorConfig, sensor, zero));
    RvoCoordinate rotation = RvoGeomCommon_CoordinateParams(pose);
    // Just the angles are kept; the translation of the given pose is dropped.
    rotation.X = rotation.Y = rotation.Z = 0;
    TRY(RvoSensorConfig_SetSensorPoseCoordinate(surface->SensorConfig, sensor, rotation));
    return RVOElementSurfaceData_SetSensorCoordinate(surface, rotation);
}

zResult RVOElementSurfaceData_SetRotationTransform(RVOElementSurfaceData* surface, z32u code, zBool invertZ) {
    CHECK(surface);
    return RvoGeomCommon_SetRotationTransform(&surface->RotationTrans, code, z32u(invertZ));
}

// ---- directions

zBool RVOElementSurfaceData_InvertY(RVOElementSurfaceData* surface) {
    CHECK(surface);
    const bool reversed = RvoSensorConfig_SensorYReversed(surface->SensorConfig, surface->SensorIndex) != 0;
    // Two reversals cancel each other: the result is true if exactly one of the sensor setting and
    // ParamsInvertY is set.
    return reversed != (surface->ParamsInvertY != 0);
}

// Writes the configured directions into the sensor's frame without touching its maps. Y follows
// the same rule as RVOElementSurfaceData_InvertY, while X and Z come from the configuration alone.
// Code that changes the configuration has to turn existing maps as well, which turnRound does.
void RVOElementSurfaceData::orientFrame(z32s sensorIndex) {
    RvoSurfaceDataFrame& frame = frameOf(sensorIndex);
    frame.ActiveSensorIndex = sensorIndex;
    frame.XReversed = RvoSensorConfig_SensorXReversed(SensorConfig, sensorIndex);
    frame.YReversed =
        (RvoSensorConfig_SensorYReversed(SensorConfig, sensorIndex) != 0) != (ParamsInvertY != 0);
    frame.ZReversed = RvoSensorConfig_SensorZReversed(SensorConfig, sensorIndex);
}

namespace {

// The commands with which the viewer reverses a sensor.
struct Reversal {
    z32s command;
    z32s (*isReversed)(RvoSensorConfig* config, z32s sensor);
    zResult (*setReversed)(RvoSensorConfig* config, z32s reversed, z32s sensor);
    // In the order X, Y, Z, as turnRound reads them.
    std::array<bool, 3> axes;
};
constexpr Reversal reversals[] = {
    {53, RvoSensorConfig_SensorYReversed, RvoSensorConfig_SetSensorYReversed, {false, true, false}},
    {59, RvoSensorConfig_SensorXReversed, RvoSensorConfig_SetSensorXReversed, {true, false, false}},
    {60, RvoSensorConfig_SensorZReversed, RvoSensorConfig_SetSensorZReversed, {false, false, true}},
};

// Gives null for a command that is not in the table; the callers take that as nothing to do and
// return success.
const Reversal* reversalOf(z32s command) {
    for (const Reversal& reversal : reversals)
        if (reversal.command == command) return &reversal;
    return nullptr;
}

// Turns the maps of a sensor's frames round about these axes. The next run finds them like this.
zResult turnRound(RVOElementSurfaceData* surface, z32s sensor, const std::array<bool, 3>& axes) {
    // The loop below uses the surface's own SensorIndex and FrameIndex, because the methods it
    // calls work on the selected frame. The guard is there to keep the caller's selection, also
    // when TRY leaves early.
    const SelectionKept kept(surface);
    surface->SensorIndex = sensor;
    for (surface->FrameIndex = 0; surface->FrameIndex < surfaceFrames; ++surface->FrameIndex) {
        RvoSurfaceDataFrame& frame = surface->frame();
        // A frame lacking heights or mask has nothing to turn and keeps its time stamp.
        if (!frame.HeightMap || !frame.MaskMap) continue;
        TRY(returnToScan(surface, frame));
        // For the moment the flags say which axes to turn, not how the frame lies. If just Y
        // changed on a sensor that is also reversed in X, they are false, true, false, so X is not
        // turned a second time. orientFrame then puts the configured directions back.
        frame.XReversed = axes[0], frame.YReversed = axes[1], frame.ZReversed = axes[2];
        TRY(RVOElementSurfaceData_ReverseWorkingMaps(surface));
        surface->orientFrame(sensor);
        frame.TimeStamp = timeStampNow();
    }
    return 1;
}

}

zResult RVOElementSurfaceData_ReverseHeightmaps(RVOElementSurfaceData* surface, z32s command, z32s) {
    CHECK(surface);
    const Reversal* reversal = reversalOf(command);
    return reversal ? turnRound(surface, surface->SensorIndex, reversal->axes) : 1;
}

zResult RVOElementSurfaceData_ChangeSensorReverse(RVOElementSurfaceData* surface, z32s command, z32s sensor) {
    CHECK(surface);
    const Reversal* reversal = reversalOf(command);
    if (!reversal) return 1;
    const z32s reversed = reversal->isReversed(surface->SensorConfig, sensor);
    // The setting has to be written before the maps are turned, because turnRound ends each frame
    // with orientFrame, which reads the directions from the configuration.
    TRY(reversal->setReversed(surface->SensorConfig, !reversed, sensor));
    return RVOElementSurfaceData_ReverseHeightmaps(surface, command, sensor);
}

// Takes a snapshot to be made before the configuration changes and handed to followReversals
// afterwards. It covers all surfaceSensors places, not just the sensors in use.
SensorReversals reversalsOf(RVOElementSurfaceData* surface) {
    SensorReversals now;
    RvoSensorConfig* const config = surface->SensorConfig;
    for (z32s s = 0; s < surfaceSensors; ++s)
        now.axes[s] = {RvoSensorConfig_SensorXReversed(config, s) != 0,
                       RvoSensorConfig_SensorYReversed(config, s) != 0,
                       RvoSensorConfig_SensorZReversed(config, s) != 0};
    return now;
}

zResult followReversals(RVOElementSurfaceData* surface, const SensorReversals& before) {
    const SensorReversals now = reversalsOf(surface);
    for (z32s s = 0; s < surfaceSensors; ++s) {
        std::array<bool, 3> changed;
        // An axis is marked if its setting differs from the snapshot. Before true, false, false
        // and now true, true, false gives false, true, false, so just Y is turned.
        std::ranges::transform(now.axes[s], before.axes[s], changed.begin(), std::not_equal_to<>());
        if (now.axes[s] != before.axes[s]) TRY(turnRound(surface, s, changed));
    }
    return 1;
}

// ---- frames and outputs for the viewer

zResult RVOElementSurfaceData_GetSensorFrameBaseParams(RVOElementSurfaceData* surface,
                                                       RvoSensorFrameBaseParams* record, z32s sensor,
                                                       z32s frame) {
    CHECK(surface);
    if (!record) return zFailure_BadArgument;
    // The record is left untouched for a sensor out of range, although the result is success.
    if (sensor < 0 || sensor >= surface->usedSensors()) return 1;
    dropMaps(*record);
    // The selection stays on this sensor and frame after the call.
    surface->SensorIndex = sensor;
    surface->selectFrame(frame);
    const RvoSurfaceDataFrame& shown = surface->frame();
    record->sensorIndex = sensor;
    // Read back from the surface, so the record names the frame that was really selected.
    record->frameIndex = surface->FrameIndex;
    // These are the frame's own maps, passed on as pointers, so the record must not outlive or
    // free them.
    record->height = shown.HeightMap;
    record->mask = shown.MaskMap;
    record->intensity = shown.IntensityMap;
    record->hasIntensity = shown.IntensityMap != nullptr;
    record->scale = shown.Scale;
    record->offset = shown.Offset;
    const RvoCoordinate& coordinate = surface->sensor().Coordinate;
    // A coordinate in another mode is not turned into a matrix; the record gets the unit transform
    // instead.
    record->transform =
        coordinate.Mode == RvoCoordinateMode_Standard ? RvoGeomCommon_Transform3d(coordinate) : unitTransform;
    return 1;
}

// Converts a 16-bit output map into new 32-bit heights and a mask that belong to the record. If
// the output is absent or has another item type, the call succeeds and leaves the record alone.
// The old maps are dropped only after the new ones are complete, so a failure on the way does not
// empty the record.
zResult RVOElementSurfaceData_CreateOutputBaseParams(RVOElementSurfaceData* surface,
                                                     RvoSensorFrameBaseParams* record, z32s, z32s code) {
    CHECK(surface);
    if (!record) return zFailure_BadArgument;
    surface->SensorIndex = 0;
    // The sign of the code is ignored and counting starts at 1, so 3 and -3 both mean slot 2. The
    // absolute value is taken in 64 bits, as the most negative 32-bit number has no positive
    // counterpart in 32 bits.
    const z32s slot = z32s(std::min<z64s>(std::llabs(code), surfaceSlots + 1)) - 1;
    const zArray2* output = RVOElementSurfaceData_SurfaceOutputMap(surface, slot);
    if (!output || zArray_ItemType(output) != xxz16s_type) return 1;

    const auto source = mapOf<z16s>(output);
    Owned<zArray2> heights, mask;
    TRY(makeMap<z32s>(heights, source.rows, source.columns));
    TRY(makeMap<z16s>(mask, source.rows, source.columns));
    const auto height = mapOf<z32s>(heights);
    const auto valid = mapOf<z16s>(mask);
    TRY(runInBands(surface->JobQueue, source.rows, [&](z64s begin, z64s end) -> zResult {
        const z16s* from = source.row(begin);
        z32s* to = height.row(begin);
        z16s* isValid = valid.row(begin);
        // A band is walked as one run from its first row, which needs rows without padding between
        // them.
        const z64s count = (end - begin) * source.columns;
        for (z64s i = 0; i < count; ++i) {
            // Gaps keep the value noHeight in the heights; just the mask tells them apart, with 0
            // for a gap.
            to[i] = from[i];
            isValid[i] = from[i] != noHeight;
        }
        return 1;
    }));

    dropMaps(*record);
    record->height = heights.release();
    record->mask = mask.release();
    // Tells the record that these maps are its own, as they were released to it just above.
    record->ownsMaps = 1;
    record->hasIntensity = 0;
    // Keeps the code as it was given, sign included, and not the slot derived from it.
    record->frameIndex = code;
    record->scale = surface->sensor().slots[slot].Scale;
    record->offset = surface->sensor().slots[slot].Offset;
    record->transform = unitTransform;
    return 1;
}
