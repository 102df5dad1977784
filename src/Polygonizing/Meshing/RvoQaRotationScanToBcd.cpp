#include "Polygonizing/Meshing/RvoQaRotationScanToBcd.h"

#include "Polygonizing/Meshing/RotationScan.h"

DEFINE_ROTATION_SCAN(RvoQaRotationScanToBcd)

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
