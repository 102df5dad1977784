// The motion axes: their settings, where they stand, and what they move.
//
// An axis moves along or about the z axis of its coordinate. The product of the used axes' motions carries
// the part, or, for negative orders, the sensors.
#include "Calibration/System/RvoSensorConfig.x.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/RvoGeomMath.h"

#include <algorithm>
#include <array>
#include <iterator>

namespace {

constexpr z32s axisSlots = std::extent_v<decltype(RvoSensorConfigBlock::axes)>;

// The own axis of the sensor on display, when `axis` stands for it.
RvoSensorConfigAxis* ownAxis(RvoSensorConfig* config, z32s axis) {
    if (axis != RvoAxisSlot_Sensor) return nullptr;
    const z32s shown = config->block.DisplaySensorIndex;
    const bool isInUse = shown >= 0 && shown < RvoSensorConfig_SensorCount(config);
    return isInUse ? &config->block.sensors[shown].Axis_Y : nullptr;
}

const RvoSensorConfigAxis* axisToRead(RvoSensorConfig* config, z32s axis) {
    const RvoSensorConfigAxis* own = ownAxis(config, axis);
    return own ? own : checked(config->block.axes, axis);
}

template <class Change> zResult changeAxis(RvoSensorConfig* config, z32s axis, Change&& change) {
    for (RvoSensorConfigAxis* record : {checked(config->block.axes, axis), ownAxis(config, axis)})
        if (record) change(*record);
    return 1;
}

}

// ---- settings

// clang-format off
#define DEFINE_AXIS_PUT(Name, Type, part)                                                                    \
    zResult RvoSensorConfig_Set##Name(RvoSensorConfig* config, z32s axis, Type value) {                      \
        CHECK(config);                                                                                       \
        return changeAxis(config, axis, [&](RvoSensorConfigAxis& record) { record.part = value; });          \
    }
#define DEFINE_AXIS_GET(Name, Type, part, outside)                                                           \
    Type RvoSensorConfig_##Name(RvoSensorConfig* config, z32s axis) {                                        \
        CHECK(config);                                                                                       \
        [[maybe_unused]] const auto& axes = config->block.axes;                                              \
        const RvoSensorConfigAxis* record = axisToRead(config, axis);                                        \
        return record ? record->part : Type(outside);                                                        \
    }
#define DEFINE_AXIS(Class, in, outside, Type, Name, part)                                                    \
    DEFINE_AXIS_GET(Name, Type, part, outside) DEFINE_AXIS_PUT(Name, Type, part)

#define FIELD(kind, ...) DEFINE_##kind(RvoSensorConfig, block.axes, __VA_ARGS__)
#include "Calibration/System/RvoSensorConfigAxis.fields.h"

DEFINE_AXIS_GET(AxisUsed, z32s, Used, 0)
DEFINE_AXIS_GET(AxisCoordinate, RvoCoordinate, Coordinate, axes[0].Coordinate)
DEFINE_AXIS_PUT(AxisStart, z64f, Start)
DEFINE_AXIS_PUT(AxisEnd, z64f, End)
DEFINE_AXIS_PUT(AxisCoordinateX, z64f, Coordinate.X)
DEFINE_AXIS_PUT(AxisCoordinateY, z64f, Coordinate.Y)
DEFINE_AXIS_PUT(AxisCoordinateZ, z64f, Coordinate.Z)
DEFINE_AXIS_PUT(AxisCoordinateC, z64f, Coordinate.C)
DEFINE_AXIS_PUT(AxisOrderIndex, z32s, OrderIndex)

#define DEFINE_AXIS_CORRECTION(Name, part)                                                                   \
    z64f* RvoSensorConfig_##Name(RvoSensorConfig* config, z32s axis) {                                       \
        CHECK(config);                                                                                       \
        RvoSensorConfigAxis* record = checked(config->block.axes, axis);                                     \
        return record ? record->part : nullptr;                                                              \
    }
DEFINE_AXIS_CORRECTION(AxisCorrectionCoeffsX, AxisCorrX)
DEFINE_AXIS_CORRECTION(AxisCorrectionCoeffsY, AxisCorrY)
DEFINE_AXIS_CORRECTION(AxisCorrectionCoeffsZ, AxisCorrZ)
// clang-format on

