// Records and small functions that most of the library shares.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Drawing/RvoGeomDraw.h"
#include "Utilities/Drawing/RvoGeomFacet.h"
#include "Utilities/Geometry/RvoGeomTransform.h"
#include "Utilities/Maps/RvoArrayValue.h"
#include "Utilities/Maps/RvoGeomInterpolate.h"
#include "Utilities/Maps/RvoGeomSegment.h"
#include "Utilities/Maps/RvoGeomSeries.h"
#include "Utilities/Names/RvoGeomUnits.h"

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
void dropMaps(RvoSensorFrameBaseParams& frame);                               // destroys those that it owns

// The length of a Fourier transform: the power of two from 2 to 65536 that holds `length` values.
SXL_API z32s RvoGeomCommon_FFTWidth(z32u length);
// Mean - factor * deviation and mean + factor * deviation of `count` numbers, from their sum and the sum of
// their squares. Both are 0 without numbers.
SXL_API zResult RvoGeomCommon_CalculateRange64s(z64s* low, z64s* high, z64s sum, z64s squareSum, z32s count,
                                                z64f factor);
SXL_API z32s RvoGeomCommon_MedianValue32S(z32s a, z32s b, z32s c);
SXL_API z32s RvoGeomCommon_GetBit(z32s n); // the place of the highest bit; 0 for numbers below 1
// The highest order, up to 8, of a polynomial in x and y that has at most this many coefficients.
SXL_API z32s RvoGeomCommon_Polyn2dOrder(z32s coefficientCount);

// Clamps a range to 0 ... size. One narrower than 2 becomes the whole, with 0 as the result.
SXL_API zBool RvoGeomCommon_CheckRangeLimit(z32s size, z32s* start, z32s* end);
// Moves the start of block `index` to the next multiple of the step in the whole, and shortens the block.
SXL_API zResult RvoGeomCommon_AdjustStartAndSizeForSamplingStep(z32s index, z64u blockSize, z32s step,
                                                                z32u* start, z32u* size);
// Raises each of three scale factors to at least 1e-9, so that they can divide.
SXL_API zResult RvoGeomCommon_CheckScale(z64f* scale);
// Moves a value outside of +- half a period by one period.
SXL_API z32f RvoGeomCommon_CheckPhaseRange(z32f value, z32f halfPeriod);

SXL_API z8u RvoGeomCommon_SetBitStatus8u(z8u status, z8u flag, z32u set); // clears single bits only
// Writes the bits as eight digits, behind the text's first character.
SXL_API zResult RvoGeomCommon_SetBitToString(z8u value, char* text);
SXL_API zResult RvoGeomCommon_StrUpper(char* text); // a to z alone

// Corner, size, and no turn.
SXL_API zResult RvoGeomCommon_RegionInit(RvoRegion3d* region, z64f x, z64f y, z64f z, z64f sizeX, z64f sizeY,
                                         z64f sizeZ);
