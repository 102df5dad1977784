// The settings of a whole job, and the message for its user.
#pragma once

#include "InfoManage/RvoJpgInfo.h"
#include "Platform/Class.h"

SXL_CLASS(RvoGlobalParams);

SXL_API z32s RvoGlobalParams_UseDebugMode(RvoGlobalParams* params);
SXL_API z32s RvoGlobalParams_FrameCount(RvoGlobalParams* params);

// Kinds: 0 no message, 1 notice, 2 failure notice, 3 error. Replaces the message before.
SXL_API zResult RvoGlobalParams_SetErrorMessage(RvoGlobalParams* params, z32s kind, const char* format, ...)
    Z_PRINTF(3, 4);

SXL_API RvoJpgInfo RvoGlobalParams_JpgInfo(RvoGlobalParams* params);
SXL_API zResult RvoGlobalParams_SetJpgInfo(RvoGlobalParams* params, RvoJpgInfo info);
