#pragma once

#include "Platform/Class.h"
#include "SurfaceGeometry/Files/RvoSurfaceOmc.h"
#include "Utilities/Maps/RvoSubPixEllipseLut.h"

#include <algorithm>
#include <limits>

struct DepthRange {
    z64f low = 0, high = 0; // mm
};

struct RvoSurfaceOmc : zObject {
    Owned<zArray2> heights; // z32s
    Owned<zArray2> mask;    // z16s
    z32s width = 1000;      // of the next Setup
    z32s height = 1000;
    zPoint3d64f scale = {0.01, 0.01, 0.00001};
    zPoint3d64f pointScale = scale; // of the whole numbers in clouds
    z32s minZ = 0;                  // the height limits
    z32s maxZ = 0;
    z32s validCount = 0;
    DepthRange viewRange;               // that the colours of the last picture cover
    Owned<RvoSubPixEllipseLut> weights; // made when pixels are spread for the first time

    // The maps as kernels need them. Both are empty when they don't fit each other.
    struct Maps {
        Map<z32s> heights;
        Map<z16s> mask;
        z64s count() const { return heights.count(); }
    };
    Maps maps() const {
        const Maps found = {mapOf<z32s>(heights), mapOf<z16s>(mask)};
        const bool fit = found.heights.rows == found.mask.rows && found.heights.columns == found.mask.columns;
        return fit ? found : Maps{};
    }
    void takeMaps(Owned<zArray2>& newHeights, Owned<zArray2>& newMask) {
        heights = std::move(newHeights);
        mask = std::move(newMask);
        width = z32s(zArray_Length(heights, 1));
        height = z32s(zArray_Length(heights, 0));
    }
};

constexpr z32s oneBelow(z32s height) { return height - (height > std::numeric_limits<z32s>::min()); }
constexpr bool isValidPixel(z16s mask) { return (mask & 3) != 0; }

// The range of heights that have been seen, as it is before the first one.
struct HeightLimits {
    z32s low = 2147483646;
    z32s high = -2147483647;

    void include(z32s height) {
        low = std::min(low, height);
        high = std::max(high, height);
    }
};
