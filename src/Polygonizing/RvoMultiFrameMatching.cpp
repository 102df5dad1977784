#include "Polygonizing/RvoMultiFrameMatching.h"

#include "Platform/Class.h"
#include "Polygonizing/RobotScan.h"

struct RvoMultiFrameMatching : zObject {
    Owned<RvoRobotTrans> robot;
    RVOElementSurfaceData* surface = nullptr;
};
DEFINE_CLASS(RvoMultiFrameMatching)

zResult RvoMultiFrameMatching_Construct(RvoMultiFrameMatching** tool, zAlloc* allocator) {
    return construct(tool, allocator,
                     [](auto& made) { return RvoRobotTrans_Construct(made.robot.out(), nullptr); });
}

zResult RvoMultiFrameMatching_SetSurface(RvoMultiFrameMatching* tool, RVOElementSurfaceData* surface) {
    CHECK(tool);
    tool->surface = surface;
    return 1;
}

zResult RvoMultiFrameMatching_Run(RvoMultiFrameMatching* tool, RvoElementItem* item) {
    CHECK(tool);
    return stitchRobotScan(tool->robot, tool->surface, item);
}
