// A calibration body: a plate that carries a frustum with a row of spheres on each of its slanted sides.
//
// Lengths are millimetres, the origin is the middle of the plate. The nominal geometry follows from the
// settings. The working geometry starts as a copy of it and takes what a coordinate measuring machine has
// measured.
#pragma once

#include "Platform/Accessors.h"
#include "Platform/zXml.h"
#include "Utilities/Geometry/RvoGeomElem.h"
#include "Utilities/Geometry/RvoPlaneRecord.h"

struct RvoGlobalParams;

SXL_CLASS(RvoSphereArrayPlate);

#define FIELD(kind, ...) DECLARE_##kind(RvoSphereArrayPlate, __VA_ARGS__)
#include "Calibration/Bodies/RvoSphereArrayPlate.fields.h"

SXL_API zResult RvoSphereArrayPlate_Construct(RvoSphereArrayPlate** body, zAlloc* allocator);
SXL_API zResult RvoSphereArrayPlate_SetGlobalParams(RvoSphereArrayPlate* body, RvoGlobalParams* params);
SXL_API zResult RvoSphereArrayPlate_SetParameter(RvoSphereArrayPlate* body,
                                                 const RvoSphereArrayPlateParams* params);
SXL_API RvoSphereArrayPlateParams* RvoSphereArrayPlate_Parameter(RvoSphereArrayPlate* body); // its own
SXL_API zResult RvoSphereArrayPlate_SetBodyCoordinate(RvoSphereArrayPlate* body, const RvoCoordinate* pose);
SXL_API RvoCoordinate RvoSphereArrayPlate_BodyCoordinate(RvoSphereArrayPlate* body); // stored only
// The extents of a side of the plate, numbered +x, +y, -x, -y, +z, -z from 0; 0 for another number.
SXL_API z64f RvoSphereArrayPlate_PlateSideSizeX(RvoSphereArrayPlate* body, z32s side);
SXL_API z64f RvoSphereArrayPlate_PlateSideSizeY(RvoSphereArrayPlate* body, z32s side);

// Reading gives 1, or 0 for a file that is damaged or isn't there; the body stays as it is then. Both
// directions move the sphere elements to the working spheres.
SXL_API zResult RvoSphereArrayPlate_LoadXmlFile(RvoSphereArrayPlate* body, const char* path);
SXL_API zResult RvoSphereArrayPlate_StoreXmlFile(RvoSphereArrayPlate* body, const char* path);
SXL_API zResult RvoSphereArrayPlate_ReadXmlFile(RvoSphereArrayPlate* body, zXml* xml, zXmlItem* parent);
SXL_API zResult RvoSphereArrayPlate_WriteXmlFile(RvoSphereArrayPlate* body, zXml* xml, zXmlItem* parent);

// ---- geometry. Lists are the body's own, null before they are built and new ones afterwards.

// The nominal points, planes, spheres and elements.
SXL_API zResult RvoSphereArrayPlate_CreatePyramidInputPoints(RvoSphereArrayPlate* body);
// Also the working planes, but not in place of imported ones.
SXL_API zResult RvoSphereArrayPlate_CreateCalibrationPlanes(RvoSphereArrayPlate* body);
SXL_API zResult RvoSphereArrayPlate_CreateMeshNetwork(RvoSphereArrayPlate* body); // without the spheres

// RvoCalibPlaneParams: the bottom (mode 0), the plate's sides (1), the slanted sides (2), the top (3), then
// the spheres (8) of each slanted side: -x, -y, +x, +y.
SXL_API zArrayList* RvoSphereArrayPlate_CalibrationPlanes(RvoSphereArrayPlate* body);
SXL_API zArrayList* RvoSphereArrayPlate_ElementMap(RvoSphereArrayPlate* body); // of RvoElementItem*
// Of zPoint3d32f: twelve corners, then the middle of each sphere.
SXL_API zArrayList* RvoSphereArrayPlate_VertexRefPoints(RvoSphereArrayPlate* body);  // nominal
SXL_API zArrayList* RvoSphereArrayPlate_VertexElemPoints(RvoSphereArrayPlate* body); // measured, if in use
SXL_API zArrayList* RvoSphereArrayPlate_Vertex(RvoSphereArrayPlate* body);           // those of the mesh
SXL_API zArrayList* RvoSphereArrayPlate_Facet(RvoSphereArrayPlate* body);            // of three z32s each
SXL_API zArrayList* RvoSphereArrayPlate_FacetNormal(RvoSphereArrayPlate* body);      // of zPoint3d32f
SXL_API zArrayList* RvoSphereArrayPlate_VertexValidList(RvoSphereArrayPlate* body);  // there is none
SXL_API zResult RvoSphereArrayPlate_ExportVertex(RvoSphereArrayPlate* body, const char* path); // as text

