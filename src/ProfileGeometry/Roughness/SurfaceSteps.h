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

// Takes away the marks of what stands out from the texture of a surface, and of parts that lie above or below
// the largest one. Heights count from the form and have no gaps; the cut-off is in pixels. Surfaces with
// steps all over stay whole: that is their texture. Large steps hide others, and bend the form: repeat it.
zResult dropPartsBehindSteps(RvoJobQueue* queue, const Map<z32f>& heights, zPoint64f cutOff,
                             const Map<z16s>& marks, DroppedParts& parts);
