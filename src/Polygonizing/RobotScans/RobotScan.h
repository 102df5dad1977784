// A scan by a line sensor on a robot: every profile is put where the robot held the sensor, and all together
// become a height map, a map of points or a mesh, as the item says.
#pragma once

#include "Calibration/System/RvoRobotTrans.h"
#include "DataManage/RVOElementSurfaceData.h"
#include "Platform/Class.h"

// What can't be placed leaves the item unmeasured, with status 1.
zResult stitchRobotScan(RvoRobotTrans* robot, RVOElementSurfaceData* surface, RvoElementItem* item);

// A class that does it, or something of the same form.
#define DEFINE_ROBOT_STITCHING(Class, stitch)                                                                \
    struct Class : zObject {                                                                                 \
        Owned<RvoRobotTrans> robot;                                                                          \
        RVOElementSurfaceData* surface = nullptr;                                                            \
    };                                                                                                       \
    DEFINE_CLASS(Class)                                                                                      \
    zResult Class##_Construct(Class** tool, zAlloc* allocator) {                                             \
        return construct(tool, allocator,                                                                    \
                         [](Class& made) { return RvoRobotTrans_Construct(made.robot.out(), nullptr); });    \
    }                                                                                                        \
    zResult Class##_SetSurface(Class* tool, RVOElementSurfaceData* surface) {                                \
        CHECK(tool);                                                                                         \
        tool->surface = surface;                                                                             \
        return 1;                                                                                            \
    }                                                                                                        \
    zResult Class##_Run(Class* tool, RvoElementItem* item) {                                                 \
        CHECK(tool);                                                                                         \
        return stitch(tool->robot, tool->surface, item);                                                     \
    }
