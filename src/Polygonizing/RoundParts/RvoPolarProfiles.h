// Stitches the profiles of a round part, row by row as the host asks for them.
#pragma once

#include "Polygonizing/RoundParts/PolarProfiles.h"

// The sensors stand where their pose coordinates say; the affine ones only turn them.
DECLARE_POLAR_PROFILES(RvoPolarProfiles);

SXL_API zBool RvoPolarProfiles_ParallelUsed(RvoPolarProfiles* tool);    // there is a job queue
SXL_API zResult RvoPolarProfiles_BodyCenter(RvoPolarProfiles* tool);    // finds the middle, also a fixed one
SXL_API zResult RvoPolarProfiles_CreateProfile(RvoPolarProfiles* tool); // converts the current row
SXL_API zResult RvoPolarProfiles_CreateIndexProfile(RvoPolarProfiles* tool, z32s profile); // makes it current
SXL_API zResult RvoPolarProfiles_CreateProfileMap(RvoPolarProfiles* tool);
SXL_API zPoint16s* RvoPolarProfiles_OutputIndexProfile16s(RvoPolarProfiles* tool, z32s row);
