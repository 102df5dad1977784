// Finds out which marks of two views are the same, from the distances between them.
#pragma once

#include "MeasureMarks/Marks/RvoGeomMarksView.h"

SXL_CLASS(RvoMarksViewCompare);

SXL_API zResult RvoMarksViewCompare_Construct(RvoMarksViewCompare** compare, zAlloc* allocator);
// Gives the marks of the second view the positions of their partners in the first one's list as identifiers
// (-1 without one), and the second view the transform from the first. Without a match the view's transform
// stays as it was. Both views need marks; the tolerance is that of distances, in the marks' unit.
SXL_API zResult RvoMarksViewCompare_Apply(RvoMarksViewCompare* compare, RvoGeomMarksView* first,
                                          RvoGeomMarksView* second, z64f tolerance);
