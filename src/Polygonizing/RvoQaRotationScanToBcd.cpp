#include "Polygonizing/RvoQaRotationScanToBcd.h"

#include "Platform/Class.h"
#include "Polygonizing/RotationScan.h"

struct RvoQaRotationScanToBcd : zObject {
    RVOElementSurfaceData* surface = nullptr;
    RvoSensorConfig* config = nullptr;
    RvoElementMapIO* store = nullptr;
    z32s sensor = 0, frame = 0;
    // For whoever stores and shows the mesh. The program and the file are separate arguments.
    zText256 meshFile = "", viewer = "";
    z32s storesMesh = 0, startsViewer = 0;
};
DEFINE_CLASS(RvoQaRotationScanToBcd)

zResult RvoQaRotationScanToBcd_Construct(RvoQaRotationScanToBcd** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}

#define SETTER(Name, Type, field)                                                                            \
    zResult RvoQaRotationScanToBcd_Set##Name(RvoQaRotationScanToBcd* tool, Type value) {                     \
        CHECK(tool);                                                                                         \
        tool->field = value;                                                                                 \
        return 1;                                                                                            \
    }
SETTER(Surface, RVOElementSurfaceData*, surface)
SETTER(SensorConfig, RvoSensorConfig*, config)
SETTER(ElementMapIO, RvoElementMapIO*, store)
SETTER(SensorIndex, z32s, sensor)
SETTER(FrameIndex, z32s, frame)
#undef SETTER

zResult RvoQaRotationScanToBcd_SetBcdFileName(RvoQaRotationScanToBcd* tool, const char* path, z32s store) {
    CHECK(tool);
    TRY(zStrCopy(tool->meshFile, sizeof tool->meshFile, path));
    tool->storesMesh = store;
    return 1;
}

zResult RvoQaRotationScanToBcd_StartBcdViewer(RvoQaRotationScanToBcd* tool, const char* program, z32s start) {
    CHECK(tool);
    TRY(zStrCopy(tool->viewer, sizeof tool->viewer, program));
    tool->startsViewer = start;
    return 1;
}

zResult RvoQaRotationScanToBcd_Run(RvoQaRotationScanToBcd* tool, RvoElementItem*) {
    CHECK(tool);
    if (!tool->surface || !tool->config) return 0;
    const RotationScan scan = {.surface = tool->surface,
                               .config = tool->config,
                               .store = tool->store,
                               .sensor = tool->sensor,
                               .frame = tool->frame,
                               .readsPoints = true,
                               .usesReversals = true,
                               .fillsBySurface = true};
    return scan.mesh();
}
