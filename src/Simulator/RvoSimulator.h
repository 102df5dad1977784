// The scan simulator: what sensors would see of a virtual scene.
#pragma once

#include "Platform/Declare.h"

struct RvoCuboidGaugePlate;
struct RvoElementItem;
struct RvoElementMapIO;
struct RvoGeomBcd;
struct RvoGlobalParams;
struct RvoInclinedPyramid;
struct RvoJobQueue;
struct RvoSensorConfig;
struct RvoSidePyramid;
struct RvoSimulatorParameter;
struct RvoSphereArrayPlate;
struct RvoWedgePyramid;

SXL_CLASS(RvoSimulator);

SXL_API zResult RvoSimulator_Construct(RvoSimulator** simulator, zAlloc* allocator);
SXL_API zResult RvoSimulator_SetSensorConfig(RvoSimulator* simulator, RvoSensorConfig* config);
SXL_API zResult RvoSimulator_SetJobQueue(RvoSimulator* simulator, RvoJobQueue* queue);
SXL_API zResult RvoSimulator_SetGlobalParams(RvoSimulator* simulator,
                                             RvoGlobalParams* params); // copies its record
SXL_API zResult RvoSimulator_SetParameter(RvoSimulator* simulator,
                                          const RvoSimulatorParameter* record); // a copy
SXL_API zResult RvoSimulator_SetElementMapIO(RvoSimulator* simulator, RvoElementMapIO* store);

SXL_API z32s RvoSimulator_RvoDataSource(RvoSimulator* simulator); // 0 top, 1 bottom, 4 both

// ---- the scene: a mesh to which bodies are added

SXL_API RvoGeomBcd* RvoSimulator_BcdFile(RvoSimulator* simulator);                  // null when there is none
SXL_API zResult RvoSimulator_SetBcdFile(RvoSimulator* simulator, RvoGeomBcd* mesh); // borrowed; may be null
SXL_API zResult RvoSimulator_SetBcdFileNull(RvoSimulator* simulator); // forgets it; the caller has it now
SXL_API zResult RvoSimulator_AddNoise(RvoSimulator* simulator, z32s centre); // centres the scene first
SXL_API zResult
RvoSimulator_CheckTransformBody(RvoSimulator* simulator);             // moves a new scene to the body's pose
SXL_API zResult RvoSimulator_ResetTransform(RvoSimulator* simulator); // there is a new pose

SXL_API zResult RvoSimulator_AddElements(RvoSimulator* simulator, RvoElementMapIO* store); // those on display
SXL_API zResult RvoSimulator_AddActiveElement(RvoSimulator* simulator, RvoElementItem* item, z32s command);

// Calibration bodies with the dimensions of the global parameters.
SXL_API zResult RvoSimulator_AddCalibCube(RvoSimulator* simulator,
                                          z32s kind); // 0 square bar, 1 roughness, 2 ball grid
SXL_API zResult RvoSimulator_AddCalibCylinder(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddCalibSphere(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddCalibCone(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddCalibPyramid(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddCalibBallBar(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddSixSidedPyramid(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddCylinderPyramid(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddCalibConvexCone(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddCalibConcaveCone(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddCalibCheckerBoard(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddCalibTetrahedron(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddCalibPolygonSphere(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddCalibSquareBarSpheres(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddCalibFoldingCheckerBoard(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddFoldingCheckerBoardSphere(RvoSimulator* simulator);

// Plates, as the bodies describe them. The simulator borrows the bodies.
SXL_API zResult RvoSimulator_SetCuboidPlate(RvoSimulator* simulator, RvoCuboidGaugePlate* body);
SXL_API zResult RvoSimulator_SetWedgePyramid(RvoSimulator* simulator, RvoWedgePyramid* body);
SXL_API zResult RvoSimulator_SetSidePyramid(RvoSimulator* simulator, RvoSidePyramid* body);
SXL_API zResult RvoSimulator_SetSphereArrayPlate(RvoSimulator* simulator, RvoSphereArrayPlate* body);
SXL_API zResult RvoSimulator_SetInclinedPyramidArray(RvoSimulator* simulator, RvoInclinedPyramid* body);
SXL_API zResult RvoSimulator_AddCuboidGaugePlate(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddWedgePyramid(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddSidePyramid(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddSphereArrayPlate(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddInclinedPyramidArray(RvoSimulator* simulator);

// ---- what the sensors see

SXL_API zResult RvoSimulator_Run(RvoSimulator* simulator, RvoElementItem* item); // scans the scene
SXL_API zResult RvoSimulator_CreateRobotFrame(RvoSimulator* simulator); // the scans as a robot delivers them

// The maps of the sensors 0 to 5, which stay the simulator's. Null when there is none. Slots have a grid of
// their own, which may differ from that of the configured sensors.
SXL_API zArray2* RvoSimulator_SlotRange(RvoSimulator* simulator, z32s slot);
SXL_API zArray2* RvoSimulator_SlotRawRange(RvoSimulator* simulator, z32s slot);
SXL_API zArray2* RvoSimulator_SlotIntensity(RvoSimulator* simulator, z32s slot);
SXL_API zPoint3d64f RvoSimulator_SlotScale(RvoSimulator* simulator, z32s slot);
SXL_API zPoint3d64f RvoSimulator_SlotOffset(RvoSimulator* simulator, z32s slot);

// ---- machines: their element trees, and their motion in the store's sensor configuration

SXL_API zResult RvoSimulator_AddXZ0YRYRZ_Machine(RvoElementMapIO* store);
SXL_API zResult RvoSimulator_AddRobot_6Axes_Machine(RvoElementMapIO* store);
