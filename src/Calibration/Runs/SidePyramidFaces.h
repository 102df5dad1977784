// The faces of a plate with pyramids as calibrations match them.
#pragma once

#include "Calibration/Bodies/RvoSidePyramid.h"
#include "Calibration/Runs/FaceMatch.h"

// Those of a side are added in the order of its planes. Pyramids that aren't there have faces without edges.
// The body's planes have to be there.
zResult addSideFaces(RvoSidePyramid* body, z32s side, Buffer<BodyFace>& faces);
