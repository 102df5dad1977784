// The median filter for maps with gaps.
#pragma once

#include "Filtering/MapChannel.h"
#include "Filtering/RvoGeomMedian.h"
#include "Platform/Class.h"

#include <algorithm>

// Filters the heights whose mask is above 0. Meanwhile the others hold the height of a valid pixel of their
// row, or of the nearest row with one: the filter knows no mask.
inline zResult filterValidHeights(RvoGeomMedian* filter, RvoJobQueue* queue, zArray2* map,
                                  const zArray2* marks, z64s radius, z32s repeat) {
    const Map<z32s> heights = mapOf<z32s>(map);
    const Map<z16s> mask = mapOf<z16s>(marks);
    const z64s columns = heights.columns;
    if (!heights || mask.rows != heights.rows || mask.columns != columns) return zFailure_BadArgument;
    Buffer<z32s> before;
    Buffer<z8u> hasData;
    TRY(before.allocate(heights.count()));
    std::copy_n(heights.data, heights.count(), before.begin());
    TRY(hasData.allocate(heights.rows));
    TRY(runInBands(queue, heights.rows, [&](z64s y) {
        z32s* const row = heights.row(y);
        const z32s* const old = &before[y * columns];
        const z16s* const valid = mask.row(y);
        const z64s first = std::find_if(valid, valid + columns, [](z16s m) { return m > 0; }) - valid;
        hasData[y] = first < columns;
        if (!hasData[y]) return;
        z32s height = old[first];
        for (z64s x = 0; x < columns; ++x) row[x] = height = valid[x] > 0 ? old[x] : height;
    }));
    const z64s firstRow = std::find(hasData.begin(), hasData.end(), 1) - hasData.begin();
    if (firstRow == heights.rows) return 1;
    for (z64s y = 0; y < heights.rows; ++y)
        if (!hasData[y]) std::copy_n(heights.row(y < firstRow ? firstRow : y - 1), columns, heights.row(y));

    TRY(RvoGeomMedian_SetROI(filter, 0, 0, 0, 0));
    TRY(RvoGeomMedian_Run(filter, map, radius, repeat, heightMode));
    return runInBands(queue, heights.rows, [&](z64s y) {
        for (z64s i = y * columns; i < (y + 1) * columns; ++i)
            heights.data[i] = mask.data[i] > 0 ? heights.data[i] : before[i];
    });
}
