// Stitches the profiles of a round part whose middle is followed from one profile to the next.
#pragma once

#include "Polygonizing/RoundParts/PolarProfiles.h"

DECLARE_POLAR_PROFILES(RvoPassiveRobotStitching);

// For each profile, when all sensors have added theirs: converts the map and finds the middle. Only with a
// fixed middle to begin with.
SXL_API zResult RvoPassiveRobotStitching_CompleteMap(RvoPassiveRobotStitching* tool);
SXL_API zPoint16s*
RvoPassiveRobotStitching_OutputProfile16s(RvoPassiveRobotStitching* tool); // the first row of the map
