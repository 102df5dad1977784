// The areas of a roughness job for hosts that don't go through the list of settings: a record for each area,
// and a file that holds them all.
//
// The areas are those of the first roughness group. Its item keeps twenty; as many as the count says are in
// use.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

struct RvoElement;

constexpr z32s roughnessAreaCount = 20;

// The settings of an area and of the group, which all areas have in common. Lengths are mm. What the numbers
// of choices mean, the job's list of settings shows (examples/settings.cpp).
struct RvoRoughnessParams {
    z32s isSameForAll = 0; // all areas get the area's settings, but not its region
    z32s reserved1 = 0;
    z32s usesRegion = 0;
    z32s reserved2 = 0;
    RvoRegion3d region;
    z32s reserved3[2] = {};
    z32s fillsGaps = 0;
    z32s removesForm = 0;
    z32s formOrder = 0;
    z32s formStep = 0;
    z32s clipsOutliers = 0;
    z32s reserved4 = 0;
    z64f lowOutliers = 0, highOutliers = 0;
    z32s removesWaviness = 0;
    z32s reserved5 = 0;
    z64f cutOff = 0;
    z32s removesNoise = 0;
    z32s reserved6 = 0;
    z64f noiseCutOff = 0;
    z64f marginX = 0, marginY = 0;
    z32s ends = 0;
    z32s filter = 0;
    z64f meanBackground = 0, squareBackground = 0, scaling = 0; // of the group
    z64f nominalMean = 0, nominalSquare = 0;
    z32s usesNominalMean = 0, usesNominalSquare = 0;
    z32s workingMode = 0;
    z32s mirrorCount = 0, roughnessCount = 0;
    z32s reserved7 = 0;
    z64f correlation = 0; // of the area again
    z32s slopeMode = 0;
    z32s correlationMode = 0;
    z32s parameters = 0;
    z32s reserved8[3] = {};
};
static_assert(sizeof(RvoRoughnessParams) == 272);

SXL_API z32s RvoElement_GetRoughnessAreaMaximumCount(RvoElement* element);
SXL_API z32s RvoElement_GetRoughnessAreaCount(RvoElement* element); // in use
// At most 19. 0 when there is no such group.
SXL_API zResult RvoElement_SetRoughnessAreaCount(RvoElement* element, z32s count);
// 0 when there is no such area.
SXL_API zResult RvoElement_SetRoughnessParams(RvoElement* element, const RvoRoughnessParams* params,
                                              z32s index);
SXL_API zResult RvoElement_GetRoughnessParams(RvoElement* element, RvoRoughnessParams* params, z32s index);

// The areas in use. 0 when the file can't be written, or isn't one of these: then nothing changes.
SXL_API zResult RvoElement_StoreRoughnessConfig(RvoElement* element, const char* path);
SXL_API zResult RvoElement_LoadRoughnessConfig(RvoElement* element, const char* path);
