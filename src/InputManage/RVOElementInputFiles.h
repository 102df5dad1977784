// A list of files that a job can read.
#pragma once

#include "Platform/Class.h"

SXL_CLASS(RVOElementInputFiles);

SXL_API zResult RVOElementInputFiles_Assign(RVOElementInputFiles* files, RVOElementInputFiles* source);
