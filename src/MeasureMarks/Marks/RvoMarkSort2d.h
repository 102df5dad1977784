// Identifies the marks of a measured view by those of a target view.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

SXL_CLASS(RvoMarkSort2d);

SXL_API zResult RvoMarkSort2d_Construct(RvoMarkSort2d** sorter, zAlloc* allocator);
// Lists of RvoMark. They stay the caller's, but lose their invalid marks.
SXL_API zResult RvoMarkSort2d_SetTargetView(RvoMarkSort2d* sorter, zArrayList* marks);
SXL_API zResult RvoMarkSort2d_SetMeasureView(RvoMarkSort2d* sorter, zArrayList* marks);
// Compares the distances between the marks, which may differ by the tolerance, or by more when nothing fits.
SXL_API zResult RvoMarkSort2d_Run(RvoMarkSort2d* sorter, z64f tolerance);
// From the target view to the measured one; the unit transform when none was found.
SXL_API RvoTransform3D RvoMarkSort2d_Transform(RvoMarkSort2d* sorter);
