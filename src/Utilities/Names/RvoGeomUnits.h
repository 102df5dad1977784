// Units of values, and the scales of axes. Inside the library, lengths, areas and volumes are in millimetres,
// angles in degrees and times in milliseconds.
#pragma once

#include "Platform/zBase.h"

// In which values are shown.
enum RvoUnit : z32s {
    RvoUnit_OfType = 0, // the usual one of the feature's type
    RvoUnit_OfHost,     // that of the job for such values, which the host may change
    RvoUnit_None,
    RvoUnit_Percent,
    RvoUnit_Points,
    RvoUnit_Millimetre = 10,
    RvoUnit_Centimetre,
    RvoUnit_Decimetre,
    RvoUnit_Metre,
    RvoUnit_Micrometre,
    RvoUnit_SquareMillimetre = 20,
    RvoUnit_SquareCentimetre,
    RvoUnit_SquareDecimetre,
    RvoUnit_SquareMetre,
    RvoUnit_SquareMicrometre,
    RvoUnit_CubicMillimetre = 30,
    RvoUnit_CubicCentimetre,
    RvoUnit_CubicDecimetre,
    RvoUnit_CubicMetre,
    RvoUnit_CubicMicrometre,
    RvoUnit_Degree = 40,
    RvoUnit_Radian,
    RvoUnit_Millisecond = 50,
    RvoUnit_Microsecond,
    RvoUnit_Second,
    RvoUnit_Minute,
    RvoUnit_Hour,
    RvoUnit_Day
};

// To the unit of a code, and back. Codes without a unit leave the value as it is.
SXL_API z64f RvoGeomCommon_FeatureUnitConversion(z64f value, z32u unit);
SXL_API z64f RvoGeomCommon_FeatureUnitBackConversion(z64f value, z32u unit);

// An axis of a plot. Its numbers are in the power of ten that the label names.
struct RvoScaleRange {
    z64f start = 0, end = 0;
    z64f firstTick = 0, tickStep = 0;
    z16s divisionCount = 0;
    z16s decimalCount = 0; // that a tick's label needs
    zText32 unitLabel = "";
};
static_assert(offsetof(RvoScaleRange, unitLabel) == 36 && sizeof(RvoScaleRange) == 72);

SXL_API zResult RvoGeomCommon_FitScaleRange(RvoScaleRange* scale, z64f minimum, z64f maximum,
                                            const char* unit);
// The same with labels of one's own: formats for a unit times 10^9, 10^6 ... 10^-9.
using AxisLabels = const char* const[7];
void fitScaleRange(RvoScaleRange& range, z64f minimum, z64f maximum, const char* unit,
                   const AxisLabels& labels);
// The next round number above a positive length: 40 for 34. `exponent` is the power of ten that brings the
// length to between 1 and 10.
SXL_API z64f getScaleLength(z64f length, z32s* exponent);
