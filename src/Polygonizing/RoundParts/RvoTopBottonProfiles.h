// Stitches the profiles of a round part whose middle is followed from one profile to the next.
#pragma once

#include "Polygonizing/RoundParts/PolarProfiles.h"

DECLARE_POLAR_PROFILES(RvoTopBottonProfiles);

// For each profile, when all sensors have added theirs: converts the map and finds the middle. Only with a
// fixed middle to begin with.
SXL_API zResult RvoTopBottonProfiles_CompleteMap(RvoTopBottonProfiles* tool);
SXL_API zPoint16s*
RvoTopBottonProfiles_OutputProfile16s(RvoTopBottonProfiles* tool); // the first row of the map
