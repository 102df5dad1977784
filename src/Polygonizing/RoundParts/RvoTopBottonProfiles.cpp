#include "Polygonizing/RoundParts/RvoTopBottonProfiles.h"

#include "DataManage/OutputSlots.h"
#include "Polygonizing/RoundParts/PolarProfiles.x.h"

DEFINE_POLAR_PROFILES(RvoTopBottonProfiles, false)
DEFINE_WHOLE_POLAR_MAPS(RvoTopBottonProfiles)
