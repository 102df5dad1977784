// One measurement element or operation of a job: its settings, what it refers to, and what was measured.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoGeomTransform.h"

struct RVOElementSurfaceData;

SXL_CLASS(RvoElementItem);

SXL_API z32s RvoElementItem_Type(RvoElementItem* item); // 1 is a region
SXL_API zBool RvoElementItem_ItemUsed(RvoElementItem* item);
SXL_API z32s RvoElementItem_SensorIndex(RvoElementItem* item);               // -1 for none
SXL_API RVOElementSurfaceData* RvoElementItem_Surface(RvoElementItem* item); // not owned

SXL_API zBool RvoElementItem_Decision(RvoElementItem* item);
SXL_API zBool RvoElementItem_Decision1(RvoElementItem* item);
SXL_API z32s RvoElementItem_DetectionMode(RvoElementItem* item);
SXL_API z64f RvoElementItem_LowThreshold(RvoElementItem* item);
SXL_API RvoCoordinate RvoElementItem_NominalCoord(RvoElementItem* item);

// The items that this one refers to. The count may differ from the list's length, and entries may be null.
SXL_API z32s RvoElementItem_RefItemCount(RvoElementItem* item);
SXL_API zArrayList* RvoElementItem_RefTab(RvoElementItem* item);

SXL_API zResult RvoElementItem_SetMeasureStatus(RvoElementItem* item,
                                                z32s measured); // 1 means processed as well
SXL_API zResult RvoElementItem_SetProcessStatus(RvoElementItem* item, z32s processed);
