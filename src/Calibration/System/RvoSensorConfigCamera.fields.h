// A camera as it is stored, also in the file of all calibrated cameras: 1712 bytes. Platform/Accessors.h
// explains the columns.
// clang-format off

FIELD(NONE, 0,    zText32,  Camera_ID)
FIELD(NONE, 32,   zText32,  CalibDateTime, "Not Calibrated")
FIELD(NONE, 64,   z32s,     CameraMode)                      // the colour filter
FIELD(NONE, 68,   z32s,     CameraType)
FIELD(NONE, 72,   z32s,     CalibStatus)                     // 1 intrinsic, above 1 extrinsic
FIELD(GAP,  76, 4)
FIELD(NONE, 80,   RvoCoordinate, CameraCoord)
FIELD(GAP,  136, 4)
FIELD(NONE, 140,  z32f,     Focus, 12)
FIELD(NONE, 144,  zPoint3d32f, ColorFactors, 1, 1, 1)        // red, green, blue
FIELD(GAP,  156, 4)
FIELD(NONE, 160,  zPoint3d64f, Scale, 0.0048, 0.0048, 12)    // pixel size x and y, camera constant
FIELD(NONE, 184,  RvoCoordinate, Rigid)
FIELD(NONE, 240,  RvoCoordinate, Pose)
FIELD(NONE, 296,  z64f,     CenterDistance, 200)
FIELD(NONE, 304,  z64f[6],  reserved, 20, 20, 20, 20, 20, 20)
FIELD(GAP,  352, 4)
FIELD(NONE, 356,  z32s,     PixelNumberX, 1926)
FIELD(NONE, 360,  z32s,     PixelNumberY, 1024)
FIELD(NONE, 364,  z32f[21], DistortionX)                     // polynomials of order 5 in x and y
FIELD(NONE, 448,  z32f[21], DistortionY)
FIELD(NONE, 532,  z32f[21], CenterX)
FIELD(NONE, 616,  z32f[21], CenterY)
FIELD(NONE, 700,  zText256, DistorPolynString)               // the two polynomials as a text
FIELD(NONE, 956,  zText256, CenterPolynString)
FIELD(GAP,  1212, 4)
FIELD(NONE, 1216, RvoCameraDistortion, Distortion)
FIELD(NONE, 1288, z32s,     YReversed)
FIELD(NONE, 1292, z32s,     XReversed)
FIELD(NONE, 1296, z32s,     ZReversed)
FIELD(NONE, 1300, z32s,     PolynOrder)
FIELD(NONE, 1304, z32s,     CalibListIndex, -1)              // the calibrated camera to take over
FIELD(GAP,  1308, 404)

FIELD(SET_AT, orFirst, zText32, CameraID, Camera_ID)
FIELD(GET_AT, checked, z32s, CameraType, CameraType)
FIELD(SET_AT, checked, z32s, CameraMode, CameraMode)
FIELD(SET_AT, checked, z32s, CameraSizeX, PixelNumberX)
FIELD(PUT_AT, checked, z32s, CameraSizeY, PixelNumberY)
FIELD(GET_AT, checked, z32s, CameraCalbStatus, CalibStatus)
FIELD(SET_AT, orFirst, zPoint3d64f, CameraScale, Scale)
FIELD(SET_AT, orFirst, z64f, CameraCenterR, CenterDistance)
FIELD(SET_AT, orFirst, z64f, CameraFocus, Focus)
FIELD(SET_AT, orFirst, zPoint3d32f, CameraColorCorrection, ColorFactors)
FIELD(SET_AT, orFirst, RvoCoordinate, CameraCoord, CameraCoord)
FIELD(SET_AT, orFirst, RvoCoordinate, CameraRigidCoord, Rigid)
FIELD(SET_AT, orFirst, RvoCoordinate, CameraPoseCoord, Pose)
FIELD(SET_AT, orFirst, RvoCameraDistortion, CameraDistortion, Distortion)
FIELD(SET_AT, orFirst, z32s, CameraReversedX, XReversed)
FIELD(SET_AT, orFirst, z32s, CameraReversedY, YReversed)
FIELD(SET_AT, orFirst, z32s, CameraReversedZ, ZReversed)

#undef FIELD
