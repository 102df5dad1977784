// A job's surface data with one height map, for the tests of tools that work on it.
#pragma once

#include "Filtering/TestMaps.h"

#include "DataManage/RVOElementSurfaceData.h"

struct TestSurface {
    // All pixels are valid but those where isGap(y, x).
    template <class Height, class IsGap>
    TestSurface(z64s rows, z64s columns, Height&& height, IsGap&& isGap) {
        EXPECT_EQ(RVOElementSurfaceData_Construct(data.out(), nullptr), 1);
        RVOElementSurfaceData_SetHeightMap(data, mapFrom<z32s>(rows, columns, height).release());
        const auto mark = [&](z64s y, z64s x) { return isGap(y, x) ? 0 : 1; };
        RVOElementSurfaceData_SetMaskMap(data, mapFrom<z16s>(rows, columns, mark).release());
    }
    Map<z32s> heights() const { return mapOf<z32s>(RVOElementSurfaceData_HeightMap(data)); }
    Map<z16s> mask() const { return mapOf<z16s>(RVOElementSurfaceData_MaskMap(data)); }

    Owned<RVOElementSurfaceData> data;
};
