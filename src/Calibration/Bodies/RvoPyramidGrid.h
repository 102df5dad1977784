// A calibration body: a plate with a grid of equal truncated pyramids.
//
// Lengths are millimetres. The mesh has its origin at a corner of the plate's top, the calibration planes
// have it in the middle. Both are computed on demand; settings that change afterwards don't move them.
#pragma once

#include "Platform/Accessors.h"
#include "Platform/zXml.h"
#include "Utilities/Geometry/RvoGeomTransform.h"
#include "Utilities/Geometry/RvoPlaneRecord.h"

SXL_CLASS(RvoPyramidGrid);

struct RvoPyramidGridParams {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, __VA_ARGS__)
#include "Calibration/Bodies/RvoPyramidGrid.fields.h"
};
static_assert(sizeof(RvoPyramidGridParams) == 96);

#define FIELD(kind, ...) DECLARE_##kind(RvoPyramidGrid, __VA_ARGS__)
#include "Calibration/Bodies/RvoPyramidGrid.fields.h"

SXL_API zResult RvoPyramidGrid_Construct(RvoPyramidGrid** body, zAlloc* allocator);
SXL_API zResult RvoPyramidGrid_Clone(RvoPyramidGrid* source,
                                     RvoPyramidGrid** body); // `body` is set on success only
// Without the mesh. Points and planes that the source lacks stay.
SXL_API zResult RvoPyramidGrid_Assign(RvoPyramidGrid* body, RvoPyramidGrid* source, z32u unused);
SXL_API zResult RvoPyramidGrid_SetPyramidParameter(RvoPyramidGrid* body, const RvoPyramidGridParams* params);
SXL_API RvoPyramidGridParams* RvoPyramidGrid_PyramidParameter(RvoPyramidGrid* body); // to be changed in place
SXL_API zResult RvoPyramidGrid_SetBodyCoordinate(RvoPyramidGrid* body, const RvoCoordinate* pose);
SXL_API RvoCoordinate RvoPyramidGrid_BodyCoordinate(RvoPyramidGrid* body); // stored only
// Whether the corners that a file brought, measured ones, stand for the nominal ones.
SXL_API zResult RvoPyramidGrid_SetUsingInputPoints(RvoPyramidGrid* body, z32s use);

// Reading gives 1, or 0 for a file that is damaged or isn't there; the settings stay as they are then.
SXL_API zResult RvoPyramidGrid_LoadXmlFile(RvoPyramidGrid* body, const char* path);
SXL_API zResult RvoPyramidGrid_StoreXmlFile(RvoPyramidGrid* body, const char* path);
SXL_API zResult RvoPyramidGrid_ReadXmlFile(RvoPyramidGrid* body, zXml* xml, zXmlItem* parent);
SXL_API zResult RvoPyramidGrid_WriteXmlFile(RvoPyramidGrid* body, zXml* xml, zXmlItem* parent);

// The planes are the plate's top, of mode 0, and then for each pyramid its sides towards -y, +x, +y and -x
// and its top, of the modes 1 to 5. Rows of pyramids run along x. Null before the first call of Create.
SXL_API zResult RvoPyramidGrid_CreateCalibrationPlanes(RvoPyramidGrid* body);
SXL_API zArrayList* RvoPyramidGrid_CalibrationPlanes(RvoPyramidGrid* body); // of RvoCalibPlaneParams
SXL_API zResult RvoPyramidGrid_CreateMeshNetwork(RvoPyramidGrid* body);
SXL_API zArrayList* RvoPyramidGrid_Vertex(RvoPyramidGrid* body);      // of zPoint3d32f
SXL_API zArrayList* RvoPyramidGrid_Facet(RvoPyramidGrid* body);       // of three z32s each
SXL_API zArrayList* RvoPyramidGrid_FacetNormal(RvoPyramidGrid* body); // of zPoint3d32f

// Gives a measured plane the mode and the number of the nearest side or top of a pyramid that faces the same
// way. (x, y) is the plane's place on the body.
SXL_API zResult RvoPyramidGrid_SetPlaneIndex(RvoPyramidGrid* body, RvoCalibPlaneParams* measured, z64f x,
                                             z64f y);
// The same for a list of measured planes. The translation of `pose` brings them to the body; it is improved
// by their mean distance. With `estimateY` its y is found first, from the planes' mean.
SXL_API zResult RvoPyramidGrid_OrderPlaneIndex(RvoPyramidGrid* body, zArrayList* measured, z32s unused,
                                               RvoTransform3D* pose, z32s estimateY);
