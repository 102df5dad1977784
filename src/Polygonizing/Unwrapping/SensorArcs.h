// The arcs of a cylinder that its sensors see, each by itself.
#pragma once

#include "Polygonizing/Unwrapping/PartAxis.h"

// The radius as each sensor sees it by itself, wherever it stands; 0 when one sees too little.
z64f radiusOfArcs(const PartMap& part, const PartCylinder& cylinder);

// Moves each sensor across its view and along it until what it sees of the cylinder has that radius.
// `isTuned` is false, and nothing moves, when a sensor doesn't see enough for that.
zResult tuneToCylinder(PartMap& part, const PartCylinder& cylinder, z64f radius, bool& isTuned);
