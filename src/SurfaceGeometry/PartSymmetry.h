// Tells by symmetry which parts may be several, or pieces of one.
#pragma once

#include "SurfaceGeometry/PartMemory.h"

// What steps and outlines leave open, a pixel of each.
struct PartQuestions {
    Buffer<z64s> seams, // places between two notches, where a part may be two that touch
        necks,          // places that are much narrower than what lies on both sides
        halves,         // of parts that were cut apart at a narrow place, but may be one
        leaning;        // parts that end at a step on another one, over their whole width
};

// Most parts have a mirror image in themselves. Several that touch by chance have none as a whole, while the
// pieces of one part have one together. So it is doubtful
//   - what has a seam, but no mirror image, unless it lies apart and is smaller than most others;
//   - what has a neck;
//   - the first one of two that differ, but have a mirror image together.
// Of the first two there is no doubt where another part has the same form, or the job has seen it before.
// Labels count from 1. `leaning` becomes the number of such parts that have a form of their own.
zResult doubtBySymmetry(const Map<z16s>& labels, const zPoint3d64f& scale, const zPoint3d64f& offset,
                        z32s count, const PartQuestions& questions, PartMemory& memory,
                        Buffer<z32s>& doubtful, z32s& leaning);
