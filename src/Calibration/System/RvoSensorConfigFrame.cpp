// Frames, and what the motion axes X to RY do to the part in them.
#include "Calibration/System/RvoSensorConfig.x.h"

#include "Platform/Class.h"

#include <algorithm>
#include <array>
#include <utility>

// ---- settings

#define DEFINE_FRAME_POSITION(Name, part)                                                                    \
    z64f RvoSensorConfig_##Name(RvoSensorConfig* config, z32s frame, z32s axis) {                            \
        CHECK(config);                                                                                       \
        const RvoSensorConfigFrame* record = checked(config->block.frames, frame);                           \
        const z64f* position = record ? checked(record->part, axis) : nullptr;                               \
        return position ? *position : config->block.frames[0].part[0];                                       \
    }                                                                                                        \
    zResult RvoSensorConfig_Set##Name(RvoSensorConfig* config, z32s frame, z32s axis, z64f value) {          \
        CHECK(config);                                                                                       \
        RvoSensorConfigFrame* record = checked(config->block.frames, frame);                                 \
        if (z64f* position = record ? checked(record->part, axis) : nullptr) *position = value;              \
        return 1;                                                                                            \
    }
// The getter falls back to frame 0's value for axis 0 when the frame or the axis is out of range,
// so a bad index reads as a plausible position. The setter drops the value in that case and still
// returns 1, so its result does not tell whether anything was stored.
DEFINE_FRAME_POSITION(FrameProfileStartPosition, ProfileStartPosition)
DEFINE_FRAME_POSITION(FrameProfileEndPosition, ProfileEndPosition)

zResult RvoSensorConfig_SetEditFrameScanMode(RvoSensorConfig* config, z32s editable) {
    CHECK(config);
    // Stored as 0 or 1: 5 becomes 1, and -1 becomes 0.
    config->block.EditFrameScanMode = editable > 0;
    return 1;
}

z32s RvoSensorConfig_EditFrameScanMode(RvoSensorConfig* config) {
    CHECK(config);
    return config->block.EditFrameScanMode > 0;
}

DEFINE_GETTER(RvoSensorConfig, LiveFrameRoborCoord, RvoCoordinate, LiveFrame.RobotCoordinate);

// Finds the used axis that travels farthest in the frame. With one axis going from 0 to 50 and
// another from 100 to 20, the second wins with 80, and start and end come back as 100 and 20, so
// the direction of travel is kept. If no used axis moves, the result is 0 and the three outputs
// stay untouched.
z32s RvoSensorConfig_FrameActiveAxisRange(RvoSensorConfig* config, z32s index, z64f* start, z64f* end,
                                          z32s* axis) {
    CHECK(config);
    const RvoSensorConfigFrame* frame = checked(config->block.frames, index);
    if (!frame || !start || !end || !axis) return 0;
    z64f longest = 0;
    for (z32s a = 0; a < z32s(std::size(config->block.axes)); ++a) {
        const z64f from = frame->ProfileStartPosition[a], to = frame->ProfileEndPosition[a];
        // The comparison is strict, so the lower slot wins between equal distances. Written as a
        // negation, it also skips an axis whose positions are not a number.
        if (!config->block.axes[a].Used || !(std::abs(to - from) > longest)) continue;
        longest = std::abs(to - from);
        *start = from, *end = to, *axis = a;
    }
    return longest > 0;
}

// ---- the axes' motion in a frame

namespace {

void updateTransform(RvoSensorConfigAxis& axis) {
    axis.Transform = RvoGeomCommon_Transform3d(axis.Coordinate);
}

z64f scalingOf(const RvoSensorConfigAxis& axis, z32s applyScaling) {
    return applyScaling && axis.FitDistance ? axis.Scaling : 1;
}

// A rotary axis turns where the motions before it have brought it.
RvoTransform3D stepOf(const RvoSensorConfigAxis& axis, z64f position, const RvoTransform3D& before) {
    switch (axis.MoveMode) {
    case RvoAxisMoveMode_Linear:
        // A linear axis keeps its own direction: unlike a rotary one, it is not turned by the
        // motions before it.
        return RvoGeomCommon_AxisMove(axis.Transform, position);
    case RvoAxisMoveMode_Rotary:
        return RvoGeomCommon_AxisRotation(before * axis.Transform, position, 0);
    default:
        return unitTransform;
    }
}

}

