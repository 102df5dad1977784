#include "Polygonizing/RvoPassiveRobotStitching.h"

#include "DataManage/OutputSlots.h"
#include "Polygonizing/PolarProfiles.x.h"

DEFINE_POLAR_PROFILES(RvoPassiveRobotStitching, false)

zResult RvoPassiveRobotStitching_CompleteMap(RvoPassiveRobotStitching* tool) {
    CHECK(tool);
    return tool->completeMap();
}

zPoint16s* RvoPassiveRobotStitching_OutputProfile16s(RvoPassiveRobotStitching* tool) {
    CHECK(tool);
    return tool->outputRow(tool->rowOf(tool->outputProfile));
}
