// Measures the roughness of profiles: those of the first contour that a group's item refers to. How they get
// their values stands in RvoProfileRoughnessItem.cpp. The tool stays as long as its job, and keeps the
// baseline that later profiles are lowered by.
//
// Two working modes teach it first. The second contour is a flat, whose profile becomes the baseline (mode
// 3). The third one is a standard, which shows by what factor heights are off (mode 4).
#pragma once

#include "Platform/Declare.h"

struct RvoElement;
struct RvoElementItem;

SXL_CLASS(RvoProfileRoughness);

SXL_API zResult RvoProfileRoughness_Construct(RvoProfileRoughness** tool, zAlloc* allocator);
SXL_API zResult RvoProfileRoughness_InitLookupTable(RvoProfileRoughness* tool,
                                                    RvoElement* element); // binds it
SXL_API zResult RvoProfileRoughness_Run(RvoProfileRoughness* tool, RvoElementItem* group);
// Drops the baseline. What the job knows of its calibration is reset by RvoElement_ResetCalibration.
SXL_API zResult RvoProfileRoughness_ResetCalibration(RvoProfileRoughness* tool);