zResult RvoSensorConfig_SetAxisUsed(RvoSensorConfig* config, z32s axis, z32s used) {
    CHECK(config);
    RvoSensorConfigAxis* record = checked(config->block.axes, axis);
    if (!record) return 1;
    record->Used = used;
    if (axis != RvoAxisSlot_Sensor) return 1;
    const z32s count = config->GlobalParams ? RvoGlobalParams_SensorMaxCount(config->GlobalParams)
                                            : RvoSensorConfig_SensorCount(config);
    for (z32s s = 0; s < count; ++s) RvoSensorConfig_SetSensorAxisUsed(config, s, used);
    return 1;
}

// A full turn may begin and end half a turn outside its range.
static z64f marginOf(const RvoSensorConfigAxis& axis) {
    if (axis.MoveMode != RvoAxisMoveMode_Rotary || !(std::abs(axis.End - axis.Start) > 359)) return 0;
    return axis.End > axis.Start ? 180 : -180;
}

z64f RvoSensorConfig_AxisStart(RvoSensorConfig* config, z32s axis) {
    CHECK(config);
    const RvoSensorConfigAxis* own = ownAxis(config, axis);
    return own ? own->Start - marginOf(*own) : orFirst(config->block.axes, axis)->Start;
}

z64f RvoSensorConfig_AxisEnd(RvoSensorConfig* config, z32s axis) {
    CHECK(config);
    const RvoSensorConfigAxis* own = ownAxis(config, axis);
    return own ? own->End + marginOf(*own) : orFirst(config->block.axes, axis)->End;
}

zResult RvoSensorConfig_SetAxisDirection(RvoSensorConfig* config, z32s axis, z64f a, z64f b) {
    CHECK(config);
    TRY(RvoSensorConfig_SetAxisCoordinateA(config, axis, a));
    return RvoSensorConfig_SetAxisCoordinateB(config, axis, b);
}

zResult RvoSensorConfig_SetAxisCoordinate(RvoSensorConfig* config, z32s axis, RvoCoordinate coordinate) {
    CHECK(config);
    if (RvoSensorConfigAxis* record = checked(config->block.axes, axis)) record->Coordinate = coordinate;
    return 1;
}

zResult RvoSensorConfig_SetAxisMisalignment(RvoSensorConfig* config, z32s axis, z64f a, z64f b) {
    CHECK(config);
    if (RvoSensorConfigAxis* record = checked(config->block.axes, axis)) {
        record->Coordinate.A += a;
        record->Coordinate.B += b;
    }
    return 1;
}

zPoint3d64f RvoSensorConfig_AxisNormalDirection(RvoSensorConfig* config, z32s axis) {
    CHECK(config);
    const RvoSensorConfigAxis* record = checked(config->block.axes, axis);
    return record ? RvoGeomCommon_CoordinateAxisZ(record->Coordinate) : zPoint3d64f{0, 0, 1};
}

z32s RvoSensorConfig_HasAxisUsed(RvoSensorConfig* config) {
    CHECK(config);
    return std::ranges::any_of(config->block.axes, [](const auto& axis) { return axis.Used != 0; });
}

z32s RvoSensorConfig_UpdateAxesOrder(RvoSensorConfig* config) {
    CHECK(config);
    config->AxesOrderCount = 0;
    for (z32s a = 0; a < axisSlots; ++a)
        if (config->block.axes[a].Used) config->AxesOrderTable[config->AxesOrderCount++] = a;
    return config->AxesOrderCount;
}

z32s* RvoSensorConfig_AxesOrderTable(RvoSensorConfig* config) {
    CHECK(config);
    return config->AxesOrderTable;
}

zResult RvoSensorConfig_UpdateAxisSetup(RvoSensorConfig*) { return 1; }
zResult RvoSensorConfig_ResetAxisDirection(RvoSensorConfig*, z32s) { return 1; }

// ---- the stage on three drives

#define DEFINE_STAGE_VALUE(Nominal, Actual)                                                                  \
    zResult RvoSensorConfig_SetX1X2Y_Axse##Nominal(RvoSensorConfig* config, z64f value) {                    \
        CHECK(config);                                                                                       \
        config->block.Nominal = value;                                                                       \
        if (!config->block.Correction) config->block.Actual = value;                                         \
        return 1;                                                                                            \
    }                                                                                                        \
    z64f RvoSensorConfig_X1X2Y_Axse##Nominal(RvoSensorConfig* config, z32s target) {                         \
        CHECK(config);                                                                                       \
        return target ? config->block.Nominal : config->block.Actual;                                        \
    }
