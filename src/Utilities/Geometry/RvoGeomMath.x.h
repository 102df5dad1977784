// What the library's own fits share.
#pragma once

#include "Platform/Class.h"
#include "Utilities/Geometry/RvoGeomMath.h"

// The ellipse through points that hold x, y and a weight, without residuals. It isn't valid unless the axis
// ratio lies between the two.
RvoFittedEllipse fitEllipse(Items<zPoint3d32f> points, z64f lowestRatio, z64f highestRatio);
