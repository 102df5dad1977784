// A contour that the host has measured becomes an element of a job.
#pragma once

#include "ElementTree/RVOElement.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

SXL_CLASS(RvoExternContour);

SXL_API zResult RvoExternContour_Construct(RvoExternContour** contour, zAlloc* allocator);
SXL_API zResult RvoExternContour_SetElement(RvoExternContour* contour, RvoElement* element);
SXL_API zResult RvoExternContour_SetProfileCount(RvoExternContour* contour, z32s count);
// The contour lies in the profile's plane: its y goes by the scale and offset z.
SXL_API zResult RvoExternContour_SetProfileScale(RvoExternContour* contour, const zPoint3d64f* scale);
SXL_API zResult RvoExternContour_SetProfileOffset(RvoExternContour* contour, const zPoint3d64f* offset);
// Adds an item each time. Points with a coordinate of -32768 are missing ones; a contour needs more than 100
// others, and with fewer there is no item, which is no failure.
SXL_API zResult RvoExternContour_Run(RvoExternContour* contour, const zPoint16s* points,
                                     const RvoCoordinate* pose);
