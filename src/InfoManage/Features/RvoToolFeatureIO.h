// Alignment frames from the elements that the host hands in.
#pragma once

#include "ElementTree/RVOElement.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

// The first plane gives the z axis, the first line the x axis, the first point the origin, as far as they are
// there. A plane may be named with either normal; an upright one counts as missing. Both return 1.
//
// The origin lies on the line and in the plane.
SXL_API zResult RvoElement_TransformUsingFeatures(RvoElement* element, RvoTransform3D* transform);
// The origin is the point itself.
SXL_API zResult RvoElement_TransformUsingFeaturesNew(RvoElement* element, RvoTransform3D* transform,
                                                     z32s reverseLine, z32s reversePlane);
