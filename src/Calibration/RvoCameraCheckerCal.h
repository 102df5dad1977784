// Calibrates cameras with images of a checker board.
#pragma once

#include "Platform/Class.h"

SXL_CLASS(RvoCameraCheckerCal);

SXL_API zResult RvoCameraCheckerCal_ResetFrameIndex(RvoCameraCheckerCal* tool); // the job's too
