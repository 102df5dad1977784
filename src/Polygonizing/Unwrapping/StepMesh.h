// The mesh of a part with a step, and on it what was measured there: the outlines above and below the step,
// the ellipses that they are like, and the gaps between them.
#pragma once

#include "Polygonizing/Unwrapping/ClosedContour.h"
#include "Polygonizing/Unwrapping/PartMap.h"

struct StepOutlines {
    const ClosedContour &upper, &lower;
    z32s gapPairs;   // on opposite sides, over half a turn
    z64f firstAngle; // degrees
};

// Only when the user wants meshes stored. The surface then has the mesh, too.
zResult giveStepMesh(const PartMap& part, const StepOutlines& outlines, bool isTemporary);
