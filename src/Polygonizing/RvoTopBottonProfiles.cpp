#include "Polygonizing/RvoTopBottonProfiles.h"

#include "DataManage/OutputSlots.h"
#include "Polygonizing/PolarProfiles.x.h"

DEFINE_POLAR_PROFILES(RvoTopBottonProfiles, false)
DEFINE_WHOLE_POLAR_MAPS(RvoTopBottonProfiles)
