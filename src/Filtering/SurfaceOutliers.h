#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

// Replaces heights that stand out alone by what those around them lead to: up to `width` pixels side by
// side. All others stay as they are. Only for jobs that ask for it: what stands out of the noise is mostly,
// but not always, a reflection as strays are (DataManage/Strays.h).
zResult replaceOutliers(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, z64s width);
