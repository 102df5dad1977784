// The table of sensor models. Records hold a model's index in it; the thousands of a model's number are its
// series.
#pragma once

#include "Platform/zBase.h"

SXL_API z32s RvoGeomCommon_SensorType(z32s index);  // the number at an index; 0 outside the table
SXL_API z32s RvoGeomCommon_SensorMode(z32s number); // the index of a number; 0 when it isn't in the table
