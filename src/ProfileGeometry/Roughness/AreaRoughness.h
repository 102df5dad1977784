// The roughness of areas of the height map.
#pragma once

#include "Platform/Declare.h"

struct RvoElement;
struct RvoElementItem;

// Measures the areas that a group's item refers to, each with settings of its own.
//
// Two working modes teach the group first. The area behind the last one that is in use is a mirror, which
// shows what the measuring system itself adds (mode 3). The one after it is a standard, which shows by what
// factor the heights are off (mode 4). Each run that teaches counts as much as those before it.
SXL_CLASS(RvoGeomRoughness);

SXL_API zResult RvoGeomRoughness_Construct(RvoGeomRoughness** tool, zAlloc* allocator);
SXL_API zResult RvoGeomRoughness_Run(RvoGeomRoughness* tool, RvoElement* element, RvoElementItem* group);

// Measures one area. Its item is a plane with the settings of RoughnessItem.h; it gets the values of the
// feature types from RvoFeatureType_ArealRoughness on, in this order.
SXL_CLASS(RvoRoughnessItem);

SXL_API zResult RvoRoughnessItem_Construct(RvoRoughnessItem** tool, zAlloc* allocator);
// What the measuring system adds to Sa and Sq, in mm, and the factor of all heights after that.
SXL_API zResult RvoRoughnessItem_SetSA0(RvoRoughnessItem* tool, z64f background);
SXL_API zResult RvoRoughnessItem_SetSq0(RvoRoughnessItem* tool, z64f background);
SXL_API zResult RvoRoughnessItem_SetCorrestFactor(RvoRoughnessItem* tool, z64f factor);

// Returns 1 as well when the area can't be measured: its item isn't marked as measured then.
SXL_API zResult RvoRoughnessItem_Run(RvoRoughnessItem* tool, RvoElementItem* area);
SXL_API z64f RvoRoughnessItem_SA(RvoRoughnessItem* tool); // of the last run, in mm
SXL_API z64f RvoRoughnessItem_SQ(RvoRoughnessItem* tool);

// New maps of z16s, in height steps, -32768 where there is nothing. They are null when nothing was measured.
// The caller owns them.
SXL_API zResult RvoRoughnessItem_OriginalSurface(RvoRoughnessItem* tool, zArray2** map);
SXL_API zResult RvoRoughnessItem_FormRemovedSurface(RvoRoughnessItem* tool, zArray2** map);
SXL_API zResult RvoRoughnessItem_FilteredSurface(RvoRoughnessItem* tool, zArray2** map);
SXL_API zPoint3d64f RvoRoughnessItem_OutputOffset(RvoRoughnessItem* tool); // where their first pixel lies
