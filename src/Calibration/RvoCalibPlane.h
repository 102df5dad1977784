// A plane or a sphere of a calibration body, nominal or measured.
//
// Bodies keep lists of them, and element items keep those that a sensor measured among their extra
// parameters: the record is part of files. What has no meaning for a record is zero.
#pragma once

#include "Platform/zBase.h"

struct RvoCalibPlaneParams {
    zPoint3d64f normal = {}; // out of the body; zero for a sphere
    zPoint3d64f point = {};  // the mean of the corners or of the measured region; a sphere's centre
    z64f extentMajor = 0, extentMinor = 0, extentAngle = 0; // of a measured region
    z32s vertexIndex[20] = {}; // corners among the body's points, counter-clockwise seen from outside
    z32s mode = 0;             // the kind of face; each body has its own, but for those below
    z16s planeIndex = 0;       // its position in the body's list; -1 for a measured one without a match
    z16s reserved1 = 0;
    z64f regionSize = 0; // the area of a face; of a measured region also its number of points
    z64f matchWeight = 0;
    z64f radius = 0; // of a sphere
    union {
        z16s column = 0; // of the pyramid
        z16s matchCount; // while planes are ordered
    };
    union {
        z16s row = 0;
        z16s matchIndex;
    };
    z16s vertexCount = 0; // 0 stands for four corners
    z16s reserved2 = 0;
};
static_assert(sizeof(RvoCalibPlaneParams) == 192 && offsetof(RvoCalibPlaneParams, vertexIndex) == 72 &&
              offsetof(RvoCalibPlaneParams, planeIndex) == 156 && offsetof(RvoCalibPlaneParams, row) == 186);
using RvoCalibPlane = RvoCalibPlaneParams;

enum RvoCalibPlaneMode : z32s {
    RvoCalibPlaneMode_Measured = 7, // not matched yet
    RvoCalibPlaneMode_Sphere = 8
};
