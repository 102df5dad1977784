#include "Calibration/Runs/Machines/FiveAxesMachine.h"

#include "Calibration/System/RvoSensorConfig.x.h"

bool FiveAxesMachine::read(RvoSensorConfig* config) {
    constexpr z32s sensor = 0;
    for (const z32s axis : {RvoAxisSlot_X, RvoAxisSlot_Y, RvoAxisSlot_Z, RvoAxisSlot_R, RvoAxisSlot_RY}) {
        const z32s mode = axis < linearAxes ? RvoAxisMoveMode_Linear : RvoAxisMoveMode_Rotary;
        if (!RvoSensorConfig_AxisUsed(config, axis) || RvoSensorConfig_AxisMotionMode(config, axis) != mode)
            return false;
    }
    const z32s tilting = RvoSensorConfig_AxisOrderIndex(config, RvoAxisSlot_RY);
    isInOrder_ = tilting >= 1 && RvoSensorConfig_AxisOrderIndex(config, RvoAxisSlot_R) == tilting + 1;
    for (z32s axis = 0; axis < linearAxes; ++axis) {
        const z32s order = RvoSensorConfig_AxisOrderIndex(config, axis);
        const zPoint3d64f direction = RvoSensorConfig_AxisNormalDirection(config, axis);
        isInOrder_ = isInOrder_ && order < tilting;
        signs_[axis] = order < 0 ? 1 : -1;
        towards_[axis] = RvoGeomCommon_TiltTransform3D(direction.x, direction.y, direction.z);
    }

    const zPoint3d64f up = RvoSensorConfig_AxisNormalDirection(config, RvoAxisSlot_R);
    const RvoCoordinate table = RvoSensorConfig_AxisCoordinate(config, RvoAxisSlot_R);
    if (!(std::abs(up.z) > 0.5)) return false;
    const zPoint3d64f crossing = positionOf(table) - table.Z / up.z * up;
    tiltStart_ = std::atan2(up.y, up.z) * degreesPerRadian;
    placeStart_ = crossing.x;
    sensorStart_ = RvoGeomCommon_SetCoordinateUseMode(
        RvoSensorConfig_SensorDisplayTransformMatrix(config, sensor), RvoCoordinateMode_AffineYZX);
    sensorStart_.Y -= crossing.y;
    // Every rotation has two sets of angles. The user knows one of them.
    const z64f known = RvoSensorConfig_SensorCoordinate(config, sensor).C;
    if (std::cos((sensorStart_.C - known) * radiansPerDegree) <
        std::cos((180 - sensorStart_.C - known) * radiansPerDegree))
        sensorStart_.A += 180, sensorStart_.B += 180, sensorStart_.C = 180 - sensorStart_.C;
    return true;
}

zResult FiveAxesMachine::readFrame(RvoSensorConfig* config, z32s index, Frame& frame) const {
    constexpr z64f shortest = 0.01; // mm
    const auto positions = [=](z32s axis) {
        const z64f zero = RvoSensorConfig_AxisZeroPosition(config, axis);
        return zPoint64f{RvoSensorConfig_FrameProfileStartPosition(config, index, axis) - zero,
                         RvoSensorConfig_FrameProfileEndPosition(config, index, axis) - zero};
    };
    const auto middle = [=](z32s axis) { return (positions(axis).x + positions(axis).y) / 2; };
    const auto travel = [=](z32s axis) { return positions(axis).y - positions(axis).x; };
    frame.middle = {middle(RvoAxisSlot_X), middle(RvoAxisSlot_Y), middle(RvoAxisSlot_Z)};
    frame.travel = {travel(RvoAxisSlot_X), travel(RvoAxisSlot_Y), travel(RvoAxisSlot_Z)};
    frame.turn = middle(RvoAxisSlot_R);
    const RvoTransform3D tilting =
        RvoGeomCommon_Transform3d(RvoSensorConfig_AxisCoordinate(config, RvoAxisSlot_RY));
    frame.untilt = RvoGeomCommon_AxisRotation(tilting, -middle(RvoAxisSlot_RY), 0);
    return lengthOf(frame.travel) > shortest;
}

void FiveAxesMachine::addTo(PoseFit& fit) {
    sensor_ = fit.add(sensorStart_);
    axes_ = fit.add({0, 0, 0, 0, 0, 0});
    table_ = fit.add({tiltStart_, placeStart_});
}

RvoCoordinate FiveAxesMachine::sensorAt(const z64f* values) const {
    RvoCoordinate sensor = PoseFit::poseAt(values, sensor_);
    sensor.Mode = RvoCoordinateMode_AffineYZX;
    return sensor;
}
// The unknowns are small turns, in degrees: the angles of a direction are worth nothing near the z axis.
zPoint3d64f FiveAxesMachine::directionAt(const z64f* values, z32s axis) const {
    const z64f* const turns = values + axes_.first + 2 * axis;
    return normalized(
        vectorToOuter(towards_[axis], {turns[0] * radiansPerDegree, turns[1] * radiansPerDegree, 1}));
}

RvoTransform3D FiveAxesMachine::toTable(const Frame& frame, const z64f* values) const {
    const auto along = [&](zPoint3d64f ways) {
        return signs_[0] * ways.x * directionAt(values, 0) + signs_[1] * ways.y * directionAt(values, 1) +
               signs_[2] * ways.z * directionAt(values, 2);
    };
    const RvoTransform3D sensor = RvoGeomCommon_SetSensorAffineMatrix(sensorAt(values));
    const RvoTransform3D seen = transformOf(axisX(sensor), normalized(along(frame.travel)), axisZ(sensor),
                                            originOf(sensor) + along(frame.middle));
    RvoTransform3D axis = aboutX(-tiltAt(values) * radiansPerDegree);
    axis.tx = placeAt(values);
    return RvoGeomCommon_AxisRotation(axis, -frame.turn, 0) * (frame.untilt * seen);
}

zResult FiveAxesMachine::store(RvoSensorConfig* config, const z64f* values) const {
    for (z32s axis = 0; axis < linearAxes; ++axis) {
        z64f a = 0, b = 0;
        TRY(RvoGeomCommon_AngleFromNormal(&a, &b, directionAt(values, axis)));
        TRY(RvoSensorConfig_SetAxisDirection(config, axis, a, b));
    }
    RvoCoordinate table = RvoSensorConfig_AxisCoordinate(config, RvoAxisSlot_R);
    table.X = placeAt(values), table.Y = table.Z = 0;
    table.A = tiltAt(values), table.B = 90;
    return RvoSensorConfig_SetAxisCoordinate(config, RvoAxisSlot_R, table);
}
