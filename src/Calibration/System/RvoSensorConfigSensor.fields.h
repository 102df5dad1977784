// A sensor as it is stored: 1520 bytes. Platform/Accessors.h explains the columns.
// clang-format off

// ---- model, measuring field and housing
FIELD(NONE, 0,    zText64, Sensor_ID)                        // "00000%d" with the number from 1
FIELD(NONE, 64,   z32s,    Mode)                             // index of the model; 0 no sensor, 45 an external one
FIELD(NONE, 68,   z32s,    SensorType)                       // number of the model; 0 for an external sensor
FIELD(NONE, 72,   z64f,    XResolution)
FIELD(NONE, 80,   z32s,    ColumnBased)
FIELD(GAP,  84, 4)
FIELD(NONE, 88,   z64f,    XResolutionMax)                   // the coarsest one
FIELD(NONE, 96,   z64f,    ZResolution)
FIELD(NONE, 104,  z64f,    XRangeMin)
FIELD(NONE, 112,  z64f,    XRangeMax)
FIELD(NONE, 120,  z64f,    YRangeMin)
FIELD(NONE, 128,  z64f,    YRangeMax)
FIELD(NONE, 136,  z64f,    ZRange)
FIELD(NONE, 144,  z64f,    ClearanceDistance)                // from the housing to the measuring range
FIELD(NONE, 152,  zPoint3d64f, Size)                         // of the housing
FIELD(NONE, 176,  zPoint3d64f, DimOffset)                    // x: of the laser plane from the housing's edge
FIELD(NONE, 200,  z32s,    YReversed)
FIELD(NONE, 204,  z32s,    XReversed)
FIELD(NONE, 208,  z32s,    ZReversed)

// ---- cameras and projector inside the housing
FIELD(NONE, 212,  z32s,    CameraSizeX, 1280)
FIELD(NONE, 216,  z32s,    CameraSizeY, 1024)
FIELD(NONE, 220,  z32s,    ProjectorSizeX)
FIELD(NONE, 224,  z32s,    ProjectorSizeY)
FIELD(GAP,  228, 4)
FIELD(NONE, 232,  RvoCoordinate[2], CameraCoord)
FIELD(NONE, 344,  zPoint3d64f[2], CameraScale, {0.0048, 0.0048, 17}, {0.0048, 0.0048, 17})
FIELD(NONE, 392,  RvoCoordinate, ProjectorCoord)
FIELD(NONE, 448,  zPoint3d64f, ProjectorScale, 0.00516, 0.00516, 17)
FIELD(NONE, 472,  z32s,    CameraCount)
FIELD(GAP,  476, 4)

// ---- the used part of the measuring field, and where it lies
FIELD(NONE, 480,  z64f,    RangeX)
FIELD(NONE, 488,  z64f,    StartX)
FIELD(NONE, 496,  z64f,    RangeY)
FIELD(NONE, 504,  z64f,    StartY)
FIELD(NONE, 512,  zPoint3d64f, InputOffset)
FIELD(NONE, 536,  RvoCoordinate, InputCoordinate, 0, 0, 0, 0, 0, 0, RvoCoordinateMode_AffineYZX)
FIELD(NONE, 592,  RvoCoordinate, Affine, 0, 0, 0, 0, 0, 0, RvoCoordinateMode_AffineYZX) // the main coordinate
FIELD(NONE, 648,  RvoCoordinate, Rigid)
FIELD(NONE, 704,  RvoCoordinate, Pose)
FIELD(NONE, 760,  z32s,    SeriesNumber)
FIELD(GAP,  764, 4)
FIELD(NONE, 768,  RvoTransform3D, AffineTransformation, unitTransform)
FIELD(NONE, 864,  RvoTransform3D, RigidTransformation, unitTransform)
FIELD(NONE, 960,  RvoTransform3D, PoseTransformation, unitTransform)
FIELD(GAP,  1056, 24)
FIELD(NONE, 1080, zPoint3d64f, FOV)
FIELD(NONE, 1104, z32s,    TransMode)                        // RvoCoordinateMode
FIELD(NONE, 1108, z32s,    Color)                            // 0xAARRGGBB

