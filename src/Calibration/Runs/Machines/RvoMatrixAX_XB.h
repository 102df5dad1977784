// Hand-eye calibration: the pose of a sensor on the robot that carries it, from scans of a body that lies
// still.
//
// Each frame adds where the sensor sees the body and where the robot's flange is. Run() needs three frames or
// more, with turns about different axes. Poses that don't fit the others are left out, up to a quarter of
// them. What can't be told well is refused: a message says so, and nothing is stored.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

struct RvoElementItem;
struct RvoSensorConfig;
SXL_CLASS(RvoMatrixAX_XB);

SXL_API zResult RvoMatrixAX_XB_Construct(RvoMatrixAX_XB** solver, zAlloc* allocator);
SXL_API zResult RvoMatrixAX_XB_Setup(RvoMatrixAX_XB* solver); // forgets the frames, but not their count
SXL_API zResult RvoMatrixAX_XB_AddMatirx(RvoMatrixAX_XB* solver, const RvoTransform3D* sensorPose,
                                         const RvoTransform3D* robotPose);
// Its robot parameters receive the result. It stays the caller's.
SXL_API zResult RvoMatrixAX_SetSensorConfig(RvoMatrixAX_XB* solver, RvoSensorConfig* config);
// The item is marked as measured when the result is sound; its job's user gets the messages.
SXL_API zResult RvoMatrixAX_XB_Run(RvoMatrixAX_XB* solver, RvoElementItem* item);

// A counter for the caller, from 0.
SXL_API zResult RvoMatrixAX_XB_AddFrameIndex(RvoMatrixAX_XB* solver);
SXL_API z32s RvoMatrixAX_XB_FrameIndex(RvoMatrixAX_XB* solver);

// What was added. The identity outside the list.
SXL_API RvoTransform3D RvoMatrixAX_XB_MatrixSensor(RvoMatrixAX_XB* solver, z32s index);
SXL_API RvoTransform3D RvoMatrixAX_XB_MatrixRobot(RvoMatrixAX_XB* solver, z32s index);

// The last sound result: the sensor on the flange, and where the body lies for the robot. Angles are A, B, C
// of Rz(C) Ry(B) Rx(A), though the mode is 0, here and below.
SXL_API RvoTransform3D RvoMatrixAX_XB_MatrixEffector(RvoMatrixAX_XB* solver);
SXL_API RvoCoordinate RvoMatrixAX_XB_EffectorTransform6D(RvoMatrixAX_XB* solver);
SXL_API zPoint3d64f RvoMatrixAX_XB_CoordinateCenter(RvoMatrixAX_XB* solver);

// Where each frame of the last run saw the body, even when the run was refused, and how much that differs
// between the frames that weren't left out.
SXL_API RvoTransform3D RvoMatrixAX_XB_MatrixWorld(RvoMatrixAX_XB* solver, z32s index);
SXL_API RvoCoordinate RvoMatrixAX_XB_MatrixWorldTransform6D(RvoMatrixAX_XB* solver, z32s index);
SXL_API RvoCoordinate RvoMatrixAX_XB_StandardDeviation(RvoMatrixAX_XB* solver);
SXL_API RvoCoordinate RvoMatrixAX_XB_MaximumDeviation(RvoMatrixAX_XB* solver);
