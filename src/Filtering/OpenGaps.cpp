#include "Filtering/OpenGaps.h"

#include "Filtering/LabelGrowth.h"
#include "Filtering/PixelNoise.h"
#include "Platform/Numbers.h"

#include <limits>

namespace {

// What is measured at both ends of a gap, along a row or a column.
struct GapEnds {
    z32s lowest = std::numeric_limits<z32s>::max(), highest = std::numeric_limits<z32s>::min();
    z64s width = 0; // of the gap, when both are seen
    bool isStep = false;

    // From one end to the other the heights may rise by `slope` a pixel, and by `least` in any case.
    GapEnds(const z32s* heights, const z16s* marks, z64s stride, z64s before, z64s after, z64f slope,
            z64f least) {
        z64s from = 1, to = 1;
        while (from <= before && marks[-from * stride] <= 0) ++from;
        while (to <= after && marks[to * stride] <= 0) ++to;
        const bool hasFrom = from <= before, hasTo = to <= after;
        if (hasFrom) add(heights[-from * stride]);
        if (hasTo) add(heights[to * stride]);
        width = hasFrom && hasTo ? from + to - 1 : 0;
        isStep = width > 0 && z64f(highest) - lowest > std::max(slope * z64f(from + to), least);
    }

private:
    void add(z32s height) { lowest = std::min(lowest, height), highest = std::max(highest, height); }
};

}

zResult keepGaps(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask,
                 const Buffer<z16s>& before, zPoint3d64f scale, z64s width) {
    constexpr z16s open = 0, filled = std::numeric_limits<z16s>::min(); // none of the tools' labels
    constexpr z64f steep = 1.7;                                         // 60 degrees
    constexpr z64f leastStep = 8;                                       // times the noise
    Buffer<z32s> lowest;                                                // of each row
    TRY(lowest.allocate(mask.rows));
    TRY(runInBands(queue, mask.rows, [&](z64s y) {
        const z32s* const row = heights.row(y);
        const z16s* const old = &before[y * mask.columns];
        z16s* const marks = mask.row(y);
        z32s least = row[0];
        for (z64s x = 0; x < mask.columns; ++x) {
            least = std::min(least, row[x]);
            marks[x] = (marks[x] > 0) & (old[x] == open) ? filled : marks[x];
        }
        lowest[y] = least;
    }));
    const z32s nothing = *std::min_element(lowest.begin(), lowest.end()); // what open pixels hold
    LabelGrowth growth{.passes = toInt32(z64f(width)), .diagonal = true};
    TRY(growLabels(queue, mask, growth,
                   [&](z16s own, z16s near, z64s, z64s) { return own == filled && near == open; }));
    z64f noise = 0;
    TRY(findPixelNoise(heights, {const_cast<z16s*>(before.begin()), mask.rows, mask.columns}, &noise));
    const z64f least = leastStep * noise;
    return runInBands(queue, mask.rows, [&](z64s y) {
        const z64s farthest = 4 * width, columns = mask.columns;
        for (z64s x = 0; x < columns; ++x) {
            const z64s i = y * columns + x;
            z32s& height = heights.data[i];
            if (mask.data[i] == filled) {
                const GapEnds along(&height, &before[i], 1, std::min(farthest, x),
                                    std::min(farthest, columns - 1 - x), steep * scale.x / scale.z, least),
                    across(&height, &before[i], columns, std::min(farthest, y),
                           std::min(farthest, mask.rows - 1 - y), steep * scale.y / scale.z, least);
                // Beside a wall the surface goes on along it, but not past the wall's end.
                const z64s length = (along.isStep ? across : along).width;
                const bool goesOn = along.isStep != across.isStep && length > 0 && length <= width;
                const GapEnds &first = goesOn && along.isStep ? across : along,
                              &second = goesOn && across.isStep ? along : across;
                mask.data[i] = (along.isStep || across.isStep) && !goesOn ? open : 1;
                const z32s lowest = std::min(first.lowest, second.lowest),
                           highest = std::max(first.highest, second.highest);
                if (lowest <= highest) height = std::clamp(height, lowest, highest);
            }
            if (mask.data[i] == open) height = nothing;
        }
    });
}
