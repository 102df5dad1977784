// Surfaces that were machined twice, such as plateau honed ones. On a scale of probability their material
// ratio curve is two straight lines: that of the plateaus, which are random heights, and that of the valleys.
// ISO 13565-3 tells how to find them.
#pragma once

#include "ProfileGeometry/Roughness/SurfaceTexture.h"

struct ProbabilityValues {
    z64f plateau, valley; // how far heights fall along each line
    z64f transition;      // the material ratio at which the two meet, percent
};
// False when the heights have no such lines. `step` is the height step of the sensor.
bool findProbabilityLines(const MaterialRatio& ratio, z64f step, ProbabilityValues& values);
