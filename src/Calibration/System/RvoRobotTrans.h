// Poses of a profile sensor that a robot moves: one transform for each profile of a scan.
//
// A raw profile value pair (x, z) of frame f lies at column 0 * x + column 2 * z + translation of its
// transform; column 1 has no meaning. Call SetGlobalParams, SetSensorCoordinate, Setup,
// UpdateHeightMapSensorTransform, in this order, then read the frames. They are null when the robot's poses
// don't make a scan.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

struct RvoGlobalParams;
SXL_CLASS(RvoRobotTrans);

SXL_API zResult RvoRobotTrans_Construct(RvoRobotTrans** robot, zAlloc* allocator);
SXL_API zResult RvoRobotTrans_SetGlobalParams(RvoRobotTrans* robot,
                                              RvoGlobalParams* params); // stay the caller's
// How the sensor is mounted: on the robot, or fixed while the robot carries the part.
SXL_API zResult RvoRobotTrans_SetSensorCoordinate(RvoRobotTrans* robot, const RvoCoordinate* coordinate,
                                                  z32s sensorOnRobot);
// Scale and offset of the raw profile values; y has no effect.
SXL_API zResult RvoRobotTrans_Setup(RvoRobotTrans* robot, z32u frameCount, const zPoint3d64f* scale,
                                    const zPoint3d64f* offset);
// Moves the frames into a frame whose z axis is the scan's mean viewing direction. Call it once after Setup.
SXL_API zResult RvoRobotTrans_UpdateHeightMapSensorTransform(RvoRobotTrans* robot);
SXL_API RvoTransform3D RvoRobotTrans_SensorHeightmapTransMatrix(RvoRobotTrans* robot); // that frame

SXL_API RvoTransform3D* RvoRobotTrans_Frames(RvoRobotTrans* robot);              // all of them, or null
SXL_API RvoTransform3D* RvoRobotTrans_FrameAt(RvoRobotTrans* robot, z32s index); // null outside the scan
