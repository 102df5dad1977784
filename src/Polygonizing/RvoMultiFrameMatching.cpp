#include "Polygonizing/RvoMultiFrameMatching.h"

#include "Polygonizing/RobotScan.h"

DEFINE_ROBOT_STITCHING(RvoMultiFrameMatching)
