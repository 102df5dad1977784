// The kinematics of a robot with six joints, by Denavit and Hartenberg: where its axes are for given joint
// values. Its parameters are those of the sensor configuration.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

struct RvoSensorConfig;
SXL_CLASS(RvoRobotKinematics);

SXL_API zResult RvoRobotKinematics_Construct(RvoRobotKinematics** robot, zAlloc* allocator);
SXL_API zResult RvoRobotKinematics_SetSensorConfig(RvoRobotKinematics* robot,
                                                   RvoSensorConfig* config); // borrowed
// X, Y, Z, A, B and C are the joints' values, in degrees.
SXL_API zResult RvoRobotKinematics_SetCurrentAxisPosition(RvoRobotKinematics* robot, RvoCoordinate position);
// What the first joint's turn does to an axis, in the frame of that axis. The identity outside the robot.
SXL_API RvoTransform3D RvoRobotKinematics_WorldAxisTransformMatrix(RvoRobotKinematics* robot, z32s joint);
// Where the effector is when the flange is at `pose`.
SXL_API RvoTransform3D RvoRobotKinematics_WorldTransformMatrix(RvoRobotKinematics* robot,
                                                               const RvoTransform3D& pose);

// Kept for hosts: the robot's parameters are given, not calibrated. The lists stay the caller's.
SXL_API zResult RvoRobotKinematics_SetRobotTransform(RvoRobotKinematics* robot, zArrayList* poses);
SXL_API zResult RvoRobotKinematics_SetRobotDifference(RvoRobotKinematics* robot, zArrayList* differences);
SXL_API zResult RvoRobotKinematics_RunCalibration(RvoRobotKinematics* robot);
