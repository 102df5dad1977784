// The view of a plane contour in which the user draws and measures.
#pragma once

#include "Platform/Declare.h"

struct RvoElement;
struct RvoElementItem;
struct RvoGeomBcd;

SXL_CLASS(RvoContourCad2D);

SXL_API zResult RvoContourCad2D_Construct(RvoContourCad2D** view, zAlloc* allocator);
// Both are borrowed.
SXL_API zResult RvoContourCad2D_SetElement(RvoContourCad2D* view, RvoElement* element);
SXL_API zResult RvoContourCad2D_SetBcdFile(RvoContourCad2D* view, RvoGeomBcd* mesh);
SXL_API zResult RvoContourCad2D_SetMarkIndex(RvoContourCad2D* view, z32s selected, z32s unselected);
// Computes what was derived from the item's contour again.
SXL_API zResult RvoContourCad2D_RunUpdateChildItem(RvoContourCad2D* view, RvoElementItem* item);
