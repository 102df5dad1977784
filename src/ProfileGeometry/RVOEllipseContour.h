// Fits an ellipse to the points of a contour and tells which of them don't belong to it.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

SXL_CLASS(RVOEllipseContour);

struct RvoContourFitPoint {
    z32f x = 0, y = 0, z = 0; // z has no part in it
    z32f residual = 0;        // distance from the ellipse, written by the fit
    z32f reserved = 0;
    z8u isUsed = 1;      // the fit clears it for points that lie far off
    z32s pixelIndex = 0; // the caller's
};
static_assert(sizeof(RvoContourFitPoint) == 28);

SXL_API zResult RVOEllipseContour_Construct(RVOEllipseContour** tool, zAlloc* allocator);
// `points` are RvoContourFitPoint. The coordinate gets the centre and as C the direction of the shorter axis;
// `dimensions` get the shorter and the longer semi-axis and 0. Both stay as they are when the points lie on
// no ellipse, or on one that is 5.8 times as long as it is wide.
SXL_API zResult RVOEllipseContour_Run(RVOEllipseContour* tool, zArray1* points, RvoCoordinate* coordinate,
                                      z64f* dimensions);
