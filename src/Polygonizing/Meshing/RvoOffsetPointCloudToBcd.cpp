/*
 * Meshes a turned part from the surface's height map alone: the tool's settings go to a
 * RotationScan that reads no points, ignores reversed axes and doesn't spread its vertices.
 * Without surface or config, the run returns 0.
 */
#include "Polygonizing/Meshing/RvoOffsetPointCloudToBcd.h"

#include "Polygonizing/Meshing/RotationScan.h"

DEFINE_ROTATION_SCAN(RvoOffsetPointCloudToBcd)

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
