// Contours that the user draws.
#pragma once

#include "Platform/zBase.h"

struct RvoElementItem;

// Draws the outline of a contour through its points.
SXL_API zResult DrawingContour_UpdateMarkingContour(RvoElementItem* contour);
