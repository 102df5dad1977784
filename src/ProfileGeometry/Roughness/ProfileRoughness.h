// The roughness of profiles, which are rows of the height map.
#pragma once

#include "Platform/Declare.h"

struct RvoElement;
struct RvoElementItem;

// Measures the first contour that a group's item refers to. It stays as long as its job, and keeps the
// baseline that later profiles are lowered by.
//
// Two working modes teach it first. The second contour is a flat, whose profile becomes the baseline (mode
// 3). The third one is a standard, which shows by what factor heights are off (mode 4).
SXL_CLASS(RvoProfileRoughness);

SXL_API zResult RvoProfileRoughness_Construct(RvoProfileRoughness** tool, zAlloc* allocator);
SXL_API zResult RvoProfileRoughness_InitLookupTable(RvoProfileRoughness* tool,
                                                    RvoElement* element); // binds it
SXL_API zResult RvoProfileRoughness_Run(RvoProfileRoughness* tool, RvoElementItem* group);
// Drops the baseline. What the job knows of its calibration is reset by RvoElement_ResetCalibration.
SXL_API zResult RvoProfileRoughness_ResetCalibration(RvoProfileRoughness* tool);

// Measures one contour, by the settings of its item (RoughnessItem.h) and of the group that it belongs to.
// The item gets the means over all rows of the feature types from RvoFeatureType_ProfileRoughness on, and the
// material ratio curve of the last row.
SXL_CLASS(RvoProfileRoughnessItem);

SXL_API zResult RvoProfileRoughnessItem_Construct(RvoProfileRoughnessItem** tool, zAlloc* allocator);
SXL_API zResult RvoProfileRoughnessItem_SetElement(RvoProfileRoughnessItem* tool, RvoElement* element);
SXL_API zResult RvoProfileRoughnessItem_SetCorrestFactor(RvoProfileRoughnessItem* tool,
                                                         z64f factor); // of heights
// What is subtracted from every profile: a map of z64f with the columns 0, height and x, in mm. Null:
// nothing. It stays the caller's and must outlive the runs.
SXL_API zResult RvoProfileRoughnessItem_SetBaselineProfile(RvoProfileRoughnessItem* tool, zArray2* baseline);
// Writes the roughness of the last run into such a map, if it has the right size.
SXL_API zResult RvoProfileRoughnessItem_WriteBaselineProfile(RvoProfileRoughnessItem* tool,
                                                             zArray2* baseline);

// Returns 1 as well when nothing can be measured: the item isn't marked as measured then.
SXL_API zResult RvoProfileRoughnessItem_Run(RvoProfileRoughnessItem* tool, RvoElementItem* contour);
SXL_API z64f RvoProfileRoughnessItem_SA(RvoProfileRoughnessItem* tool); // the mean Ra of the last run, in mm
SXL_API z64f RvoProfileRoughnessItem_SQ(RvoProfileRoughnessItem* tool); // the mean Rq
SXL_API z32s RvoProfileRoughnessItem_Count(RvoProfileRoughnessItem* tool); // of profiles that have values

// New arrays of z16s in height steps: the profile that was filtered, its waviness and its roughness. All
// count from the profile's mean or form. They are null when nothing was measured. The caller owns them.
SXL_API zResult RvoProfileRoughnessItem_OriginalProfile(RvoProfileRoughnessItem* tool, zArray1** profile);
SXL_API zResult RvoProfileRoughnessItem_FormRemovedProfile(RvoProfileRoughnessItem* tool, zArray1** profile);
SXL_API zResult RvoProfileRoughnessItem_FilteredProfile(RvoProfileRoughnessItem* tool, zArray1** profile);
SXL_API zPoint3d64f
RvoProfileRoughnessItem_OutputOffset(RvoProfileRoughnessItem* tool); // of the first sample
