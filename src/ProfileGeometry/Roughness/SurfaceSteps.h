// Things on a surface, holes in it, and what lies beside it: steps cut them off.
#pragma once

#include "InfoManage/Items/RvoElementItem.h"
#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

struct DroppedParts {
    z64s dropped = 0, all = 0;                             // marks
    bool hasDoubts = false;                                // something else stands out, which may be texture
    bool isAmbiguous() const { return 2 * dropped > all; } // no part is the surface
    zResult warn(RvoElementItem* item) const;
};

// Takes away the marks of parts that lie above or below the largest one. Heights count from the form, have no
// gaps, and are as many units as `pixel` says where a surface rises by 45 degrees. Surfaces with steps all
// over stay whole: that is their texture.
zResult dropPartsBehindSteps(RvoJobQueue* queue, const Map<z32f>& heights, zPoint64f pixel,
                             const Map<z16s>& marks, DroppedParts& parts);
