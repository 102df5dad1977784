// Lets the labels of areas grow into the pixels beside them.
//
// Every pass looks at the labels as they stood before it, so an area grows by one pixel in all directions,
// and the result doesn't depend on the number of workers.
#pragma once

#include "Filtering/MapRegion.h"
#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

#include <type_traits>

struct LabelGrowth {
    z32s passes = 1;       // at most
    z64s fewest = 1;       // a pass that changes fewer pixels is the last one
    bool diagonal = false; // corners touch, too
    MapRegion window = {}; // of pixels that may change or give; an empty one is the whole map
    z64s changed = 0;      // in all passes, once it has run
};

// takes(own, near, to, from) decides whether the pixel `to` gives up its label `own` for the label `near` of
// the pixel `from`. Both are indexes into the map: from - to tells the direction. The first neighbour that is
// taken counts: left, right, above, below, then the corners. A label isn't taken for an equal one. What else
// it looks at must not change meanwhile. Labels may be records.
//
//     LabelGrowth growth{.passes = 10};
//     TRY(growLabels(queue, labels, growth, [&](z16s own, z16s near, z64s to, z64s from) {
//         return own == 0 && near > 0 && std::abs(heights[to] - heights[from]) < limit;
//     }));
template <class Label, class Takes>
zResult growLabels(RvoJobQueue* queue, const Map<Label>& labels, LabelGrowth& growth, const Takes& takes) {
    constexpr z64s bandRows = 64, blockColumns = 128;
    const z64s columns = labels.columns;
    const bool whole = growth.window.width() <= 0 || growth.window.height() <= 0;
    const z64s x0 = whole ? 0 : std::max(growth.window.x0, 0), y0 = whole ? 0 : std::max(growth.window.y0, 0);
    const z64s x1 = whole ? columns : std::min<z64s>(growth.window.x1, columns);
    const z64s y1 = whole ? labels.rows : std::min<z64s>(growth.window.y1, labels.rows);
    growth.changed = 0;
    if (x0 >= x1 || y0 >= y1) return 1;

    const z64s bands = (y1 - y0 + bandRows - 1) / bandRows;
    const z64s blocks = (x1 - x0 + blockColumns - 1) / blockColumns;
    Buffer<Label> edges;                 // for each band the rows above and below it, from before the pass
    Buffer<z32s> changes, changesBefore; // of each row's blocks; they can only change beside changes
    TRY(edges.allocate(bands * 2 * columns));
    TRY(changes.allocate(labels.rows * blocks));
    TRY(changesBefore.allocate(labels.rows * blocks));
    std::fill(changes.begin(), changes.end(), 1);

    // Puts into `row` what a block of it becomes. `above`, `own` and `below` hold old labels; missing rows
    // are null.
    const auto growBlock = [&](z64s y, z64s block, const Label* above, const Label* own, const Label* below,
                               Label* row) {
        z32s changed = 0;
        const z64s begin = x0 + block * blockColumns, end = std::min(begin + blockColumns, x1);
        bool differs[blockColumns]; // from what is beside them
        std::fill_n(differs, blockColumns, true);
        if constexpr (std::is_integral_v<Label>)
            if (above && below) {
                const z64s first = std::max(begin, x0 + 1), last = std::min(end, x1 - 1);
                for (z64s x = first; x < last; ++x)
                    differs[x - begin] = (own[x] != own[x - 1]) | (own[x] != own[x + 1]) |
                                         (own[x] != above[x]) | (own[x] != below[x]);
                for (z64s x = first; growth.diagonal && x < last; ++x)
                    differs[x - begin] |= (own[x] != above[x - 1]) | (own[x] != above[x + 1]) |
                                          (own[x] != below[x - 1]) | (own[x] != below[x + 1]);
            }
        for (z64s x = begin; x < end; ++x) {
            if (!differs[x - begin]) continue;
            const z64s to = y * columns + x;
            const auto take = [&](const Label* near, z64s dx, z64s dy) {
                if (!near || x + dx < x0 || x + dx >= x1) return false;
                if (!takes(own[x], near[x + dx], to, to + dy * columns + dx)) return false;
                row[x] = near[x + dx];
                return true;
            };
            changed += take(own, -1, 0) || take(own, 1, 0) || take(above, 0, -1) || take(below, 0, 1) ||
                       (growth.diagonal && (take(above, -1, -1) || take(above, 1, -1) || take(below, -1, 1) ||
                                            take(below, 1, 1)));
        }
        return changed;
    };
    const auto growBand = [&](z64s band) -> zResult {
        const z64s begin = y0 + band * bandRows, end = std::min(begin + bandRows, y1);
        const auto canChange = [&](z64s y, z64s first, z64s last) { // blocks
            for (z64s row = std::max(y - 1, y0); row <= std::min(y + 1, y1 - 1); ++row)
                for (z64s i = std::max<z64s>(first - 1, 0); i <= std::min(last + 1, blocks - 1); ++i)
                    if (changesBefore[row * blocks + i]) return true;
            return false;
        };
        Buffer<Label> old; // the last row and this one
        TRY(old.allocate(2 * columns));
        for (z64s y = begin; y < end; ++y) {
            Label* const own = &old[y % 2 * columns];
            const Label* const last = &old[(y + 1) % 2 * columns];
            const bool isActive = canChange(y, 0, blocks - 1);
            if (isActive || (y + 1 < end && canChange(y + 1, 0, blocks - 1)))
                std::copy_n(labels.row(y), columns, own);
            if (!isActive) continue;
            const Label* const above = y > begin ? last : y > y0 ? &edges[band * 2 * columns] : nullptr;
            const Label* const below = y + 1 < end  ? labels.row(y + 1)
                                       : y + 1 < y1 ? &edges[(band * 2 + 1) * columns]
                                                    : nullptr;
            for (z64s i = 0; i < blocks; ++i)
                if (canChange(y, i, i))
                    changes[y * blocks + i] = growBlock(y, i, above, own, below, labels.row(y));
        }
        return 1;
    };

    for (z32s pass = 0; pass < growth.passes; ++pass) {
        std::swap(changes, changesBefore);
        std::fill(changes.begin(), changes.end(), 0);
        for (z64s band = 0; band < bands; ++band) {
            const z64s begin = y0 + band * bandRows, end = std::min(begin + bandRows, y1);
            if (begin > y0) std::copy_n(labels.row(begin - 1), columns, &edges[band * 2 * columns]);
            if (end < y1) std::copy_n(labels.row(end), columns, &edges[(band * 2 + 1) * columns]);
        }
        TRY(runInBands(queue, bands, [&](z64s first, z64s last) -> zResult {
            for (z64s band = first; band < last; ++band) TRY(growBand(band));
            return 1;
        }));
        z64s changed = 0;
        for (z64s i = y0 * blocks; i < y1 * blocks; ++i) changed += changes[i];
        growth.changed += changed;
        if (changed < growth.fewest) break;
    }
    return 1;
}
