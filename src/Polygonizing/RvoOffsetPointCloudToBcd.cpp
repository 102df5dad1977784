#include "Polygonizing/RvoOffsetPointCloudToBcd.h"

#include "Platform/Class.h"
#include "Polygonizing/RotationScan.h"

struct RvoOffsetPointCloudToBcd : zObject {
    RVOElementSurfaceData* surface = nullptr;
    RvoSensorConfig* config = nullptr;
    RvoElementMapIO* store = nullptr;
    z32s sensor = 0, frame = 0;
    // For whoever stores and shows the mesh. The program and the file are separate arguments.
    zText256 meshFile = "", viewer = "";
    z32s storesMesh = 0, startsViewer = 0;
};
DEFINE_CLASS(RvoOffsetPointCloudToBcd)

zResult RvoOffsetPointCloudToBcd_Construct(RvoOffsetPointCloudToBcd** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}

#define SETTER(Name, Type, field)                                                                            \
    zResult RvoOffsetPointCloudToBcd_Set##Name(RvoOffsetPointCloudToBcd* tool, Type value) {                 \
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

zResult RvoOffsetPointCloudToBcd_SetBcdFileName(RvoOffsetPointCloudToBcd* tool, const char* path,
                                                z32s store) {
    CHECK(tool);
    TRY(zStrCopy(tool->meshFile, sizeof tool->meshFile, path));
    tool->storesMesh = store;
    return 1;
}

zResult RvoOffsetPointCloudToBcd_StartBcdViewer(RvoOffsetPointCloudToBcd* tool, const char* program,
                                                z32s start) {
    CHECK(tool);
    TRY(zStrCopy(tool->viewer, sizeof tool->viewer, program));
    tool->startsViewer = start;
    return 1;
}

zResult RvoOffsetPointCloudToBcd_Run(RvoOffsetPointCloudToBcd* tool) {
    CHECK(tool);
    if (!tool->surface || !tool->config) return 0;
    const RotationScan scan = {.surface = tool->surface,
                               .config = tool->config,
                               .store = tool->store,
                               .sensor = tool->sensor,
                               .frame = tool->frame,
                               .readsPoints = false,
                               .usesReversals = false,
                               .fillsBySurface = false};
    return scan.mesh();
}
