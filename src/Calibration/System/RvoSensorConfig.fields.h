// The stored settings of a measuring system: 93216 bytes in every mesh and job file. Platform/Accessors.h
// explains the columns.
//
// A field `Edit...` or `...Editable` says whether the host may change the setting that it is named after.
// clang-format off

// ---- what the host shows
FIELD(EDIT, 0,     z32s, DisplaySensorIndex, DisplaySensorIndexEditable, -1) // also whose own axis is axis 9
FIELD(EDIT, 8,     z32s, SensorArrangement, SensorArrangementEditable, 19)
FIELD(EDIT, 16,    z32s, DisplayAxisIndex, DisplayAxisIndexEditable, -1)
FIELD(EDIT, 24,    z32s, DisplayFrameIndex, DisplayFrameIndexEditable, -1)
FIELD(SET,  32,    z32s, CalibrationMode, 3)
FIELD(SET,  36,    z32s, UseOffsetInput, 1)
FIELD(SET,  40,    z32s, UseOffsetFrame)
FIELD(GAP,  44, 4)

// ---- the system's parts. The axes: X, Y, Z, R, RX, RY, X1, X2, YY, that of the sensor on display, robot.
FIELD(NONE, 48,    RvoSensorConfigFrame[100], frames)
FIELD(NONE, 49648, RvoSensorConfigSensor[16], sensors)
FIELD(NONE, 73968, RvoSensorConfigAxis[11], axes,
    {.Start = -200, .End = 200, .Step = 35,   .Coordinate = {.A = 90},          .MoveMode = 0, .OrderIndex = 0},
    {.Start = -200, .End = 200, .Step = 0.05, .Coordinate = {.A = 90, .B = 90}, .MoveMode = 0, .OrderIndex = 1},
    {.Start = -200, .End = 200, .Step = 0.2,                                    .MoveMode = 0, .OrderIndex = 2},
    {.Start = 0,    .End = 360, .Step = 0.2,                                    .MoveMode = 1, .OrderIndex = 3},
    {.Start = 0,    .End = 360, .Step = 0.2,  .Coordinate = {.A = 90},          .MoveMode = 1, .OrderIndex = 4},
    {.Start = 0,    .End = 360, .Step = 0.2,  .Coordinate = {.A = 90, .B = 90}, .MoveMode = 1, .OrderIndex = 5},
    {.Start = -250, .End = 250, .Step = 0.01, .Coordinate = {.A = 90},          .MoveMode = 3, .OrderIndex = 0},
    {.Start = -250, .End = 250, .Step = 0.01, .Coordinate = {.A = 90},          .MoveMode = 3, .OrderIndex = 0},
    {.Start = -250, .End = 250, .Step = 0.01, .Coordinate = {.A = 90, .B = 90}, .MoveMode = 3, .OrderIndex = 0},
    {.MoveMode = 1, .OrderIndex = 9},
    {.MoveMode = 1, .OrderIndex = 10})

// ---- calibration body, merging
FIELD(VALUE, 77752, RvoCoordinate, CalibBodyCoord)
FIELD(GET,  77808, z32s, BodyOrderIndex)
FIELD(GAP,  77812, 4)
FIELD(EDIT, 77816, z64f, MergeTolerance, MergeToleranceEditable, 0.1)
FIELD(EDIT, 77828, z32s, MergeMode, MergeModeEditable)
FIELD(EDIT, 77836, z32s, TotalLineCount, TotalLineCountEditable)

