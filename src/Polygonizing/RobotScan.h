// A scan by a line sensor on a robot: every profile is put where the robot held the sensor, and all together
// become a height map, a map of points or a mesh, as the item says.
#pragma once

#include "DataManage/RVOElementSurfaceData.h"
#include "Utilities/RvoRobotTrans.h"

// What can't be placed leaves the item unmeasured, with status 1.
zResult stitchRobotScan(RvoRobotTrans* robot, RVOElementSurfaceData* surface, RvoElementItem* item);
