#pragma once

#include "Filtering/MapRegion.h"
#include "Filtering/RvoAverageMap.h"
#include "Platform/Class.h"

struct RvoAverageMap : zObject {
    RvoJobQueue* queue = nullptr;
    zArray2* mask = nullptr;
    z16s maskValue = 0;
    MapRegion region;
    bool fillInvalid = false;
    z32s repeat = 1;
    z32s subtractLow = 0, subtractHigh = 0;
};

// Clamps the filter's region to the map.
inline void clampToMap(RvoAverageMap* filter, const zArray2* map) {
    filter->region =
        clampRegion(filter->region, {0, 0, z32s(zArray_Length(map, 1)), z32s(zArray_Length(map, 0))});
}
