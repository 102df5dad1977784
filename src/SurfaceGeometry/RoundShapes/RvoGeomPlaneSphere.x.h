// For calibrations that only need to know where faces and balls are: they fit the pixels themselves.
#pragma once

#include "SurfaceGeometry/RoundShapes/RvoGeomPlaneSphere.h"

// Looks at fewer pixels, which lie up to `pitch` mm apart. All get their numbers, but those near the rims of
// faces and balls.
void searchRoughly(RvoGeomPlaneSphere* tool, z64f pitch);

// Faces that a sensor sees from the side have few pixels, and maps that were made from clouds have fewer
// still.
void findSmallPlanes(RvoGeomPlaneSphere* tool);
