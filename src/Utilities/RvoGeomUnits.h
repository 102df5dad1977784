// Units of values. Inside the library, lengths, areas and volumes are in millimetres, angles in degrees and
// times in milliseconds.
#pragma once

#include "Platform/zBase.h"

// To the unit of a code, and back. Codes without a unit leave the value as it is.
SXL_API z64f RvoGeomCommon_FeatureUnitConversion(z64f value, z32u unit);
SXL_API z64f RvoGeomCommon_FeatureUnitBackConversion(z64f value, z32u unit);