DEFINE_STAGE_VALUE(TargetR, R)
DEFINE_STAGE_VALUE(TargetThetaX1, ThetaX1)
DEFINE_STAGE_VALUE(TargetThetaX2, ThetaX2)
DEFINE_STAGE_VALUE(TargetThetaY, ThetaY)

// ---- where the axes stand

namespace {

struct CoordinateAxis {
    RvoAxisSlot axis;
    z64f RvoCoordinate::*part;
};
constexpr CoordinateAxis coordinateAxes[] = {
    {RvoAxisSlot_X, &RvoCoordinate::X},  {RvoAxisSlot_Y, &RvoCoordinate::Y},
    {RvoAxisSlot_Z, &RvoCoordinate::Z},  {RvoAxisSlot_RX, &RvoCoordinate::A},
    {RvoAxisSlot_RY, &RvoCoordinate::B}, {RvoAxisSlot_R, &RvoCoordinate::C}};

z64f* positionsOf(RvoSensorConfig* config, z32s table) {
    return table ? config->AxisWorkPositions : config->AxisCurrentPositions;
}

constexpr z64f shortestTravel = 0.1; // of an axis that moves others

// The axes X1 and YY go through the travel of the current frame.
zResult moveThroughFrame(RvoSensorConfig* config, z32s axis, z64f position, z32s table) {
    const z64f end = config->block.axes[axis].End;
    if (!(end > shortestTravel)) return 1;
    return RvoSensorConfig_SetFrameCurrentAxisPoisition(config, config->state.FrameIndex,
                                                        std::clamp(position / end, 0.0, 1.0), table);
}

// The axis X2 goes through the entries of the move plan.
zResult moveThroughPlan(RvoSensorConfig* config, z64f position) {
    const Buffer<RvoCoordinate>& plan = config->AxisMovePlan;
    const z64f end = config->block.axes[RvoAxisSlot_X2].End;
    if (!(end > shortestTravel) || plan.empty()) return 1;
    const z64f entry = std::round(position * z64f(plan.size()) / end);
    const z32s index = std::max(toInt32(std::min(entry, z64f(plan.size() - 1))), 0);
    return RvoSensorConfig_SetCurrentAxisPosition(config, plan[index], 0);
}

}

zResult RvoSensorConfig_SetAxisCurrentPosition(RvoSensorConfig* config, z32s axis, z64f position) {
    CHECK(config);
    switch (axis) {
    case RvoAxisSlot_X1:
        return moveThroughFrame(config, axis, position, 1);
    case RvoAxisSlot_YY:
        return moveThroughFrame(config, axis, position, 0);
    case RvoAxisSlot_X2:
        return moveThroughPlan(config, position);
    case RvoAxisSlot_Robot:
        return 1;
    default:
        if (z64f* current = checked(config->AxisCurrentPositions, axis)) *current = position;
        return 1;
    }
}

z64f RvoSensorConfig_AxisCurrentPosition(RvoSensorConfig* config, z32s axis) {
    CHECK(config);
    const z64f* position = checked(config->AxisCurrentPositions, axis);
    return position ? *position : 0;
}

z64f* RvoSensorConfig_AxisCurrentPositions(RvoSensorConfig* config) {
    CHECK(config);
    return config->AxisCurrentPositions;
}

zResult RvoSensorConfig_SetCurrentAxisPosition(RvoSensorConfig* config, RvoCoordinate positions, z32s table) {
    CHECK(config);
    for (const auto& [axis, part] : coordinateAxes) positionsOf(config, table)[axis] = positions.*part;
    return 1;
}

zResult RvoSensorConfig_SetCurrentAxisPoisition(RvoSensorConfig* config, RvoCoordinate positions,
                                                z32s table) {
    CHECK(config);
    for (const auto& [axis, part] : coordinateAxes)
        if (config->block.axes[axis].Used) positionsOf(config, table)[axis] = positions.*part;
    return 1;
}

