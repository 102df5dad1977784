// A calibration body: a plate whose top rises along y, with a truncated pyramid and a half sphere on it.
//
// Lengths are millimetres; the origin is a corner of the plate's bottom.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Geometry/RvoGeomElem.h"

SXL_CLASS(RvoWedgePyramid);

SXL_API zResult RvoWedgePyramid_Construct(RvoWedgePyramid** body, zAlloc* allocator);
SXL_API zResult RvoWedgePyramid_Clone(RvoWedgePyramid* source,
                                      RvoWedgePyramid** body); // `body` is set on success only
SXL_API zResult RvoWedgePyramid_Assign(RvoWedgePyramid* body, RvoWedgePyramid* source, z32u unused);
SXL_API zResult RvoWedgePyramid_SetPyramidParameter(RvoWedgePyramid* body,
                                                    const RvoWedgePyramidParams* params);
SXL_API RvoWedgePyramidParams* RvoWedgePyramid_PyramidParameter(RvoWedgePyramid* body); // its own
SXL_API zResult RvoWedgePyramid_SetParameterEditable(RvoWedgePyramid* body, z32s editable);
SXL_API z32s RvoWedgePyramid_ParameterEditable(RvoWedgePyramid* body);

// 16 zPoint3d64f: the plate's bottom, its top, the pyramid's bottom and its top, each counter-clockwise.
SXL_API zArrayList* RvoWedgePyramid_Vertex(RvoWedgePyramid* body);
SXL_API z64f RvoWedgePyramid_SemiSphereRadius(RvoWedgePyramid* body);
SXL_API RvoTransform3D RvoWedgePyramid_SemiSphereTransform(RvoWedgePyramid* body); // to the body's frame
