// The scan simulator: what sensors would see of a virtual scene.
#pragma once

#include "InfoManage/Job/RvoSimulatorParameter.h"
#include "Platform/Declare.h"
#include "Platform/zXml.h"

struct RvoCuboidGaugePlate;
struct RvoElementItem;
struct RvoElementMapIO;
struct RvoGeomBcd;
struct RvoGlobalParams;
struct RvoInclinedPyramid;
struct RvoJobQueue;
struct RvoPyramidGrid;
struct RvoSensorConfig;
struct RvoSidePyramid;
struct RvoSphereArrayPlate;
struct RvoWedgePyramid;

SXL_CLASS(RvoSimulator);

// It works after it has got settings and a sensor configuration.
SXL_API zResult RvoSimulator_Construct(RvoSimulator** simulator, zAlloc* allocator);
SXL_API zResult RvoSimulator_SetSensorConfig(RvoSimulator* simulator, RvoSensorConfig* config);
SXL_API RvoSensorConfig* RvoSimulator_RvoSensorConfig(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_SetJobQueue(RvoSimulator* simulator, RvoJobQueue* queue);
SXL_API zResult RvoSimulator_SetElementMapIO(RvoSimulator* simulator, RvoElementMapIO* store);
SXL_API z32s RvoSimulator_SensorArrangement(RvoSimulator* simulator);

// ---- settings: a copy of the job's, which these change. The next one replaces it.

SXL_API zResult RvoSimulator_SetGlobalParams(RvoSimulator* simulator, RvoGlobalParams* params);
SXL_API zResult RvoSimulator_SetParameter(RvoSimulator* simulator, const RvoSimulatorParameter* record);
SXL_API RvoSimulatorParameter* RvoSimulator_Parameter(RvoSimulator* simulator); // its own
#define FIELD(kind, ...) DECLARE_##kind(RvoSimulator, __VA_ARGS__)
#include "Simulator/RvoSimulator.fields.h"
SXL_API zResult RvoSimulator_SetChanged(RvoSimulator* simulator, zBool changed);

// ---- the scene: a mesh to which bodies are added

SXL_API RvoGeomBcd* RvoSimulator_BcdFile(RvoSimulator* simulator);                  // null when there is none
SXL_API zResult RvoSimulator_SetBcdFile(RvoSimulator* simulator, RvoGeomBcd* mesh); // borrowed; may be null
SXL_API zResult RvoSimulator_SetBcdFileNull(RvoSimulator* simulator); // forgets it; the caller has it now
SXL_API zResult RvoSimulator_Clear(RvoSimulator* simulator); // destroys a scene of its own; keeps any other
SXL_API zResult RvoSimulator_StoreBcdFile(RvoSimulator* simulator, const char* fileName); // 1 without a scene
SXL_API zResult RvoSimulator_StoreSTLFile(RvoSimulator* simulator, const char* fileName);
// Roughens the scene, and centres it first. The same seed gives the same noise.
SXL_API zResult RvoSimulator_AddNoise(RvoSimulator* simulator, z32s centre);
SXL_API zResult RvoSimulator_SetNoiseSeed(RvoSimulator* simulator, z32u seed);
// Places a scene at the job's body pose, once: the scene remembers it until the reset.
SXL_API zResult RvoSimulator_CheckTransformBody(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_ResetTransform(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_TransformBody(RvoSimulator* simulator); // by its own copy of the pose, each time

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
SXL_API RvoCuboidGaugePlate* RvoSimulator_CuboidPlate(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_SetCuboidPlate(RvoSimulator* simulator, RvoCuboidGaugePlate* body);
SXL_API RvoWedgePyramid* RvoSimulator_WedgePyramid(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_SetWedgePyramid(RvoSimulator* simulator, RvoWedgePyramid* body);
SXL_API RvoPyramidGrid* RvoSimulator_PyramidGrid(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_SetPyramidGrid(RvoSimulator* simulator, RvoPyramidGrid* body);
SXL_API RvoSidePyramid* RvoSimulator_SidePyramid(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_SetSidePyramid(RvoSimulator* simulator, RvoSidePyramid* body);
SXL_API RvoSphereArrayPlate* RvoSimulator_SphereArrayPlate(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_SetSphereArrayPlate(RvoSimulator* simulator, RvoSphereArrayPlate* body);
SXL_API RvoInclinedPyramid* RvoSimulator_InclinedPyramidArray(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_SetInclinedPyramidArray(RvoSimulator* simulator, RvoInclinedPyramid* body);
SXL_API zResult RvoSimulator_AddCuboidGaugePlate(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddWedgePyramid(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddSidePyramid(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddSphereArrayPlate(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_AddInclinedPyramidArray(RvoSimulator* simulator);

// ---- what the sensors see

SXL_API zResult RvoSimulator_Run(RvoSimulator* simulator, RvoElementItem* item); // scans the scene
SXL_API zResult RvoSimulator_CreateRobotFrame(RvoSimulator* simulator); // the scans as a robot delivers them

// The maps of the slots 0 to 5, which stay the simulator's. Null when there is none. Streams fill slots 0 and
// 1 with heights of z16s; a scan fills the slot of each sensor with steps of z32s. Slots have a grid of their
// own, which may differ from that of the configured sensors.
SXL_API zArray2* RvoSimulator_SlotRange(RvoSimulator* simulator, z32s slot);
SXL_API zArray2* RvoSimulator_SlotRawRange(RvoSimulator* simulator, z32s slot);
SXL_API zArray2* RvoSimulator_SlotIntensity(RvoSimulator* simulator, z32s slot);
SXL_API zPoint3d64f RvoSimulator_SlotScale(RvoSimulator* simulator, z32s slot);
SXL_API zPoint3d64f RvoSimulator_SlotOffset(RvoSimulator* simulator, z32s slot);

// The same by rows. Null and 0 where there is nothing.
SXL_API void* RvoSimulator_RangeRowAt(RvoSimulator* simulator, z32s slot, z32s row);
SXL_API void* RvoSimulator_RawRangeRowAt(RvoSimulator* simulator, z32s slot, z32s row);
SXL_API void* RvoSimulator_IntensityRowAt(RvoSimulator* simulator, z32s slot, z32s row);
SXL_API z32s RvoSimulator_RowCount(RvoSimulator* simulator, z32s slot);
SXL_API z32s RvoSimulator_ColumnCount(RvoSimulator* simulator, z32s slot);
SXL_API z32s RvoSimulator_RawRowCount(RvoSimulator* simulator, z32s slot);
SXL_API z32s RvoSimulator_RawColumnCount(RvoSimulator* simulator, z32s slot);

// ---- streams as the sensors of a machine deliver them

// Scans the scene into the slots 0 (upper sensors) and 1 (lower ones). 0 without a scene.
SXL_API zResult RvoSimulator_CreateSurfaceInput(RvoSimulator* simulator);
// Ready maps in place of scans. The simulator takes them.
SXL_API zResult RvoSimulator_SetStreamInputUniformSurface(RvoSimulator* simulator, zArray2* map, z32s slot);
SXL_API zResult RvoSimulator_SetStreamInputRawSurface(RvoSimulator* simulator, zArray2* map, z32s slot);
SXL_API z32s RvoSimulator_RvoDataSource(RvoSimulator* simulator); // 0 top, 1 bottom, 4 both, -1 none
SXL_API z32s RvoSimulator_DataType(RvoSimulator* simulator);      // RvoInputDataType
SXL_API zResult RvoSimulator_SetDataType(RvoSimulator* simulator, z32s type);

// Of a sensor in the first frame. The nearest sensor stands for one that there isn't...
SXL_API zPoint3d64f* RvoSimulator_Scale(RvoSimulator* simulator, z32s sensor);
SXL_API zPoint3d64f* RvoSimulator_Offset(RvoSimulator* simulator, z32s sensor);
// ... and here, by sensor and frame, the first.
SXL_API zPoint3d64f RvoSimulator_SensorScale(RvoSimulator* simulator, z32s index);
SXL_API zPoint3d64f RvoSimulator_SensorOffset(RvoSimulator* simulator, z32s index);

// The sensors' poses with random errors, by the settings, until the next stream.
SXL_API zResult RvoSimulator_AddSensorMisalignment(RvoSimulator* simulator);
SXL_API RvoCoordinate RvoSimulator_SensorCoordinate(RvoSimulator* simulator, z32s index);

// Kept for hosts that call them; they do nothing.
SXL_API zResult RvoSimulator_DrawAffineMap(RvoSimulator* simulator, void*, void*, void*);
SXL_API zResult RvoSimulator_InputProfileMap(RvoSimulator* simulator);
SXL_API zResult RvoSimulator_CreateQbSensorHeightMaps(RvoSimulator* simulator);

// ---- machines: their element trees, and their motion in the store's sensor configuration

SXL_API zResult RvoSimulator_AddXZ0YRYRZ_Machine(RvoElementMapIO* store);
SXL_API zResult RvoSimulator_AddRobot_6Axes_Machine(RvoElementMapIO* store);
// Kept for hosts: machines have no files.
SXL_API zResult RvoSimulator_LoadXmlFile(RvoSimulator* simulator, const char* path);
SXL_API zResult RvoSimulator_StoreXmlFile(RvoSimulator* simulator, const char* path);
SXL_API zResult RvoSimulator_ReadXmlFile(RvoSimulator* simulator, zXml* xml, zXmlItem* parent);
SXL_API zResult RvoSimulator_WriteXmlFile(RvoSimulator* simulator, zXml* xml, zXmlItem* parent);