// ---- data stream
FIELD(NONE, 1112, z32s,    StreamOffset)
FIELD(NONE, 1116, z32s,    StreamIndex)
FIELD(NONE, 1120, z32s,    BackTransform)
FIELD(GAP,  1124, 4)
FIELD(NONE, 1128, z64f,    ProfileRangeX)

// ---- own axis, calibration
FIELD(NONE, 1136, RvoSensorConfigAxis, Axis_Y, .Start = -100, .Scaling = 0, .End = 100, .Step = 0.1, .Coordinate = {.A = 90, .B = 90}, .Transform = unitTransform, .FixedOnSensor = 1)
FIELD(NONE, 1480, z64s,    CalibTimeStamp)
FIELD(NONE, 1488, z32s,    UseAccelerator)
FIELD(NONE, 1492, z32s,    UseAcceleratorEditable)
FIELD(NONE, 1496, z32s,    CalibrationParamsUsed)
FIELD(GAP,  1500, 4)
FIELD(NONE, 1504, z64u,    CalibrationParams)                // files hold a handle without meaning here; never read
FIELD(NONE, 1512, z32s,    OrderIndex)
FIELD(NONE, 1516, z32s,    TypeChanged)                      // the definitions must take the model's values

// ---- accessors
FIELD(GET_AT, clamped, z64f, SensorXResolution, XResolution)
FIELD(PUT_OF, clamped, z64f, SensorXResolution, XResolution)
FIELD(GET_AT, clamped, z64f, SensorXResolutionMax, XResolutionMax)
FIELD(PUT_OF, clamped, z64f, SensorXResolutionMax, XResolutionMax)
FIELD(GET_AT, clamped, z64f, SensorZResolution, ZResolution)
FIELD(PUT_OF, clamped, z64f, SensorZResolution, ZResolution)
FIELD(GET_AT, clamped, z32s, SensorCameraSizeX, CameraSizeX)
FIELD(PUT_OF, clamped, z32s, SensorCameraSizeX, CameraSizeX)
FIELD(GET_AT, clamped, z32s, SensorCameraSizeY, CameraSizeY)
FIELD(PUT_OF, clamped, z32s, SensorCameraSizeY, CameraSizeY)
FIELD(GET_AT, clamped, z32s, SensorProjectorSizeX, ProjectorSizeX)
FIELD(PUT_OF, clamped, z32s, SensorProjectorSizeX, ProjectorSizeX)
FIELD(GET_AT, clamped, z32s, SensorProjectorSizeY, ProjectorSizeY)
FIELD(PUT_OF, clamped, z32s, SensorProjectorSizeY, ProjectorSizeY)
FIELD(GET_AT, clamped, z32s, SensorColumnBased, ColumnBased)
FIELD(PUT_OF, clamped, z32s, SensorColumnBased, ColumnBased)

