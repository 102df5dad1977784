// Things on a surface, holes in it, and what lies beside it: steps cut them off.
#pragma once

#include "Platform/Class.h"
#include "ProfileGeometry/Roughness/ItemRemarks.h"
#include "Utilities/RvoJobQueue.h"

// Pores, grooves and single deep lines stand out from a surface as flaws do, and belong to it: instruments
// with a stylus count them. What is larger in one of these, in cut-offs, isn't texture. Valleys may be deep;
// peaks wear off, so that high ones are chips and dust.
namespace largestTexture {
inline constexpr z64f width = 0.75, depth = 0.2, height = 0.025;
}

struct DroppedParts {
    z64s dropped = 0, all = 0;                             // marks
    bool isAmbiguous() const { return 2 * dropped > all; } // no part is the surface
    z64s lost() const;                                     // as far as users are to know
    zResult tell(ItemRemarks& remarks) const;
};

// Takes away the marks of what stands out from the texture of a surface, and of parts that lie above or below
// the largest one. Heights count from the form and have no gaps; the cut-off is in pixels and height steps.
// Surfaces with steps all over stay whole: that is their texture. Large steps hide others, and bend the form:
// repeat it.
zResult dropPartsBehindSteps(RvoJobQueue* queue, const Map<z32f>& heights, zPoint3d64f cutOff,
                             const Map<z16s>& marks, DroppedParts& parts);
