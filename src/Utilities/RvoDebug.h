// The debug log.
#pragma once

#include "Platform/zBase.h"

// Appends one line, behind the date and time if asked for. Always succeeds.
SXL_API zResult RvoDebug_WriteLog(zBool withTime, const char* format, ...) Z_PRINTF(2, 3);
