// Machines with five axes: the part lies on three linear axes and on the rotary axes R and RY, which turn it
// by C and then by B.
#include "Calibration/System/RvoSensorConfig.x.h"
#include "Platform/Class.h"
#include "Utilities/Geometry/RvoGeomMath.h"

#include <algorithm>
#include <array>

namespace {

struct RotaryAxes {
    explicit RotaryAxes(RvoSensorConfig* config)
        : r(config->block.axes[RvoAxisSlot_R]),
          ry(config->block.axes[RvoAxisSlot_RY]),
          fromRtoRY(rigidInverse(ry.Transform) * r.Transform) {}
    const RvoSensorConfigAxis &r, &ry;
    RvoTransform3D fromRtoRY;
};

// Both angles C that bring a direction, given in the frame of R, to the height of another one above RY, given
// in the frame of RY: the solutions of a cos C + b sin C = c. RY can then turn the one onto the other.
std::array<z64f, 2> anglesC(const RotaryAxes& axes, zPoint3d64f direction, zPoint3d64f target) {
    const RvoTransform3D& k = axes.fromRtoRY;
    const z64f a = k.r20 * direction.x + k.r21 * direction.y;
    const z64f b = k.r21 * direction.x - k.r20 * direction.y;
    const z64f c = target.z - k.r22 * direction.z;
    const z64f length = std::hypot(a, b);
    if (!(length > 0)) return {0, 0};
    const z64f middle = RvoGeomMath_Atan2InDeg(b, a), half = RvoGeomMath_AcosInDeg(c / length);
    return {middle + half, middle - half};
}

zPoint3d64f turnedByC(const RotaryAxes& axes, zPoint3d64f direction, z64f c) { // into the frame of RY
    return vectorToOuter(axes.fromRtoRY, vectorToOuter(aboutZ(c * radiansPerDegree), direction));
}

// The angle B that turns a direction, after C, onto the target. Along the axis itself any would do: it is 0.
z64f angleB(const RotaryAxes& axes, zPoint3d64f direction, z64f c, zPoint3d64f target) {
    constexpr z64f alongAxis = 1e-9; // radians
    if (!(std::hypot(target.x, target.y) > alongAxis)) return 0;
    const zPoint3d64f from = turnedByC(axes, direction, c);
    return RvoGeomMath_Atan2InDeg(from.x * target.y - from.y * target.x,
                                  from.x * target.x + from.y * target.y);
}

z64f withinTravel(const RvoSensorConfigAxis& axis, z64f angle) {
    const auto [low, high] = std::minmax(axis.Start, axis.End);
    if (angle > low + 360)
        angle -= 360;
    else if (angle < high - 360)
        angle += 360;
    constexpr z64f fullTurn = 359.5; // degrees: an axis whose ends nearly meet reaches every angle
    return high - low >= fullTurn ? angle : std::clamp(angle, low, high);
}

// The candidate with the shorter way from the reference, with angles next to the reference's.
RvoCoordinate closest(const RvoCoordinate (&candidates)[2], const RvoCoordinate& reference) {
    const auto way = [](z64f to, z64f from) {
        const z64f angle = to - from;
        return angle > 180 ? angle - 360 : angle < -180 ? angle + 360 : angle;
    };
    zPoint64f ways[2];
    for (z32s i = 0; i < 2; ++i)
        ways[i] = {way(candidates[i].B, reference.B), way(candidates[i].C, reference.C)};
    const auto lengthSquared = [](zPoint64f v) { return v.x * v.x + v.y * v.y; };
    const zPoint64f& shorter = ways[lengthSquared(ways[0]) < lengthSquared(ways[1]) ? 0 : 1];
    RvoCoordinate result = reference;
    result.B += shorter.x;
    result.C += shorter.y;
    return result;
}

// Gives a pose the moves of the linear axes that bring a point of the part, turned by B and C, to a target.
void setMoves(RvoCoordinate& pose, RvoSensorConfig* config, zPoint3d64f point, zPoint3d64f target) {
    const auto& axes = config->block.axes;
    const RvoTransform3D turn = RvoGeomCommon_AxisRotation(axes[RvoAxisSlot_RY].Transform, pose.B, 0) *
                                RvoGeomCommon_AxisRotation(axes[RvoAxisSlot_R].Transform, pose.C, 0);
    const zPoint3d64f moves = vectorToOuter(config->XYZTransformInverse, target - pointToOuter(turn, point));
    pose.X = moves.x, pose.Y = moves.y, pose.Z = moves.z;
}

}

RvoCoordinate RvoSensorConfig_ZX0YRYRZ_BC(RvoSensorConfig* config, const RvoCoordinate* direction,
                                          const RvoCoordinate* reference, const z32f* sample,
                                          z32s preferLargerB) {
    CHECK(config);
    if (!direction || !reference || !sample) return {};
    const RotaryAxes axes(config);
    const zPoint3d64f normal = vectorToInner(axes.r.Transform, {sample[3], sample[4], sample[5]});
    const zPoint3d64f target =
        vectorToInner(axes.ry.Transform, RvoGeomCommon_Normal_FromAB(direction->A, direction->B));
    RvoCoordinate candidates[2];
    const std::array<z64f, 2> angles = anglesC(axes, normal, target);
    for (size_t i = 0; i < 2; ++i) {
        candidates[i].C = withinTravel(axes.r, angles[i]);
        candidates[i].B = withinTravel(axes.ry, angleB(axes, normal, candidates[i].C, target));
    }
    RvoCoordinate pose;
    if (z32s(reference->Mode) >= 0)
        pose = closest(candidates, *reference);
    else if (preferLargerB)
        pose = candidates[candidates[0].B > candidates[1].B ? 0 : 1];
    else
        pose = candidates[candidates[0].B < candidates[1].B ? 0 : 1];
    pose.X = sample[0], pose.Y = sample[1], pose.Z = sample[2];
    return pose;
}

RvoCoordinate RvoSensorConfig_ZX0YRYRZ_SensorPose(RvoSensorConfig* config, const RvoTransform3D* part,
                                                  z32s index) {
    CHECK(config);
    if (!part) return {};
    const RotaryAxes axes(config);
    const RvoTransform3D sensor =
        RvoGeomCommon_SetSensorAffineMatrix(RvoSensorConfig_SensorCoordinate(config, index));
    const zPoint3d64f partX = vectorToInner(axes.r.Transform, axisX(*part));
    const zPoint3d64f partY = vectorToInner(axes.r.Transform, axisY(*part));
    const zPoint3d64f sensorX = vectorToInner(axes.ry.Transform, axisX(sensor));
    const zPoint3d64f sensorY = vectorToInner(axes.ry.Transform, axisY(sensor));

    // Both candidates lay the x axes onto each other. The y axes decide.
    RvoCoordinate pose;
    z64f best = -2;
    for (const z64f c : anglesC(axes, partX, sensorX)) {
        const z64f b = angleB(axes, partX, c, sensorX);
        const zPoint3d64f y = vectorToOuter(aboutZ(b * radiansPerDegree), turnedByC(axes, partY, c));
        const z64f agreement = dot(sensorY, y);
        if (agreement < best) continue;
        best = agreement;
        pose.B = b, pose.C = c;
    }
    setMoves(pose, config, originOf(*part), originOf(sensor));
    return pose;
}

zResult RvoSensorConfig_ZX0YRYRZ_MoveXYZ(RvoSensorConfig* config, const zPoint3d64f* point,
                                         RvoCoordinate* pose) {
    CHECK(config);
    if (!point || !pose) return zFailure_BadArgument;
    setMoves(*pose, config, positionOf(*pose), *point);
    return 1;
}
