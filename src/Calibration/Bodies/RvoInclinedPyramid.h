// A calibration body: a plate that carries a frustum with a row of truncated pyramids on each of its slanted
// sides.
//
// Lengths are millimetres, the origin is the middle of the plate. Measured points, once there, stand for the
// nominal ones, as long as they are in use.
#pragma once

#include "Platform/Accessors.h"
#include "Platform/zXml.h"
#include "Utilities/Geometry/RvoGeomElem.h"
#include "Utilities/Geometry/RvoPlaneRecord.h"

struct RvoGlobalParams;

SXL_CLASS(RvoInclinedPyramid);

#define FIELD(kind, ...) DECLARE_##kind(RvoInclinedPyramid, __VA_ARGS__)
#include "Calibration/Bodies/RvoInclinedPyramid.fields.h"

SXL_API zResult RvoInclinedPyramid_Construct(RvoInclinedPyramid** body, zAlloc* allocator);
SXL_API zResult RvoInclinedPyramid_SetGlobalParams(RvoInclinedPyramid* body, RvoGlobalParams* params);
SXL_API zResult RvoInclinedPyramid_SetParameter(RvoInclinedPyramid* body,
                                                const RvoInclinedPyramidParams* params);
SXL_API RvoInclinedPyramidParams* RvoInclinedPyramid_Parameter(RvoInclinedPyramid* body); // its own
SXL_API zResult RvoInclinedPyramid_SetBodyCoordinate(RvoInclinedPyramid* body, const RvoCoordinate* pose);
SXL_API RvoCoordinate RvoInclinedPyramid_BodyCoordinate(RvoInclinedPyramid* body); // stored only
// Where the body lies in the measuring machine.
SXL_API zResult RvoInclinedPyramid_SetCmmCoordinate(RvoInclinedPyramid* body, const RvoCoordinate* pose,
                                                    z32s flag);
SXL_API RvoCoordinate RvoInclinedPyramid_ImportCoordinate(RvoInclinedPyramid* body);

// Reading gives 1, or 0 for a file that is damaged or isn't there; the body stays as it is then.
SXL_API zResult RvoInclinedPyramid_LoadXmlFile(RvoInclinedPyramid* body, const char* path);
SXL_API zResult RvoInclinedPyramid_StoreXmlFile(RvoInclinedPyramid* body, const char* path);
SXL_API zResult RvoInclinedPyramid_ReadXmlFile(RvoInclinedPyramid* body, zXml* xml, zXmlItem* parent);
SXL_API zResult RvoInclinedPyramid_WriteXmlFile(RvoInclinedPyramid* body, zXml* xml, zXmlItem* parent);

// ---- geometry. Lists are the body's own and null before they are built.

// The nominal points and planes are made once, and again after SetParameter or a file has brought another
// form.
SXL_API zResult RvoInclinedPyramid_CreateCalibrationPlanes(RvoInclinedPyramid* body);
// RvoCalibPlaneParams: the bottom (mode 0), the plate's sides (1), the slanted sides (2), the top (3), then
// for each pyramid its sides along the row (4) and across it (5) and its top (6).
SXL_API zArrayList* RvoInclinedPyramid_CalibrationPlanes(RvoInclinedPyramid* body);
// The points in use, of zPoint3d32f: twelve corners of the plate, then eight of each pyramid.
SXL_API zArrayList* RvoInclinedPyramid_InputCmmPoints(RvoInclinedPyramid* body);
SXL_API zResult RvoInclinedPyramid_SetUsingInputPoints(RvoInclinedPyramid* body, z32s use); // measured ones

SXL_API zResult RvoInclinedPyramid_CreateMeshNetwork(RvoInclinedPyramid* body); // nominal
SXL_API zArrayList* RvoInclinedPyramid_Vertex(RvoInclinedPyramid* body);        // of zPoint3d32f
SXL_API zArrayList* RvoInclinedPyramid_Facet(RvoInclinedPyramid* body);         // of three z32s each
SXL_API zArrayList* RvoInclinedPyramid_FacetNormal(RvoInclinedPyramid* body);   // of zPoint3d32f

// This body has no height map: nothing is drawn.
SXL_API zResult RvoInclinedPyramid_DrawLocalHeightMap(RvoInclinedPyramid* body, z32s sizeX, z32s sizeY,
                                                      const z64f* scale, z32s invalidValue, z32s unused,
                                                      z32s keepHeightMap);

// ---- measured bodies

// Says of each measured record (RvoPlaneRecord, in the sensor's frame) which of the calibration planes it is,
// in its planeIndex, or -1, and of what mode. The body's frame goes through both transforms. 0 when it isn't
// found.
SXL_API zResult RvoInclinedPyramid_OrderPlaneIndex(RvoInclinedPyramid* body, zArrayList* measured,
                                                   z32s sensor, z32s frame,
                                                   const RvoTransform3D* frameTransform,
                                                   const RvoTransform3D* sensorTransform);

// Reads the corners that a coordinate measuring machine has measured, one a line: kind 64 as "x;y;z", kind
// 128 as "number,x,y,z". A file that is no list of them is read as points on the faces. Whether the body uses
// them then tells how it went: UsingInputPoints. 0 for a file that can't be opened.
SXL_API zResult RvoInclinedPyramid_ImportVertex(RvoInclinedPyramid* body, const char* path, z32s kind,
                                                z32s unused);
// Points on the faces, "number,x,y,z". Each face is numbered afresh.
SXL_API zResult RvoInclinedPyramid_ImportPlans(RvoInclinedPyramid* body, const char* path, z32s unused);
SXL_API zResult RvoInclinedPyramid_ExportVertex(RvoInclinedPyramid* body, const char* path); // for kind 64
SXL_API zResult RvoInclinedPyramid_SetReportFileName(RvoInclinedPyramid* body,
                                                     const char* path);           // of corners
SXL_API zArrayList* RvoInclinedPyramid_PlaneElemPoints(RvoInclinedPyramid* body); // of zPoint3d32f, read last
SXL_API z32s RvoInclinedPyramid_UsingInputPoints(RvoInclinedPyramid* body);
