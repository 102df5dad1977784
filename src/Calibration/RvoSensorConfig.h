// The measuring system: its sensors, frames, motion axes and cameras. Lengths in millimetres, angles in
// degrees.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoGeomTransform.h"

struct RvoGlobalParams;

SXL_CLASS(RvoSensorConfig);

SXL_API RvoGlobalParams* RvoSensorConfig_GlobalParams(RvoSensorConfig* config); // not owned

// ---- motion axes 0 to 10, and where they stand in a frame
SXL_API z32s RvoSensorConfig_AxisUsed(RvoSensorConfig* config, z32s axis);
SXL_API z64f RvoSensorConfig_FrameProfileStartPosition(RvoSensorConfig* config, z32s frame, z32s axis);
SXL_API z64f RvoSensorConfig_FrameProfileEndPosition(RvoSensorConfig* config, z32s frame, z32s axis);

// ---- cameras 0 to 7
SXL_API z32s RvoSensorConfig_CameraMode(RvoSensorConfig* config, z32s camera); // the colour filter
SXL_API z32s RvoSensorConfig_CameraSizeX(RvoSensorConfig* config, z32s camera);
SXL_API z32s RvoSensorConfig_CameraSizeY(RvoSensorConfig* config, z32s camera);
SXL_API z32s RvoSensorConfig_CameraCalbStatus(RvoSensorConfig* config, z32s camera); // above 1: in the scene
SXL_API zPoint3d64f RvoSensorConfig_CameraScale(RvoSensorConfig* config, z32s camera); // pixel x, y, constant
SXL_API z64f RvoSensorConfig_CameraCenterR(RvoSensorConfig* config, z32s camera);      // centre distance
SXL_API zPoint3d32f RvoSensorConfig_CameraColorCorrection(RvoSensorConfig* config, z32s camera); // r, g, b
SXL_API RvoCoordinate RvoSensorConfig_CameraRigidCoord(RvoSensorConfig* config, z32s camera);
SXL_API z32s RvoSensorConfig_CameraReversedY(RvoSensorConfig* config, z32s camera);
// The 21 coefficients of polynomials of order 5, writable.
SXL_API z32f* RvoSensorConfig_CameraDistortionX(RvoSensorConfig* config, z32s camera);
SXL_API z32f* RvoSensorConfig_CameraDistortionY(RvoSensorConfig* config, z32s camera);
SXL_API z32f* RvoSensorConfig_CameraCenterX(RvoSensorConfig* config, z32s camera);
SXL_API z32f* RvoSensorConfig_CameraCenterY(RvoSensorConfig* config, z32s camera);
