#include "Polygonizing/RvoTopBottonProfiles.h"

#include "DataManage/OutputSlots.h"
#include "Polygonizing/PolarProfiles.x.h"

DEFINE_POLAR_PROFILES(RvoTopBottonProfiles, false)

zResult RvoTopBottonProfiles_CompleteMap(RvoTopBottonProfiles* tool) {
    CHECK(tool);
    return tool->completeMap();
}

zPoint16s* RvoTopBottonProfiles_OutputProfile16s(RvoTopBottonProfiles* tool) {
    CHECK(tool);
    return tool->outputRow(tool->rowOf(tool->outputProfile));
}
