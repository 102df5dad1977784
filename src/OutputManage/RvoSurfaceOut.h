// A class that hosts may construct and release. It does nothing else.
#pragma once

#include "Platform/Declare.h"

SXL_CLASS(RvoSurfaceOut);

SXL_API zResult RvoSurfaceOut_Construct(RvoSurfaceOut** tool, zAlloc* allocator);
