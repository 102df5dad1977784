#include "Polygonizing/RvoActiveRobotStitching.h"

#include "Platform/Class.h"
#include "Polygonizing/RobotScan.h"

struct RvoActiveRobotStitching : zObject {
    Owned<RvoRobotTrans> robot;
    RVOElementSurfaceData* surface = nullptr;
};
DEFINE_CLASS(RvoActiveRobotStitching)

zResult RvoActiveRobotStitching_Construct(RvoActiveRobotStitching** tool, zAlloc* allocator) {
    return construct(tool, allocator,
                     [](auto& made) { return RvoRobotTrans_Construct(made.robot.out(), nullptr); });
}

zResult RvoActiveRobotStitching_SetSurface(RvoActiveRobotStitching* tool, RVOElementSurfaceData* surface) {
    CHECK(tool);
    tool->surface = surface;
    return 1;
}

zResult RvoActiveRobotStitching_Run(RvoActiveRobotStitching* tool, RvoElementItem* item) {
    CHECK(tool);
    return stitchRobotScan(tool->robot, tool->surface, item);
}
