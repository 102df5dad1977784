// Dates and times of the local clock as texts, cut to the capacity.
#pragma once

#include "Platform/zBase.h"

SXL_API zResult RvoGeomCommon_TimeNow(char* text, z64u capacity);         // hh:mm:ss
SXL_API zResult RvoGeomCommon_DateTimeNow(char* text, z64u capacity);     // YYYY.MM.DD hh:mm:ss
SXL_API zResult RvoGeomCommon_DateTimeCodeNow(char* text, z64u capacity); // YYYYMMDD_hhmmss

// The same for a value of zDateTime_Now.
SXL_API zResult RvoGeomCommon_Time(char* text, z64u capacity, z64s dateTime);
SXL_API zResult RvoGeomCommon_DateTime(char* text, z64u capacity, z64s dateTime); // with two blanks
SXL_API zResult RvoGeomCommon_DateTimeCode(char* text, z64u capacity, z64s dateTime);