RvoCoordinate RvoSensorConfig_CurrentAxisPosition(RvoSensorConfig* config, z32s table) {
    CHECK(config);
    RvoCoordinate positions;
    for (const auto& [axis, part] : coordinateAxes) positions.*part = positionsOf(config, table)[axis];
    return positions;
}

zResult RvoSensorConfig_SetFrameCurrentAxisPoisition(RvoSensorConfig* config, z32s index, z64f fraction,
                                                     z32s table) {
    CHECK(config);
    const RvoSensorConfigFrame* frame = checked(config->block.frames, index);
    if (!frame || !(fraction >= 0 && fraction <= 1)) return 1;
    RvoSensorConfig_FrameCount(config);
    if (table == 0) RvoSensorConfig_SetFrameIndex(config, index);
    for (z32s a = 0; a < axisSlots; ++a) {
        const z64f start = frame->ProfileStartPosition[a], end = frame->ProfileEndPosition[a];
        if (config->block.axes[a].Used) positionsOf(config, table)[a] = start + (end - start) * fraction;
    }
    return 1;
}

zResult RvoSensorConfig_ResetAxisPosition(RvoSensorConfig* config, z32s frame) {
    CHECK(config);
    RvoSensorConfig_FrameCount(config);
    RvoSensorConfig_SetFrameIndex(config, frame);
    for (z32s a = 0; a < axisSlots; ++a)
        config->AxisCurrentPositions[a] = config->block.axes[a].Zero_Position;
    for (z32s s = 0; s < z32s(std::size(config->sensorStates)); ++s)
        config->sensorStates[s].CurrentPosition = config->block.sensors[s].Axis_Y.Zero_Position;
    return 1;
}

// ---- what they move

static RvoTransform3D motionOf(RvoSensorConfigAxis& axis, z64f position) {
    axis.Transform = RvoGeomCommon_Transform3d(axis.Coordinate);
    const z64f way = position - axis.Zero_Position;
    switch (axis.MoveMode) {
    case RvoAxisMoveMode_Linear:
        return RvoGeomCommon_AxisMove(axis.Transform, way);
    case RvoAxisMoveMode_Rotary:
        return RvoGeomCommon_AxisRotation(axis.Transform, way, 0);
    default:
        return unitTransform;
    }
}

// Of axes with the same order only the last one moves anything.
RvoTransform3D RvoSensorConfig_AxisPosition(RvoSensorConfig* config, z32s n, z32s table) {
    CHECK(config);
    const z32s lowest = std::clamp(n, 1 - axisSlots, 0), highest = std::clamp(n, 0, axisSlots - 1);
    std::array<z32s, axisSlots> ordered;
    ordered.fill(-1);
    for (z32s a = 0; a < axisSlots; ++a) {
        const RvoSensorConfigAxis& axis = config->block.axes[a];
        const bool moves = axis.MoveMode == RvoAxisMoveMode_Linear || axis.MoveMode == RvoAxisMoveMode_Rotary;
        if (axis.Used && moves && axis.OrderIndex >= lowest && axis.OrderIndex <= highest)
            ordered[size_t(std::abs(axis.OrderIndex))] = a;
    }
    if (n < 0) std::ranges::reverse(ordered);

    RvoTransform3D moved = unitTransform;
    for (const z32s a : ordered) {
        if (a < 0) continue;
        RvoSensorConfigAxis& axis = config->block.axes[a];
        const RvoTransform3D motion = motionOf(axis, positionsOf(config, table)[a]);
        // Linear axes keep their direction, whatever has been turned before.
        moved = axis.MoveMode == RvoAxisMoveMode_Linear ? motion * moved : moved * motion;
    }
    return moved;
}

RvoTransform3D RvoSensorConfig_BodyAxisPosition(RvoSensorConfig* config, z32s table) {
    return RvoSensorConfig_AxisPosition(config, axisSlots - 1, table);
}

RvoTransform3D RvoSensorConfig_SensorAxisPosition(RvoSensorConfig* config, z32s, z32s table) {
    return RvoSensorConfig_AxisPosition(config, 1 - axisSlots, table);
}

RvoTransform3D RvoSensorConfig_IndexAxisTrans(RvoSensorConfig* config, z32s index, z32s table) {
    CHECK(config);
    RvoSensorConfigAxis* axis = checked(config->block.axes, index);
    return axis && axis->Used ? motionOf(*axis, positionsOf(config, table)[index]) : unitTransform;
}

