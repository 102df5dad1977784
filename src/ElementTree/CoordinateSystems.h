// Lays the mesh of each part in the job's coordinate systems, as the user has done it with the first one:
// those that follow elements lie anew by these.
#pragma once

#include "ElementTree/RVOElement.h"
#include "Utilities/RvoGeomTransform.h"

// Before a run, and before the mesh is as it was before the last one. Only the job's systems say where its
// parts lie: what hosts have moved since goes back, with all items.
zResult takeBackMovesOfHost(RvoElement* element);
// Before the items run. What was drawn before a system was made lies on the scan again, as the mesh does.
zResult leaveSystems(RvoElement* element);
// The mesh has to lie in those in front of an item also when they are switched off: there it was made.
zResult layInSystemsBefore(RvoElement* element, z64s item);
// The tool of a system.
zResult layInSystem(RvoElement* element, RvoElementItem* item);
// After the last item, also when one has failed: no system may be left out.
zResult layInOtherSystems(RvoElement* element);

// After a job was loaded with its mesh.
void findMoves(const RvoElement* element, const RvoGeomBcd* mesh);
// The own transform of a mesh before it was laid in the job's systems, and before it was matched as well.
// Poses that the user has entered only move meshes that the job gives out.
RvoTransform3D placeBeforeSystems(const RvoElement* element, const RvoGeomBcd* mesh);
RvoTransform3D placeBeforeJob(const RvoElement* element, const RvoGeomBcd* mesh, bool withEntered);