// Replaces the elements: a box, the frustum, and spheres on the plate's own sides where the settings want
// them.
SXL_API zResult RvoSphereArrayPlate_CreateElementTree(RvoSphereArrayPlate* body);

// ---- measured plates

// Where the body lies in the measuring machine.
SXL_API zResult RvoSphereArrayPlate_SetCmmCoordinate(RvoSphereArrayPlate* body, const RvoCoordinate* pose,
                                                     z32s flag);
SXL_API RvoCoordinate RvoSphereArrayPlate_ImportCoordinate(RvoSphereArrayPlate* body);
// Reads points "number,x,y,z", one a line. Each face and each sphere is numbered afresh. 0 for a file that
// can't be opened or has fewer than 10 of them; the working geometry stays then.
SXL_API zResult RvoSphereArrayPlate_ImportCmmPoints(RvoSphereArrayPlate* body, const char* path);
SXL_API zResult RvoSphereArrayPlate_ResetImportParameter(RvoSphereArrayPlate* body); // nominal planes again
SXL_API zResult RvoSphereArrayPlate_SetUsingInputPoints(RvoSphereArrayPlate* body, z32s use);
SXL_API zArrayList* RvoSphereArrayPlate_PlaneElemPoints(RvoSphereArrayPlate* body); // all that were read last
SXL_API zResult RvoSphereArrayPlate_SetReportFileName(RvoSphereArrayPlate* body,
                                                      const char* path); // kept only

// ---- what a sensor sees of it

// Says of each measured record (RvoPlaneRecord, in the sensor's frame) which of the calibration planes it is,
// in its planeIndex, or -1. The body's frame goes through both transforms. 0 when it isn't found. The list is
// borrowed until the next call. Spheres have no normal: there, the calibration planes then hold the centre
// that was measured.
SXL_API zResult RvoSphereArrayPlate_OrderPlaneIndex(RvoSphereArrayPlate* body, zArrayList* measured,
                                                    z32s sensor, z32s frame,
                                                    const RvoTransform3D* frameTransform,
                                                    const RvoTransform3D* sensorTransform);
SXL_API zResult RvoSphereArrayPlate_TransformLocalPlane(RvoSphereArrayPlate* body,
                                                        const RvoTransform3D* frame,
                                                        const RvoTransform3D* sensor); // the first step alone
SXL_API zPoint3d64f RvoSphereArrayPlate_CalibPlaneWithFixedSideOffset(RvoSphereArrayPlate* body, z32s mode,
                                                                      z32s side); // this body has none: zero
// From the measured spheres to the expected ones, with three of them at least. Else zero, and 0.
SXL_API zPoint3d64f RvoSphereArrayPlate_CenterOffset(RvoSphereArrayPlate* body);
SXL_API zResult RvoSphereArrayPlate_Transform(RvoSphereArrayPlate* body, RvoTransform3D* transform);

// The body as a height map with its origin in the middle, and in each pixel the number of the plane, or -1.
SXL_API zResult RvoSphereArrayPlate_DrawLocalHeightMap(RvoSphereArrayPlate* body, z32s sizeX, z32s sizeY,
                                                       const z64f* scale, z32s invalidValue, z32s unused,
                                                       z32s keepHeightMap);
SXL_API zArray2* RvoSphereArrayPlate_LocalHeightMap(RvoSphereArrayPlate* body); // z32s; its own
SXL_API zArray2* RvoSphereArrayPlate_LocalMaskMap(RvoSphereArrayPlate* body,
                                                  z32s take); // z16s; `take`: the caller's