RvoCoordinate RvoSensorConfig_UpdateAxisMoveCoordinate(RvoSensorConfig* config, const RvoCoordinate* pose,
                                                       z32s n) {
    CHECK(config);
    if (!pose) return {};
    const RvoTransform3D moved =
        RvoSensorConfig_AxisPosition(config, n, 0) * RvoGeomCommon_Transform3dWithMode(*pose, pose->Mode);
    // The modes above can't hold every pose.
    const bool keepsMode = pose->Mode <= RvoCoordinateMode_AffineYZX;
    return RvoGeomCommon_SetCoordinateUseMode(moved, keepsMode ? pose->Mode : RvoCoordinateMode_Standard);
}

bool isCalibratedMachine(RvoSensorConfig* config) {
    if (!RvoSensorConfig_CalibrationStatus(config)) return false;
    for (const z32s axis : {RvoAxisSlot_X, RvoAxisSlot_Y, RvoAxisSlot_Z, RvoAxisSlot_R, RvoAxisSlot_RY})
        if (!RvoSensorConfig_AxisUsed(config, axis)) return false;
    return true;
}

// ---- the part as a sensor sees it

RvoTransform3D RvoSensorConfig_SensorAxisPositionLocal(RvoSensorConfig* config, z32s sensor, z32s table) {
    CHECK(config);
    const RvoTransform3D part = RvoSensorConfig_BodyAxisPosition(config, table);
    const RvoTransform3D sensors = RvoSensorConfig_SensorAxisPosition(config, sensor, table);
    return rigidInverse(RvoSensorConfig_SensorDisplayTransformMatrix(config, sensor)) *
           (rigidInverse(sensors) * part);
}

RvoTransform3D RvoSensorConfig_SensorAxisTransform(RvoSensorConfig* config, RvoCoordinate positions,
                                                   z32s sensor) {
    CHECK(config);
    RvoSensorConfig_SetCurrentAxisPosition(config, positions, 1);
    return RvoSensorConfig_SensorAxisPositionLocal(config, sensor, 1);
}

RvoCoordinate RvoSensorConfig_SensorAxisCoordinate(RvoSensorConfig* config, RvoCoordinate positions,
                                                   z32s sensor) {
    CHECK(config);
    return RvoGeomCommon_CoordinateParams(RvoSensorConfig_SensorAxisTransform(config, positions, sensor));
}

RvoTransform3D RvoSensorConfig_SensorAxisPosition3DLocal(RvoSensorConfig* config, z32s sensor,
                                                         zPoint3d64f direction, z32s table) {
    CHECK(config);
    const RvoTransform3D pose = rigidInverse(RvoSensorConfig_SensorAxisPositionLocal(config, sensor, table));
    return RvoGeomCommon_Affine_T(transformOf(axisX(pose), direction, axisZ(pose), originOf(pose)));
}

// Where a sensor is in the part's coordinates at a point of a frame's travel.
static zPoint3d64f placeInFrame(RvoSensorConfig* config, z32s sensor, z32s frame, z64f fraction, z32s table) {
    RvoSensorConfig_SetFrameCurrentAxisPoisition(config, frame, fraction, table);
    return originOf(rigidInverse(RvoSensorConfig_SensorAxisPositionLocal(config, sensor, table)));
}

zResult RvoSensorConfig_SensorAxisFrameTransform(RvoSensorConfig* config, z32s sensor, z32s frame, z32s table,
                                                 RvoTransform3D* transform, z64f* length) {
    CHECK(config);
    if (!transform || !length) return zFailure_BadArgument;
    TRY(RvoSensorConfig_CalculateFrameAxisPoisition(config, frame, table));
    const zPoint3d64f start = placeInFrame(config, sensor, frame, 0, table);
    const zPoint3d64f travel = placeInFrame(config, sensor, frame, 1, table) - start;
    constexpr z64f shortest = 0.01;
    if (!(lengthOf(travel) > shortest)) return 0;
    RvoSensorConfig_SetFrameCurrentAxisPoisition(config, frame, 0.5, table);
    *transform = RvoSensorConfig_SensorAxisPosition3DLocal(config, sensor, normalized(travel), table);
    *length = lengthOf(travel);
    return 1;
}