// ---- what the host may change
FIELD(SET,  77844, z32s, EditOffsetX)
FIELD(SET,  77848, z32s, EditOffsetY)
FIELD(SET,  77852, z32s, EditOffsetZ)
FIELD(SET,  77856, z32s, EditCoordX)
FIELD(SET,  77860, z32s, EditCoordY)
FIELD(SET,  77864, z32s, EditCoordZ)
FIELD(SET,  77868, z32s, EditCoordA)
FIELD(SET,  77872, z32s, EditCoordB)
FIELD(SET,  77876, z32s, EditCoordC)
FIELD(SET,  77880, z32s, EditXReversed)
FIELD(SET,  77884, z32s, EditYReversed)
FIELD(SET,  77888, z32s, EditZReversed)
FIELD(SET,  77892, z32s, EditRigidCoordX)
FIELD(SET,  77896, z32s, EditRigidCoordY)
FIELD(SET,  77900, z32s, EditRigidCoordZ)
FIELD(SET,  77904, z32s, EditRigidCoordA)
FIELD(SET,  77908, z32s, EditRigidCoordB)
FIELD(SET,  77912, z32s, EditRigidCoordC)
FIELD(SET,  77916, z32s, EditPoseCoordX)
FIELD(SET,  77920, z32s, EditPoseCoordY)
FIELD(SET,  77924, z32s, EditPoseCoordZ)
FIELD(SET,  77928, z32s, EditPoseCoordA)
FIELD(SET,  77932, z32s, EditPoseCoordB)
FIELD(SET,  77936, z32s, EditPoseCoordC)
FIELD(SET,  77940, z32s, FramePoseCoordEditable)
FIELD(SET,  77944, z32s, FrameSensorCoordEditable)
FIELD(SET,  77948, z32s, FrameRobotCoordEditable)
FIELD(SET,  77952, z32s, EditTransformMode)
FIELD(SET,  77956, z32s, EditXRange)
FIELD(SET,  77960, z32s, SensorYRangeEditable)
FIELD(SET,  77964, z32s, SensorSeriesNumberEditable)
FIELD(GET_AS, z32s, SensorInternalIndexEditable, SensorSeriesNumberEditable)
FIELD(PUT_AS, z32s, SensorInternalIndexEditable, SensorSeriesNumberEditable)
FIELD(SET,  77968, z32s, FitAxisPositionEditable)
FIELD(SET,  77972, z32s, AxisCorrectionEditable)
FIELD(SET,  77976, z32s, FixedOnSensorEditable)
FIELD(GAP,  77980, 4)
FIELD(SET,  77984, z32s, ProfileOffsetEditable)
FIELD(SET,  77988, z32s, ProfileCountEditable)
FIELD(SET,  77992, z32s, PointOffsetEditable)
FIELD(SET,  77996, z32s, PointCountEditable)
FIELD(SET,  78000, z32s, FrameAxisStartPositionEditable)
FIELD(SET,  78004, z32s, FrameAxisEndPositionEditable)
FIELD(SET,  78008, z32s, AxisUsedEditable)
FIELD(SET,  78012, z32s, AxisStartPositionEditable)
FIELD(SET,  78016, z32s, AxisZeroPositionEditable)
FIELD(SET,  78020, z32s, AxisCurrentPositionEditable)
FIELD(SET,  78024, z32s, AxisEndPositionEditable)
FIELD(SET,  78028, z32s, AxisStepEditable)
FIELD(SET,  78032, z32s, AxisDirectionEditable)
FIELD(SET,  78036, z32s, AxisLocationXEditable)
FIELD(SET,  78040, z32s, AxisLocationYEditable)
FIELD(SET,  78044, z32s, AxisLocationZEditable)

// ---- files, modes
FIELD(EDIT, 78048, z32s, LoadSensorCalibFile, LoadFromFileEditable)
FIELD(EDIT, 78056, z32s, StoreSensorCalibFile, StoreSensorCalibFileEditable)
FIELD(EDIT, 78064, z32s, UseSamePointCount, UseSamePointCountEditable)
FIELD(EDIT, 78072, z32s, MeshRepairMode, MeshRepairModeEditable)
FIELD(GAP,  78080, 8)
FIELD(EDIT, 78088, z32s, OutputMode, OutputModeEditable, 6)
FIELD(EDIT, 78096, z32s, StitchAtScanning, StitchAtScanningEditable)
FIELD(EDIT, 78104, z32s, ScanMode, ScanModeEditable)

// ---- output grid
FIELD(SET,  78112, z32s, OutputSizeX, 3600)                  // 90 / 0.025 and 170 / 0.025; no setter follows
FIELD(SET,  78116, z32s, OutputSizeY, 6800)
FIELD(SET,  78120, z32s, OutputSizeEditable)
FIELD(GAP,  78124, 4)
FIELD(VALUE, 78128, zPoint3d64f, OutputScale, 0.025, 0.025, 0.001)
FIELD(PUT_SIZE, OutputScale, OutputScale)
FIELD(SET,  78152, z32s, OutputScaleEditable)
FIELD(SET,  78156, z32s, SourceStreamEditable)
FIELD(SET,  78160, z32s, SensorBackTransformEditable)
FIELD(GAP,  78164, 4)
FIELD(VALUE, 78168, zPoint3d64f, OutputRange, 90, 170, 120)
FIELD(PUT_SIZE, OutputRange, OutputRange)
FIELD(VALUE, 78192, zPoint3d64f, OutputOffset)

