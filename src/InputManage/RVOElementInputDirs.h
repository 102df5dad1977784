// A list of folders with files that belong together.
#pragma once

#include "Platform/Class.h"

struct RVOElementSurfaceData;

SXL_CLASS(RVOElementInputDirs);

SXL_API zResult RVOElementInputDirs_Assign(RVOElementInputDirs* folders, RVOElementInputDirs* source);
SXL_API zResult RVOElementInputDirs_SetSurface(RVOElementInputDirs* folders, RVOElementSurfaceData* surface);
