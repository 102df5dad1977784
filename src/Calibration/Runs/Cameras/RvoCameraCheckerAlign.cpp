// Hosts may set the tool up and run it, but an alignment has never been part of it: runs say so by their
// status.
#include "Calibration/Runs/Cameras/RvoCameraCheckerAlign.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "Platform/Class.h"

struct RvoCameraCheckerAlign : zObject {
    RVOElementSurfaceData* surface = nullptr;
    RvoSensorConfig* config = nullptr;
    zText256 reportPath = "";
    z32s cameraCount = 1;
};
DEFINE_CLASS(RvoCameraCheckerAlign)

zResult RvoCameraCheckerAlign_Construct(RvoCameraCheckerAlign** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}

DEFINE_SETTER(RvoCameraCheckerAlign, Surface, RVOElementSurfaceData*, surface);
DEFINE_SETTER(RvoCameraCheckerAlign, SensorConfig, RvoSensorConfig*, config);
DEFINE_SETTER(RvoCameraCheckerAlign, CameraCount, z32s, cameraCount);

zResult RvoCameraCheckerAlign_SetReportFileName(RvoCameraCheckerAlign* tool, const char* path) {
    CHECK(tool);
    return zStrCopy(tool->reportPath, sizeof tool->reportPath, path);
}

zResult RvoCameraCheckerAlign_Setup(RvoCameraCheckerAlign* tool) {
    CHECK(tool);
    return 1;
}

zResult RvoCameraCheckerAlign_Run(RvoCameraCheckerAlign* tool, RvoElementItem*) {
    CHECK(tool);
    return 0;
}

zBool RvoCameraCheckerAlign_IsCalibSuccess(RvoCameraCheckerAlign* tool) {
    CHECK(tool);
    return 0;
}

zResult RvoCameraCheckerAlign_ResetFrameIndex(RvoCameraCheckerAlign* tool) {
    CHECK(tool);
    RvoGlobalParams* const params =
        tool->surface ? RVOElementSurfaceData_GlobalParams(tool->surface) : nullptr;
    return params ? RvoGlobalParams_SetFrameIndex(params, 0) : 1;
}
