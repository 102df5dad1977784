// A frame, which is one scan of all sensors, as it is stored: 496 bytes. Platform/Accessors.h explains the
// columns.
// clang-format off

FIELD(NONE, 0,   z32s,     ProfileOffset)                    // its first profile in the stream
FIELD(NONE, 4,   z32s,     ProfileCount)
FIELD(NONE, 8,   z32s,     FrameIndex)                       // of the live frame only
FIELD(NONE, 12,  zText64,  FileName)                         // "AxesProfile_%d.txt" with the frame's index
FIELD(GAP,  76, 60)
FIELD(NONE, 136, z32s,     ScanMode)                         // RvoFrameScanMode
FIELD(NONE, 140, z32s,     Invers)                           // the scan runs against the y axis
FIELD(NONE, 144, RvoCoordinate, Sensor)
FIELD(NONE, 200, RvoCoordinate, Pose)
FIELD(NONE, 256, RvoCoordinate, RobotCoordinate)             // Euler angles ZYX, whatever the mode says
FIELD(NONE, 312, z64f[11], ProfileStartPosition)             // of each motion axis
FIELD(NONE, 400, z64f[11], ProfileEndPosition)
FIELD(NONE, 488, z32s,     FrameSensors)                     // a bit for each sensor that takes part
FIELD(GAP,  492, 4)

FIELD(SET_AT, orFirst, z32s, FrameProfileOffset, ProfileOffset)
FIELD(SET_AT, orFirst, z32s, FrameProfileCount, ProfileCount)
FIELD(REF_AT, orFirst, RvoCoordinate, FrameSensorCoordinate, Sensor)
FIELD(REF_AT, orFirst, RvoCoordinate, FramePoseCoordinate, Pose)
FIELD(REF_AT, orFirst, RvoCoordinate, FrameRobotCoordinate, RobotCoordinate)
FIELD(SET_OF, checked, z32s, FrameInvers, Invers)
FIELD(SET_OF, checked, z32s, FrameScanMode, ScanMode)
FIELD(SET_AT, orFirst, z32s, FrameSensorGroup, FrameSensors)

#undef FIELD
