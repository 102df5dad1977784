#include "Polygonizing/RobotScans/RvoActiveRobotStitching.h"

#include "Polygonizing/RobotScans/RobotScan.h"

DEFINE_ROBOT_STITCHING(RvoActiveRobotStitching, stitchRobotScan)
