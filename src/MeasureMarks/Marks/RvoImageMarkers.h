// Finds circular marks in the images of cameras and sensors.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoImageMarkers);

SXL_API zResult RvoImageMarkers_Construct(RvoImageMarkers** tool, zAlloc* allocator);
SXL_API zResult RvoImageMarkers_Run(RvoImageMarkers* tool, RvoElementItem* item);
