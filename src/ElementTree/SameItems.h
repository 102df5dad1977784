#pragma once

#include "ElementTree/RVOElement.h"

// Whether a value compares a face or an edge with itself, as two boxes have found it: it would be 0, as of a
// good part.
bool comparesSame(const RvoElemFeature& feature);
