// The face around a bowl, which is where its depths count from.
#pragma once

#include "Platform/Class.h"

struct RvoJobQueue;

// Heights count from the reference plane, in steps, and then from the face. `deviation` is that of the face
// from the plane, and becomes that from its own form. Marks are 0 for pixels without a height, else 1.
zResult levelFace(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& marks, bool mayBend,
                  z64f& deviation);

// Looks for a face above the plane, such as the rim of a pan that the plane is the floor of. Heights then
// count from there. Of a narrow rim, most is seen among what lies highest: each halving leaves out what lies
// below the mean.
zResult findFaceAbove(const Map<z32s>& heights, const Map<z16s>& marks, z32s halvings, z64f& deviation,
                      bool& isFound);
