// A motion axis as it is stored: 344 bytes. Platform/Accessors.h explains the columns; a line
//
//     FIELD(AXIS, outside, type, name, part)
//
// declares a getter and a setter which, for axis 9, also reach the own axis of the sensor on display. The
// getter returns `outside` for an axis that doesn't exist.
// clang-format off

FIELD(NONE, 0,   z32s,    Used)
FIELD(GAP,  4, 4)
FIELD(NONE, 8,   z64f,    Start)
FIELD(NONE, 16,  z64f,    Zero_Position)
FIELD(NONE, 24,  z64f,    Scaling, 1)                        // of the travel, where FitDistance is set
FIELD(NONE, 32,  z64f,    End)
FIELD(NONE, 40,  z64f,    Step)                              // between two profiles or frames
FIELD(NONE, 48,  RvoCoordinate, Coordinate)                  // its z axis is the direction of travel
FIELD(NONE, 104, RvoTransform3D, Transform)                  // that pose, as last computed
FIELD(NONE, 200, z32s,    FitDistance)                       // calibrations fit the scaling
FIELD(NONE, 204, z32s,    MoveMode)                          // RvoAxisMoveMode
FIELD(NONE, 208, z32s,    OrderIndex)                        // from 0 to 10 it moves the part, down to -10 the sensors
FIELD(NONE, 212, z32s,    FixedOnSensor)
FIELD(NONE, 216, z32s,    CorrectionUsed)                    // 1 X, 2 Y, 4 Z
FIELD(GAP,  220, 4)
FIELD(NONE, 224, z64f[5], AxisCorrX)
FIELD(NONE, 264, z64f[5], AxisCorrY)
FIELD(NONE, 304, z64f[5], AxisCorrZ)

FIELD(AXIS, 0,   z64f,    AxisStartPosition, Start)
FIELD(AXIS, 0,   z64f,    AxisEndPosition, End)
FIELD(AXIS, 0,   z64f,    AxisZeroPosition, Zero_Position)
FIELD(AXIS, axes[0].Step, z64f, AxisStep, Step)
FIELD(AXIS, 1,   z64f,    AxisScaling, Scaling)
FIELD(AXIS, 0,   z64f,    AxisCoordinateA, Coordinate.A)
FIELD(AXIS, 0,   z64f,    AxisCoordinateB, Coordinate.B)
FIELD(AXIS, 0,   z32s,    FitAxisPosition, FitDistance)
FIELD(AXIS, 0,   z32s,    FixedOnSensor, FixedOnSensor)

FIELD(GET_AT, checked, z32s, AxisOrderIndex, OrderIndex)
FIELD(GET_AT, checked, z32s, AxisMoveIndex, OrderIndex)
FIELD(SET_AT, checked, z32s, AxisMotionMode, MoveMode)
FIELD(SET_AT, checked, z32s, AxisCorrectionMode, CorrectionUsed)

#undef FIELD