FIELD(SET_OF, clamped, z64f, SensorXRangeMin, XRangeMin)
FIELD(SET_OF, clamped, z64f, SensorXRangeMax, XRangeMax)
FIELD(SET_OF, clamped, z64f, SensorYRangeMin, YRangeMin)
FIELD(SET_OF, clamped, z64f, SensorYRangeMax, YRangeMax)
FIELD(SET_OF, clamped, z64f, SensorZRange, ZRange)
FIELD(SET_OF, clamped, z64f, SensorClearanceDistance, ClearanceDistance)
FIELD(SET_OF, clamped, z64f, SensorSizeX, Size.x)
FIELD(SET_OF, clamped, z64f, SensorSizeY, Size.y)
FIELD(SET_OF, clamped, z64f, SensorSizeZ, Size.z)
FIELD(GET_AT, clamped, zPoint3d64f, SensorDimension, Size)
FIELD(SET_OF, clamped, z64f, SensorDimOffsetX, DimOffset.x)
FIELD(GET_AT, clamped, z64f, SensorLaserPlaneX, DimOffset.x)
FIELD(SET_OF, clamped, z32s, SensorXReversed, XReversed)
FIELD(SET_OF, clamped, z32s, SensorYReversed, YReversed)
FIELD(SET_OF, clamped, z32s, SensorZReversed, ZReversed)
FIELD(SET_OF, clamped, z32s, SensorTransMode, TransMode)
FIELD(SET_OF, clamped, z32s, SensorColor, Color)
FIELD(PUT_OF, checked, z64f, SensorXRange, RangeX)
FIELD(PUT_OF, checked, z64f, SensorStartX, StartX)
FIELD(SET_OF, clamped, z64f, SensorYRange, RangeY)
FIELD(SET_OF, clamped, z64f, SensorStartY, StartY)
FIELD(PUT_OF, checked, z64f, SensorFOV_X, FOV.x)
FIELD(PUT_OF, checked, z64f, SensorFOV_Y, FOV.y)
FIELD(PUT_OF, checked, z64f, SensorFOV_Z, FOV.z)
FIELD(GET_AT, orFirst, zPoint3d64f, SensorFOV, FOV)
FIELD(SET_OF, checked, z32s, SensorCameraCount, CameraCount)
FIELD(GET_AT, checked, z32s, SensorSeriesNumber, SeriesNumber)
FIELD(SET_AT, orFirst, z32s, SensorStreamIndex, StreamIndex)
FIELD(SET_AT, orFirst, z32s, SensorStreamOffset, StreamOffset)
FIELD(SET_AT, orFirst, z32s, SensorBackTransform, BackTransform)
FIELD(PUT_OF, checked, zText64, Sensor_ID, Sensor_ID)
FIELD(SET_AT, orFirst, zText64, SensorID, Sensor_ID)
FIELD(GET_AT, checked, z32s, UseAccelerator, UseAccelerator)
FIELD(GET_AT, checked, z32s, UseAcceleratorEditable, UseAcceleratorEditable)
FIELD(GET_AT, checked, z32s, SensorOrderIndex, OrderIndex)
FIELD(GET_AT, clamped, z32s, SensorType, SensorType)
FIELD(GET_AT, clamped, z32s, SensorMode, Mode)
FIELD(SET_AT, checked, z32s, SensorTypeChanged, TypeChanged)

FIELD(SET_OF, orFirst, z64f, SensorOffsetX, InputOffset.x)
FIELD(SET_OF, orFirst, z64f, SensorOffsetY, InputOffset.y)
FIELD(SET_OF, orFirst, z64f, SensorOffsetZ, InputOffset.z)
FIELD(SET_AT, orFirst, z64f, SensorProfileRangeX, ProfileRangeX)
FIELD(GET_AT, orFirst, RvoCoordinate, SensorCoordinate, Affine)
FIELD(SET_AT, orFirst, RvoCoordinate, SensorRigidCoordinate, Rigid)
FIELD(SET_AT, orFirst, RvoCoordinate, SensorPoseCoordinate, Pose) // on top of SensorCoordinate, which ready-made jobs may preset; A = 0 looks down, 180 up, 90 from the side B
FIELD(POSE_OF, clamped, SensorCoord, Affine)
FIELD(POSE_OF, clamped, SensorRigidCoord, Rigid)
FIELD(POSE_OF, clamped, SensorPoseCoord, Pose)
FIELD(SET_OF, orFirst, RvoCoordinate, SensorProjectorCoord, ProjectorCoord)
FIELD(SET_OF, orFirst, zPoint3d64f, SensorProjectorScale, ProjectorScale)

FIELD(SET_AT, checked, z32s, SensorAxisUsed, Axis_Y.Used)    // also the number of the sensor's group
FIELD(SET_AT, checked, z64f, SensorAxisStartPosition, Axis_Y.Start)
FIELD(SET_AT, checked, z64f, SensorAxisZeroPosition, Axis_Y.Zero_Position)
FIELD(SET_AT, checked, z64f, SensorAxisEndPosition, Axis_Y.End)
FIELD(SET_AT, checked, z64f, SensorAxisStep, Axis_Y.Step)
FIELD(SET_AT, checked, z64f, SensorAxisDirectionA, Axis_Y.Coordinate.A)
FIELD(SET_AT, checked, z64f, SensorAxisDirectionB, Axis_Y.Coordinate.B)
FIELD(GET_AT, checked, z32s, SensorAxisOrderIndex, Axis_Y.OrderIndex)
FIELD(GET_AT, checked, z64s, SensorCalibTimeStamp, CalibTimeStamp)
FIELD(GET_AT, checked, z32s, CalibrationParamsUsed, CalibrationParamsUsed)

#undef FIELD
