#include "Calibration/Runs/TurningTable/RvoCheckerBoardTopQaRCal.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "InfoManage/Job/JobMessages.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"

#include <algorithm>

struct RvoCheckerBoardTopQaRCal : zObject {
    RvoElementItem* item = nullptr;
    RVOElementSurfaceData* surface = nullptr;
    RvoSensorConfig* config = nullptr;
    zText256 reportFileName = "";
    z32s sensorCount = 1, step = 2, marginX = 16; // pixels
};
DEFINE_CLASS(RvoCheckerBoardTopQaRCal)

zResult RvoCheckerBoardTopQaRCal_Construct(RvoCheckerBoardTopQaRCal** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}
DEFINE_SETTER(RvoCheckerBoardTopQaRCal, Surface, RVOElementSurfaceData*, surface);
DEFINE_SETTER(RvoCheckerBoardTopQaRCal, SensorConfig, RvoSensorConfig*, config);
DEFINE_SETTER(RvoCheckerBoardTopQaRCal, SensorCount, z32s, sensorCount);
DEFINE_SETTER(RvoCheckerBoardTopQaRCal, MarginX, z32s, marginX);
DEFINE_SETTER(RvoCheckerBoardTopQaRCal, Step, z32s, step, std::max(value, 1));
zResult RvoCheckerBoardTopQaRCal_SetReportFileName(RvoCheckerBoardTopQaRCal* tool, const char* path) {
    CHECK(tool);
    return zStrCopy(tool->reportFileName, sizeof tool->reportFileName, path);
}

zResult RvoCheckerBoardTopQaRCal_Run(RvoCheckerBoardTopQaRCal* tool, RvoElementItem* item) {
    CHECK(tool);
    tool->item = item;
    RvoGlobalParams* const params = RVOElementSurfaceData_GlobalParams(tool->surface);
    return params ? RvoGlobalParams_SetErrorMessage(params, RvoMessageKind_Error, jobMessage::noMethod) : 1;
}
