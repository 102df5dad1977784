// The motion axes: their settings, where they stand, and what they move.
//
// An axis moves along or about the z axis of its coordinate. The product of the used axes' motions carries
// the part, or, for negative orders, the sensors.
#include "Calibration/System/RvoSensorConfig.x.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/Geometry/RvoGeomMath.h"

#include <algorithm>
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

DEFINE_GETTER(RvoSensorConfig, AxesOrderTable, z32s*, AxesOrderTable);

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

DEFINE_GETTER(RvoSensorConfig, AxisCurrentPositions, z64f*, AxisCurrentPositions);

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
    constexpr z64f shortest = 0.01; // mm; less tells no direction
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
