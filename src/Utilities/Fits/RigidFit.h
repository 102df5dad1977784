// The rigid motion between two sets of points.
#pragma once

#include "Utilities/Geometry/RvoGeomTransform.h"

// Brings `sources` onto `targets` with the least squared distances. Fewer than three pairs leave the
// transform as it is, which is a success.
zResult fitRigid(RvoTransform3D* transform, const zPoint3d64f* targets, const zPoint3d64f* sources,
                 z64s count);
