// Accessors of the simulator's own copy of the scan settings. Platform/Accessors.h explains the columns; the
// offsets stand with the record.
// clang-format off

FIELD(GET_AS, z64f, InputPixelPitch, InputPixelPitch)
FIELD(GET_AS, z32s, InputSizeX, InputSizeX)
FIELD(GET_AS, z32s, InputSizeXEditable, InputSizeXEditable)
FIELD(EDIT, , z32s, InputSizeY, InputSizeYEditable)
FIELD(EDIT, , z64f, Scaling, ScalingEditable)
FIELD(EDIT, , z32s, InputSensorView, InputSensorViewEditable)
FIELD(EDIT, , z32s, OutputZdatFile, OutputZdatFileEditable)
FIELD(EDIT, , z64f, AxisErrorA, AxisErrorAEditable)
FIELD(EDIT, , z64f, AxisErrorB, AxisErrorBEditable)
FIELD(EDIT, , z32s, ResetCalibration, ResetCalibrationEditable)
FIELD(GET_AS, RvoCoordinate, BodyCoordinate, BodyCoordinate)
FIELD(PUT_AS, RvoCoordinate, BodyCoordinate, BodyCoordinate)
FIELD(GET_AS, z32s, BodyCoordinateEditable, BodyCoordinateEditable)
FIELD(PUT_AS, z64f, LateralScale, BodyScaleX)
FIELD(PUT_AS, z64f, StepDistance, BodyScaleY)
FIELD(PUT_AS, z64f, HeightScale, BodyScaleZ)

#undef FIELD