zResult RvoSensorConfig_CalculateFrameAxisPoisition(RvoSensorConfig* config, z32s frame, z32s table) {
    CHECK(config);
    if (!checked(config->block.frames, frame)) return 1;
    const auto partAt = [&](z64f fraction) {
        RvoSensorConfig_SetFrameCurrentAxisPoisition(config, frame, fraction, table);
        return originOf(RvoSensorConfig_SensorAxisPositionLocal(config, 0, table));
    };
    const zPoint3d64f start = partAt(0), end = partAt(1);
    RvoSensorConfigAxis& axis = config->block.axes[table ? RvoAxisSlot_X1 : RvoAxisSlot_YY];
    axis.Start = axis.Zero_Position = 0;
    axis.End = lengthOf(end - start);
    return 1;
}

RvoTransform3D RvoSensorConfig_SensorAxisFramePosition(RvoSensorConfig* config, z32s frame, z64f fraction,
                                                       z32s table) {
    CHECK(config);
    RvoSensorConfig_CalculateFrameAxisPoisition(config, frame, table);
    RvoSensorConfig_SetFrameCurrentAxisPoisition(config, frame, fraction, table);
    return RvoSensorConfig_SensorAxisPosition(config, 0, table);
}

// ---- move plan

zResult RvoSensorConfig_SetAxisMovePlan(RvoSensorConfig* config, const zArrayList* list, z64f step) {
    CHECK(config);
    const Items<RvoCoordinate> entries = itemsOf<RvoCoordinate>(list);
    Buffer<RvoCoordinate> plan;
    TRY(plan.allocate(entries.count));
    std::ranges::copy(entries, plan.begin());
    config->AxisMovePlan = std::move(plan);
    RvoSensorConfigAxis& axis = config->block.axes[RvoAxisSlot_X2];
    axis.Used = entries.count > 0;
    if (!axis.Used) return 1;
    const auto stepsAt = [&](z64s entry) { return z64f(z32s(entries[entry].Mode)); };
    axis.Start = axis.Zero_Position = 0;
    axis.End = (stepsAt(entries.count - 1) - stepsAt(0)) * step;
    return 1;
}

zResult RvoSensorConfig_SetAxisMoveTransform(RvoSensorConfig* config, zArray1* transforms, z32s sensor) {
    CHECK(config);
    const Items<RvoTransform3D> results = itemsOf<RvoTransform3D>(transforms);
    const Buffer<RvoCoordinate>& plan = config->AxisMovePlan;
    if (plan.empty() || results.count != plan.size()) return 0;
    for (z64s i = 0; i < plan.size(); ++i)
        results[i] = RvoSensorConfig_SensorAxisTransform(config, plan[i], sensor);
    return 1;
}

zResult RvoSensorConfig_SetXYZTransform(RvoSensorConfig* config) {
    CHECK(config);
    auto& axes = config->block.axes;
    zPoint3d64f directions[3] = {}; // in which a positive move takes the part, seen from the sensors
    for (const z32s a :
         {RvoAxisSlot_X, RvoAxisSlot_Y, RvoAxisSlot_Z, RvoAxisSlot_R, RvoAxisSlot_RX, RvoAxisSlot_RY}) {
        if (!axes[a].Used) continue;
        axes[a].Transform = RvoGeomCommon_Transform3d(axes[a].Coordinate);
        if (a > RvoAxisSlot_Z) continue;
        const zPoint3d64f direction = RvoGeomCommon_CoordinateAxisZ(axes[a].Coordinate);
        directions[a] = axes[a].OrderIndex < 0 ? -direction : direction;
    }
    config->XYZTransform =
        transformOf(directions[0], directions[1], directions[2], originOf(config->XYZTransform));
    if (axes[RvoAxisSlot_X].Used && axes[RvoAxisSlot_Y].Used && axes[RvoAxisSlot_Z].Used)
        config->XYZTransformInverse = RvoGeomCommon_Affine_T(config->XYZTransform);
    return 1;
}

// ---- five-axis machines. The part lies on three linear axes and on the rotary axes R and RY, which turn it
// by C and then by B.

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
    constexpr z64f fullTurn = 359.5;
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