// ---- which positions become features
FIELD(NONE, 78216, z32s[11], OutputAxisCoordA)
FIELD(NONE, 78260, z32s[11], OutputAxisCoordB)
FIELD(NONE, 78304, z32s[11], OutputAxisCoordX)
FIELD(NONE, 78348, z32s[11], OutputAxisCoordY)
FIELD(NONE, 78392, z32s[11], OutputAxisCoordZ)
FIELD(SET,  78436, z32s, OutputSensorCoordX)
FIELD(SET,  78440, z32s, OutputSensorCoordY)
FIELD(SET,  78444, z32s, OutputSensorCoordZ)
FIELD(SET,  78448, z32s, OutputSensorCoordA)
FIELD(SET,  78452, z32s, OutputSensorCoordB)
FIELD(SET,  78456, z32s, OutputSensorCoordC)

// ---- calibration
FIELD(SET,  78460, z32s, OutputUncertainty)
FIELD(PUT,  78464, z32s, CalibrationSuccess)
FIELD(GET_AS, z32s, IsCalibrationSuccess, CalibrationSuccess)
FIELD(GAP,  78468, 4)
FIELD(SET,  78472, z64f, CalibrationUncertainty)
FIELD(NONE, 78480, z32s, Calibrated)
FIELD(GET_AS, z32s, CalibrationStatus, Calibrated)
FIELD(GET,  78484, zText32, CalibrationDate, "Not Aligned")

// ---- own axes of the sensors
FIELD(SET,  78516, z32s, SensorAxisUsedEditable)
FIELD(SET,  78520, z32s, SensorAxisStartEditable)
FIELD(SET,  78524, z32s, SensorAxisZeroPosEditable)
FIELD(SET,  78528, z32s, SensorAxisEndEditable)
FIELD(SET,  78532, z32s, SensorAxisStepEditable)
FIELD(SET,  78536, z32s, SensorAxisDirectionEditable)

// ---- the stage that three drives X1, X2 and Y move: nominal and actual radius and angles
FIELD(EDIT, 78540, z32s, UseX1X2Y_Axse, UseX1X2Y_AxseEditable)
FIELD(GAP,  78548, 4)
FIELD(NONE, 78552, z64f, TargetR, 205.0609665440988)         // 145 * sqrt(2)
FIELD(NONE, 78560, z64f, R, 205.0609665440988)
FIELD(NONE, 78568, z64f, TargetThetaX1, 135)
FIELD(NONE, 78576, z64f, ThetaX1, 135)
FIELD(NONE, 78584, z64f, TargetThetaX2, 225)
FIELD(NONE, 78592, z64f, ThetaX2, 225)
FIELD(NONE, 78600, z64f, TargetThetaY, 45)
FIELD(NONE, 78608, z64f, ThetaY, 45)
FIELD(GAP,  78616, 16)
FIELD(SET,  78632, z64f, X1X2Y_AxseOffsetZ, -20)
FIELD(NONE, 78640, z32s, Correction)                         // a new nominal value leaves the actual one alone
FIELD(GAP,  78644, 4)

// ---- robot, input grid
FIELD(SET,  78648, z32s, AxisOrderEditable)
FIELD(SET,  78652, z32s, AxisScalingEditable)
FIELD(SET,  78656, z32s, UseRobotCoordinate)
FIELD(GAP,  78660, 1)
FIELD(NONE, 78661, z8u,  EditFrameScanMode)
FIELD(GAP,  78662, 2)
FIELD(SET,  78664, z32s, FrameInversEditable)
FIELD(GAP,  78668, 4)
FIELD(SET,  78672, RvoRobotParams, RobotParams)
FIELD(VALUE, 79008, zPoint3d64f, InputScale, 0.025, 0.025, 0.001)
FIELD(VALUE, 79032, zPoint3d64f, InputRange, 90, 170, 120)

// ---- counts, as they were when last asked for
FIELD(NONE, 79056, Count<16>, SensorCount)
FIELD(NONE, 79060, Count<100>, FrameCount)
FIELD(SET,  79064, z32s, EditSensorType)
FIELD(SET,  79068, z32s, AllowedAxes)                        // a bit for each axis that the host may see
FIELD(SET,  79072, z32s, FrameSensorGroupEditable)
FIELD(NONE, 79076, Count<8>, CameraCount)

// ---- cameras
FIELD(NONE, 79080, RvoSensorConfigCamera[8], cameras)
FIELD(EDIT, 92776, z32s, DisplayCameraIndex, DisplayCameraIndexEditable)
FIELD(SET,  92784, z32s, EditCameraType)
FIELD(SET,  92788, z32s, EditCameraSize)
FIELD(SET,  92792, z32s, EditCameraScale)
FIELD(SET,  92796, z32s, EditCameraCoord)
FIELD(SET,  92800, z32s, EditCameraRigid)
FIELD(SET,  92804, z32s, EditCameraPose)
FIELD(SET,  92808, z32s, EditDistortion)
FIELD(SET,  92812, z32s, EditCameraReverse)
FIELD(GAP,  92816, 400)

#undef FIELD
