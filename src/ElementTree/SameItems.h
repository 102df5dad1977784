#pragma once

#include "ElementTree/RVOElement.h"

// Two planes or edges of a group that turn out to be one and the same would have a distance of 0: the second
// one isn't measured, and the user reads why.
zResult dropSameItems(RvoElement* element);
