// Lays the mesh of each part in the job's coordinate systems, as the user has done it with the first one:
// those that follow elements lie anew by these.
#pragma once

#include "ElementTree/RVOElement.h"
#include "Utilities/RvoGeomTransform.h"

// Before the items run. What was drawn before a system was made lies on the scan again, as the mesh does.
zResult leaveSystems(RvoElement* element);
// The tool of a system.
zResult layInSystem(RvoElement* element, RvoElementItem* item);
// After the last item, also when one has failed: no system may be left out.
zResult layInOtherSystems(RvoElement* element);

// The own transform of the job's mesh before the user has laid it in the systems.
RvoTransform3D placeBeforeSystems(const RvoElement* element);
