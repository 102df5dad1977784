// A stage with the axes X1, X2 and Y.
#pragma once

#include "Platform/Class.h"

SXL_CLASS(RvoAxesX1X2Y);

SXL_API zResult RvoAxesX1X2Y_Clone(RvoAxesX1X2Y* source,
                                   RvoAxesX1X2Y** axes); // `axes` is set on success only
