// What the search for a circle knows of its region.
#pragma once

#include "InfoManage/ToolParams/RvoCircleParams.h"
#include "SurfaceGeometry/HeightLevels.h"
#include "SurfaceGeometry/RegionMaps.x.h"

struct CircleRun {
    RegionMaps maps;
    HeightLevels levels;
    z32s mode;              // RvoCircleKind
    Owned<zArray2> slopes;  // z16s: the level that a chamfer or a rounded edge belongs to; else 0 or less
    Buffer<z32s> halfWay;   // for each level down to the next one

    bool isRing() const { return mode >= RvoCircleKind_RingInside; }
};

// Tells levels, chamfers and walls apart, once `levels` are found.
zResult sortLevels(CircleRun& run);
