// A stage whose plate is moved and turned in the x-y plane by two drives along x and one along y.
//
// Each drive pushes an edge of the plate. Its contact point lies on a circle about the plate's centre of
// rotation, the target circle. A drive's position is 0 where the plate's pose is 0.
//
// Poses are (X, Y, rotation in degrees), drives (X1, X2, Y), both as zPoint3d64f.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

struct RvoElementItem;
struct RvoSensorConfig;

SXL_CLASS(RvoAxesX1X2Y);

SXL_API zResult RvoAxesX1X2Y_Construct(RvoAxesX1X2Y** axes, zAlloc* allocator);
SXL_API zResult RvoAxesX1X2Y_Clone(RvoAxesX1X2Y* source,
                                   RvoAxesX1X2Y** axes); // `axes` is set on success only
// Takes the source's configuration and sets the stage up from it.
SXL_API zResult RvoAxesX1X2Y_Assign(RvoAxesX1X2Y* axes, RvoAxesX1X2Y* source);
SXL_API zResult RvoAxesX1X2Y_SetSensorConfig(RvoAxesX1X2Y* axes, RvoSensorConfig* config); // borrowed
SXL_API zResult RvoAxesX1X2Y_Setup(RvoAxesX1X2Y* axes); // takes the stage from the configuration
// The plate as an element whose references are the other parts of the stage; null before Setup. Each Setup
// makes new elements.
SXL_API RvoElementItem* RvoAxesX1X2Y_PlateItem(RvoAxesX1X2Y* axes);

SXL_API zPoint3d64f RvoAxesX1X2Y_XYR_To_X1X2Y(RvoAxesX1X2Y* axes, zPoint3d64f pose);
SXL_API zPoint3d64f RvoAxesX1X2Y_X1X2Y_To_XYR(RvoAxesX1X2Y* axes, zPoint3d64f drives);
// Where the configuration's axes stand now.
SXL_API zResult RvoAxesX1X2Y_CurrentTransformParams(RvoAxesX1X2Y* axes, zPoint3d64f* pose,
                                                    zPoint3d64f* drives);

// The body stays where it is: these give the identity and do nothing.
SXL_API RvoTransform3D RvoAxesX1X2Y_BodyTransform(RvoAxesX1X2Y* axes);
SXL_API zResult RvoAxesX1X2Y_UpdateBodyTransform(RvoAxesX1X2Y* axes);

// Fits the radius and the angles of the contacts until the next Setup. Six or more targets, zPoint3d64f, are
// seen at six or more positions of the stage: `measuredPoints` has a row for each position, in the plate's
// frame, `drivePositions` its drives, `referencePoints` where each target lies in the fixed frame. Points
// whose z is the lowest number are missing. What can't tell the stage, such as a plate that hardly turns,
// changes nothing.
SXL_API zResult RvoAxesX1X2Y_Calibration(RvoAxesX1X2Y* axes, zArray2* measuredPoints,
                                         zArray1* referencePoints, zArray1* drivePositions);
