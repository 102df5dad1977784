// Lets the labels of areas grow into the pixels beside them.
//
// Every pass looks at the labels as they stood before it, so an area grows by one pixel in all directions,
// and the result doesn't depend on the number of workers.
#pragma once

#include "Filtering/MapRegion.h"
#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

#include <numeric>
#include <type_traits>

struct LabelGrowth {
    z32s passes = 1;       // at most
    z64s fewest = 1;       // a pass that changes fewer pixels is the last one
    bool diagonal = false; // corners touch, too
    MapRegion window = {}; // of pixels that may change or give; an empty one is the whole map
    z64s changed = 0;      // in all passes, once it has run
};

// See growLabels.
template <class Label, class Takes> class LabelPasses {
public:
    LabelPasses(const Map<Label>& labels, LabelGrowth& growth, const Takes& takes)
        : labels_(labels), growth_(growth), takes_(takes) {
        const MapRegion& window = growth.window;
        if (window.width() <= 0 || window.height() <= 0) return;
        x0_ = std::max(window.x0, 0), x1_ = std::min<z64s>(window.x1, labels.columns);
        y0_ = std::max(window.y0, 0), y1_ = std::min<z64s>(window.y1, labels.rows);
    }

    zResult run(RvoJobQueue* queue) {
        growth_.changed = 0;
        if (x0_ >= x1_ || y0_ >= y1_) return 1;
        blocks_ = (x1_ - x0_ + blockColumns - 1) / blockColumns;
        const z64s bands = (y1_ - y0_ + bandRows - 1) / bandRows;
        TRY(edges_.allocate(bands * 2 * labels_.columns));
        TRY(changes_.allocate(labels_.rows * blocks_));
        TRY(changesBefore_.allocate(labels_.rows * blocks_));
        std::fill(changes_.begin(), changes_.end(), 1);
        for (z32s pass = 0; pass < growth_.passes; ++pass) {
            std::swap(changes_, changesBefore_);
            std::fill(changes_.begin(), changes_.end(), 0);
            for (z64s band = 0; band < bands; ++band) keepEdges(band);
            TRY(runInBands(queue, bands, [&](z64s first, z64s last) -> zResult {
                for (z64s band = first; band < last; ++band) TRY(growBand(band));
                return 1;
            }));
            const z64s changed = std::accumulate(changes_.begin(), changes_.end(), z64s(0));
            growth_.changed += changed;
            if (changed < growth_.fewest) break;
        }
        return 1;
    }

private:
    static constexpr z64s bandRows = 64, blockColumns = 128;

    z64s beginOf(z64s band) const { return y0_ + band * bandRows; }
    z64s endOf(z64s band) const { return std::min(beginOf(band) + bandRows, y1_); }
    Label* edgeAbove(z64s band) { return &edges_[band * 2 * labels_.columns]; }
    Label* edgeBelow(z64s band) { return &edges_[(band * 2 + 1) * labels_.columns]; }

    void keepEdges(z64s band) {
        if (beginOf(band) > y0_)
            std::copy_n(labels_.row(beginOf(band) - 1), labels_.columns, edgeAbove(band));
        if (endOf(band) < y1_) std::copy_n(labels_.row(endOf(band)), labels_.columns, edgeBelow(band));
    }

    // Whether anything has changed beside these blocks of the row.
    bool canChange(z64s y, z64s first, z64s last) const {
        for (z64s row = std::max(y - 1, y0_); row <= std::min(y + 1, y1_ - 1); ++row)
            for (z64s i = std::max<z64s>(first - 1, 0); i <= std::min(last + 1, blocks_ - 1); ++i)
                if (changesBefore_[row * blocks_ + i]) return true;
        return false;
    }

    zResult growBand(z64s band) {
        const z64s columns = labels_.columns, begin = beginOf(band), end = endOf(band);
        Buffer<Label> old; // the last row and this one
        TRY(old.allocate(2 * columns));
        for (z64s y = begin; y < end; ++y) {
            Label* const own = &old[y % 2 * columns];
            const Label* const last = &old[(y + 1) % 2 * columns];
            const bool isActive = canChange(y, 0, blocks_ - 1);
            if (isActive || (y + 1 < end && canChange(y + 1, 0, blocks_ - 1)))
                std::copy_n(labels_.row(y), columns, own);
            if (!isActive) continue;
            const Label* const above = y > begin ? last : y > y0_ ? edgeAbove(band) : nullptr;
            const Label* const below = y + 1 < end   ? labels_.row(y + 1)
                                       : y + 1 < y1_ ? edgeBelow(band)
                                                     : nullptr;
            for (z64s i = 0; i < blocks_; ++i)
                if (canChange(y, i, i)) changes_[y * blocks_ + i] = growBlock(y, i, above, own, below);
        }
        return 1;
    }

    // `above`, `own` and `below` hold old labels; missing rows are null. Returns how many pixels change.
    z32s growBlock(z64s y, z64s block, const Label* above, const Label* own, const Label* below) {
        const z64s columns = labels_.columns, x0 = x0_, x1 = x1_;
        const z64s begin = x0 + block * blockColumns, end = std::min(begin + blockColumns, x1);
        const bool diagonal = growth_.diagonal;
        Label* const row = labels_.row(y);
        bool differs[blockColumns]; // from what is beside them
        std::fill_n(differs, blockColumns, true);
        if constexpr (std::is_integral_v<Label>)
            if (above && below) {
                const z64s first = std::max(begin, x0 + 1), last = std::min(end, x1 - 1);
                for (z64s x = first; x < last; ++x)
                    differs[x - begin] = (own[x] != own[x - 1]) | (own[x] != own[x + 1]) |
                                         (own[x] != above[x]) | (own[x] != below[x]);
                for (z64s x = first; diagonal && x < last; ++x)
                    differs[x - begin] |= (own[x] != above[x - 1]) | (own[x] != above[x + 1]) |
                                          (own[x] != below[x - 1]) | (own[x] != below[x + 1]);
            }
        z32s changed = 0;
        for (z64s x = begin; x < end; ++x) {
            if (!differs[x - begin]) continue;
            const z64s to = y * columns + x;
            const auto take = [&](const Label* near, z64s dx, z64s dy) {
                if (!near || x + dx < x0 || x + dx >= x1) return false;
                if (!takes_(own[x], near[x + dx], to, to + dy * columns + dx)) return false;
                row[x] = near[x + dx];
                return true;
            };
            changed += take(own, -1, 0) || take(own, 1, 0) || take(above, 0, -1) || take(below, 0, 1) ||
                       (diagonal && (take(above, -1, -1) || take(above, 1, -1) || take(below, -1, 1) ||
                                     take(below, 1, 1)));
        }
        return changed;
    }

    const Map<Label> labels_;
    LabelGrowth& growth_;
    const Takes& takes_;
    z64s x0_ = 0, y0_ = 0, x1_ = labels_.columns, y1_ = labels_.rows, blocks_ = 0;
    Buffer<Label> edges_;                  // for each band the rows above and below it, from before the pass
    Buffer<z32s> changes_, changesBefore_; // of each row's blocks; they can only change beside changes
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
    return LabelPasses<Label, Takes>(labels, growth, takes).run(queue);
}