// Fraction 0 gives the start of the frame and 1 its end. From 10 to 30, a fraction of 0.25 gives
// 15, and a scaling of 2 makes that 30. An invalid index is no error: the axes' own Start and End
// are used instead. The call also rewrites Transform of each used axis in the config.
RvoTransform3D RvoSensorConfig_FrameTransform(RvoSensorConfig* config, z32s index, z64f fraction,
                                              z32s applyScaling) {
    CHECK(config);
    const RvoSensorConfigFrame* frame = checked(config->block.frames, index);
    struct Step {
        const RvoSensorConfigAxis* axis;
        z64f position;
    };
    // Must have room for each slot from X to RY, since the loop below does not check count.
    std::array<Step, 6> steps;
    size_t count = 0;
    for (z32s a = RvoAxisSlot_X; a <= RvoAxisSlot_RY; ++a) {
        RvoSensorConfigAxis& axis = config->block.axes[a];
        if (!axis.Used) continue;
        updateTransform(axis);
        const z64f start = frame ? frame->ProfileStartPosition[a] : axis.Start;
        const z64f end = frame ? frame->ProfileEndPosition[a] : axis.End;
        steps[count++] = {&axis, (start + (end - start) * fraction) * scalingOf(axis, applyScaling)};
    }
    // Calibrated systems rely on where this leaves axes of the same order; a library sort may differ.
    for (size_t i = 0; i < count; ++i)
        for (size_t j = i + 1; j < count; ++j)
            if (steps[i].axis->OrderIndex > steps[j].axis->OrderIndex) std::swap(steps[i], steps[j]);

    RvoTransform3D moved = unitTransform;
    // Each step is multiplied on from the left and gets the product so far, which a rotary axis
    // needs to find its present place.
    for (size_t i = 0; i < count; ++i) moved = stepOf(*steps[i].axis, steps[i].position, moved) * moved;
    return moved;
}

// Adds up, for the used axes X, Y and Z, how far the middle of the frame lies from the axis's
// zero: from 0 to 100 with zero at 20 gives 30 along that axis. Scaling is not applied. An invalid
// frame leaves a zero translation and returns 1.
zResult RvoSensorConfig_SetTranslatePosition(RvoSensorConfig* config, zPoint3d64f* translation, z32s index) {
    CHECK(config);
    if (!translation) return zFailure_BadArgument;
    *translation = {};
    const RvoSensorConfigFrame* frame = checked(config->block.frames, index);
    if (!frame) return 1;
    for (const z32s a : {RvoAxisSlot_X, RvoAxisSlot_Y, RvoAxisSlot_Z}) {
        const RvoSensorConfigAxis& axis = config->block.axes[a];
        const z64f middle = (frame->ProfileStartPosition[a] + frame->ProfileEndPosition[a]) / 2;
        if (axis.Used)
            *translation += (middle - axis.Zero_Position) * RvoGeomCommon_CoordinateAxisZ(axis.Coordinate);
    }
    return 1;
}

zResult RvoSensorConfig_SetXYRMovement(RvoSensorConfig* config, z32s index, z64f x, z64f y, z64f r,
                                       z32s applyScaling) {
    CHECK(config);
    RvoSensorConfigFrame* frame = checked(config->block.frames, index);
    if (!frame) return 1;
    auto& axes = config->block.axes;
    constexpr RvoAxisSlot moved[] = {RvoAxisSlot_X, RvoAxisSlot_Y, RvoAxisSlot_R};
    // The pivot and directions below read these transforms, so they must first be brought in line
    // with the coordinates.
    for (const z32s a : moved) updateTransform(axes[a]);

    const RvoTransform3D& pivot = axes[RvoAxisSlot_R].Transform;
    // An R axis that points down turns the other way, so the angle changes sign: 30 becomes -30.
    const z64f angle = axisZ(pivot).z < 0 ? -r : r;
    const RvoTransform3D turn = RvoGeomCommon_AxisRotation(pivot, angle, 0);
    const RvoTransform3D directions =
        transformOf(axisZ(axes[RvoAxisSlot_X].Transform), axisZ(axes[RvoAxisSlot_Y].Transform), {0, 0, 1});
    // Turning about a pivot away from the origin already shifts the part. X and Y only have to
    // cover the rest: for x = 100 and a shift of 15, that is 85.
    const zPoint3d64f way = vectorToOuter(RvoGeomCommon_Affine_T(directions), {x - turn.tx, y - turn.ty, 0});

    const z64f positions[] = {way.x, way.y, angle};
    for (size_t i = 0; i < std::size(moved); ++i) {
        const z32s a = moved[i];
        // FrameTransform multiplies by the same scaling, so it is divided out here: a way of 50
        // with scaling 2 is stored as 25. Start and end are made equal, so the fraction has no
        // effect on these axes.
        frame->ProfileStartPosition[a] = positions[i] / scalingOf(axes[a], applyScaling);
        frame->ProfileEndPosition[a] = frame->ProfileStartPosition[a];
    }
    return 1;
}

zResult RvoSensorConfig_ResetCalibrationParameter(RvoSensorConfig* config) {
    CHECK(config);
    // Worked out at compile time from a default block, so the standard angles are defined in one
    // place only. Just A and B are restored; the rest of each coordinate stays as it is.
    static constexpr auto standardDirections = [] {
        std::array<zPoint64f, RvoAxisSlot_YY + 1> angles;
        const RvoSensorConfigBlock standard;
        for (size_t a = 0; a < angles.size(); ++a)
            angles[a] = {standard.axes[a].Coordinate.A, standard.axes[a].Coordinate.B};
        return angles;
    }();
    for (z32s a = RvoAxisSlot_X; a <= RvoAxisSlot_YY; ++a) {
        RvoSensorConfigAxis& axis = config->block.axes[a];
        axis.Coordinate.A = standardDirections[size_t(a)].x;
        axis.Coordinate.B = standardDirections[size_t(a)].y;
        if (a <= RvoAxisSlot_RY) updateTransform(axis);
    }
    return 1;
}
