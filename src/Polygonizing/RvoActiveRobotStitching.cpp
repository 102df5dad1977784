#include "Polygonizing/RvoActiveRobotStitching.h"

#include "Polygonizing/RobotScan.h"

DEFINE_ROBOT_STITCHING(RvoActiveRobotStitching, stitchRobotScan)
