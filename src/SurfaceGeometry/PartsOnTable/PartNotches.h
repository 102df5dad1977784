// Takes parts apart that touch.
#pragma once

#include "SurfaceGeometry/PartsOnTable/PartSearch.h"

// Where two parts touch, the outline around both has a notch at either end of the place, and both get wider
// from there on. Beside a neck, a head or the arm of a cross only one side does. Labels count from 1.
// What is too small to count then belongs to the part beside it.
zResult splitAtNotches(RvoJobQueue* queue, const PartSearch& search, const Map<z16s>& labels, z32s& count,
                       bool& hasCut);
