// The marks found in one image or scan, with the distances between them.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Geometry/RvoGeomTransform.h"
#include "Utilities/Geometry/RvoMark.h"
#include "Utilities/Geometry/Vector.h"

SXL_CLASS(RvoGeomMarksView);

struct RvoMarkPair {
    z64f distance = 0;
    z32s index1 = 0, index2 = 0; // the marks' running indexes; the first comes first in the list
    z32s identifier1 = -1, identifier2 = -1;
};
static_assert(sizeof(RvoMarkPair) == 24);

SXL_API zResult RvoGeomMarksView_Construct(RvoGeomMarksView** view, zAlloc* allocator);
// Replaces the marks, drops the invalid ones, and builds the pairs. A list that isn't owned stays the
// caller's, and the view changes its items.
SXL_API zResult RvoGeomMarksView_SetMarks(RvoGeomMarksView* view, zArrayList* marks, zBool owns);
SXL_API zResult RvoGeomMarksView_Assign(RvoGeomMarksView* view, RvoGeomMarksView* source); // with own lists

SXL_API zArrayList* RvoGeomMarksView_Marks(RvoGeomMarksView* view);     // of RvoMark; may be null
SXL_API zArrayList* RvoGeomMarksView_MarkPairs(RvoGeomMarksView* view); // of RvoMarkPair, the nearest first
SXL_API zResult RvoGeomMarksView_DeleteInvalidMarks(RvoGeomMarksView* view); // and numbers the others
SXL_API zResult RvoGeomMarksView_SortMarkPair(RvoGeomMarksView* view);       // builds the pairs again

// A target's marks identify themselves; those of other views lose their identifiers, and the view its
// transform.
SXL_API zResult RvoGeomMarksView_SetTargetView(RvoGeomMarksView* view, zBool isTarget);
SXL_API z32s RvoGeomMarksView_TestSetep(RvoGeomMarksView* view); // how often it was made the target
SXL_API zResult RvoGeomMarksView_SetGroupIndex(RvoGeomMarksView* view, z32s group); // drops the transform
SXL_API zBool RvoGeomMarksView_CheckValidView(RvoGeomMarksView* view);              // has at least 3 marks

// From the reference view to this one.
SXL_API zResult RvoGeomMarksView_SetTransform(RvoGeomMarksView* view, const RvoTransform3D* transform);
SXL_API zBool RvoGeomMarksView_TransformExists(RvoGeomMarksView* view);
SXL_API RvoTransform3D RvoGeomMarksView_Transform(RvoGeomMarksView* view);
