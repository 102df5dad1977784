// Measures a straight edge in a region of a height map.
//
// An edge is the border of the data, the middle of a step or chamfer, the upper side of a step or a ridge, or
// the lower side or a valley. The longest clear one counts; of several alike, the one nearest to the middle
// of the region. Edges of less than 15 pixels aren't found.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoGeomEdge);

SXL_API zResult RvoGeomEdge_Construct(RvoGeomEdge** tool, zAlloc* allocator);
// How often gaps are filled before steps are looked for; below 0: three times.
SXL_API zResult RvoGeomEdge_SetGapsFillingMaxRepeat(RvoGeomEdge* tool, z32s repeat);
// Returns 1 as well when there is no such edge; the item is left as it is then. Its X, Y and Z are the middle
// of the edge, C its direction, A that across it, and dimension x its length. The edge of a step lies at the
// height of the upper side; for distances on the lower side, measure that as a valley.
SXL_API zResult RvoGeomEdge_RunRegion(RvoGeomEdge* tool, RvoElementItem* item);
