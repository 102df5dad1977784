// Records and small functions that most of the library shares.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoGeomFacet.h"
#include "Utilities/RvoGeomSeries.h"
#include "Utilities/RvoGeomTransform.h"

// One sensor's maps of one frame, and how they lie in space.
struct RvoSensorFrameBaseParams {
    z32s sensorIndex = -1;
    z32s frameIndex = -1; // the output code of an output map
    zArray2* height = nullptr;
    zArray2* mask = nullptr;
    zArray2* intensity = nullptr;
    z32s hasIntensity = 0;
    zPoint3d64f scale = {0.1, 0.1, 0.001};
    zPoint3d64f offset = {};
    RvoTransform3D transform = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0};
    zBool ownsMaps = 0; // whoever fills the record again destroys them first
};
static_assert(sizeof(RvoSensorFrameBaseParams) == 192);

SXL_API zResult
RvoGeomCommon_SetEmptySensorFrameBaseParams(RvoSensorFrameBaseParams* frame); // to the defaults

// The length of a Fourier transform: the power of two from 2 to 65536 that holds `length` values.
SXL_API z32s RvoGeomCommon_FFTWidth(z32u length);
// Mean - factor * deviation and mean + factor * deviation of `count` numbers, from their sum and the sum of
// their squares. Both are 0 without numbers.
SXL_API zResult RvoGeomCommon_CalculateRange64s(z64s* low, z64s* high, z64s sum, z64s squareSum, z32s count,
                                                z64f factor);

// Raises each of three scale factors to at least 1e-9, so that they can divide.
SXL_API zResult RvoGeomCommon_CheckScale(z64f* scale);
