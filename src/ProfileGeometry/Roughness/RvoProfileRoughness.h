// Measures the roughness of profiles.
#pragma once

#include "Platform/Declare.h"

struct RvoElement;
struct RvoElementItem;

SXL_CLASS(RvoProfileRoughness);

SXL_API zResult RvoProfileRoughness_Construct(RvoProfileRoughness** tool, zAlloc* allocator);
SXL_API zResult RvoProfileRoughness_InitLookupTable(RvoProfileRoughness* tool,
                                                    RvoElement* element);        // binds it
SXL_API zResult RvoProfileRoughness_ResetCalibration(RvoProfileRoughness* tool); // deletes its file, too
SXL_API zResult RvoProfileRoughness_Run(RvoProfileRoughness* tool, RvoElementItem* item);
