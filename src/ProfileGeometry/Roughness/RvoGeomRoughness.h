// Measures the roughness of areas: those that a group's item refers to, each with settings of its own.
//
// Two working modes teach the group first. The area behind the last one that is in use is a mirror, which
// shows what the measuring system itself adds (mode 3). The one after it is a standard, which shows by what
// factor the heights are off (mode 4). Each run that teaches counts as much as those before it.
#pragma once

#include "Platform/Declare.h"

struct RvoElement;
struct RvoElementItem;

SXL_CLASS(RvoGeomRoughness);

SXL_API zResult RvoGeomRoughness_Construct(RvoGeomRoughness** tool, zAlloc* allocator);
SXL_API zResult RvoGeomRoughness_Run(RvoGeomRoughness* tool, RvoElement* element, RvoElementItem* group);
