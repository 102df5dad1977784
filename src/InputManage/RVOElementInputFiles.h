// A list of files that a job can read.
#pragma once

#include "Platform/Class.h"

struct RvoSimulator;

SXL_CLASS(RVOElementInputFiles);

SXL_API zResult RVOElementInputFiles_Assign(RVOElementInputFiles* files, RVOElementInputFiles* source);
// A list that reads from a simulator stops doing so with null.
SXL_API zResult RVOElementInputFiles_SetSimulator(RVOElementInputFiles* files, RvoSimulator* simulator);
