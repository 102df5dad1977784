#pragma once

#include "DataManage/RvoMultiSurfaceResample.h"
#include "Platform/Class.h"

struct RvoGlobalParams;

struct RvoMultiSurfaceResample : zObject {
    struct {
        z32s CoordinateSystem = 0;
        zBool IntensityUsed = 0;
        zBool RawDataUsed = 1;
    } settings;

    RvoGlobalParams* GlobalParams = nullptr; // of the last item that had some
    z64f AxisStart = 0, AxisEnd = 0;         // of the axis that moves
    z32s AxisIndex = 0;
    z32s ProfileOffset = 0, ProfileCount = 0; // of the frame
    z32s PointCount = 0;                      // of a profile
    // A row for each profile.
    Owned<zArray2> HeightMap;    // z32s
    Owned<zArray2> MaskMap;      // z16s
    Owned<zArray2> IntensityMap; // z8u
};
