/*
 * Keeps a surface, a sensor configuration and an item, but computes nothing from them: a run only
 * posts an error message to the job of its item.
 */
#include "Calibration/Runs/Machines/RvoExternalAlign.h"

#include "InfoManage/Items/RvoElementItem.h"
#include "InfoManage/Job/JobMessages.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"

struct RvoExternalAlign : zObject {
    RVOElementSurfaceData* surface = nullptr;
    RvoSensorConfig* config = nullptr;
    RvoElementItem* item = nullptr;
};
DEFINE_CLASS(RvoExternalAlign)

zResult RvoExternalAlign_Construct(RvoExternalAlign** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}
DEFINE_SETTER(RvoExternalAlign, Surface, RVOElementSurfaceData*, surface);
DEFINE_SETTER(RvoExternalAlign, SensorConfig, RvoSensorConfig*, config);
zResult RvoExternalAlign_Run(RvoExternalAlign* tool, RvoElementItem* item) {
    CHECK(tool);
    tool->item = item;
    // A null item has no job to tell, so the run returns 0; an item without job parameters gets no
    // message, yet the run succeeds.
    RvoGlobalParams* const params = item ? RvoElementItem_GlobalParams(item) : nullptr;
    if (params) TRY(RvoGlobalParams_SetErrorMessage(params, RvoMessageKind_Error, jobMessage::noMethod));
    return item != nullptr;
}
