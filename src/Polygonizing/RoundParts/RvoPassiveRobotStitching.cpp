#include "Polygonizing/RoundParts/RvoPassiveRobotStitching.h"

#include "DataManage/OutputSlots.h"
#include "Polygonizing/RoundParts/PolarProfiles.x.h"

DEFINE_POLAR_PROFILES(RvoPassiveRobotStitching, false)
DEFINE_WHOLE_POLAR_MAPS(RvoPassiveRobotStitching)
