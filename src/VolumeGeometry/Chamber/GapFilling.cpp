#include "VolumeGeometry/Chamber/HiddenPlaces.x.h"

#include <cmath>
#include <numbers>

namespace {

class GapFilling {
public:
    GapFilling(Map<z32s> heights, Map<z8u> known, ChamberOutline& outline)
        : heights_(heights), known_(known), inside_(outline.isInside) {}

    zResult run() {
        TRY(filled_.allocate(heights_.count()));
        Buffer<z32s> waiting, next;
        for (z64s y = 1; y + 1 < heights_.rows; ++y)
            for (z64s x = 1; x + 1 < heights_.columns; ++x) {
                const z32s i = z32s(y * heights_.columns + x);
                filled_[i] = inside_[i] && known_.data[i];
                if (!known_.data[i]) TRY(waiting.append(i));
            }
        constexpr z32s widestShadow = 16;
        z32s round = 0;
        for (z64s begin = -1; begin != gaps_.size(); ++round) {
            begin = gaps_.size();
            next.clear();
            for (const z32s i : waiting) {
                if (!inside_[i] && round >= widestShadow) continue;
                z64f height = 0;
                if (!meanAround(i, &height)) {
                    TRY(next.append(i));
                    continue;
                }
                heights_.data[i] = roundInt32(height);
                TRY(gaps_.append(i));
            }
            for (z64s gap = begin; gap < gaps_.size(); ++gap) filled_[gaps_[gap]] = inside_[gaps_[gap]] = 1;
            std::swap(waiting, next);
        }
        return relax(round);
    }

private:
    bool meanAround(z32s i, z64f* mean) const {
        const z64s columns = heights_.columns;
        z64f sum = 0, count = 0;
        for (const z64s other : {i - 1, i + 1, z32s(i - columns), z32s(i + columns)})
            if (filled_[other]) sum += heights_.data[other], count += 1;
        *mean = count > 0 ? sum / count : 0;
        return count > 0;
    }
    // Makes the gaps as smooth as what surrounds them lets them be.
    zResult relax(z32s width) {
        const z64f pace = 2 / (1 + std::sin(std::numbers::pi / (2 * width + 1)));
        for (z32s round = 0; round < 6 * width; ++round)
            for (const z32s i : gaps_) {
                z64f mean = 0;
                if (meanAround(i, &mean))
                    heights_.data[i] = roundInt32(heights_.data[i] + pace * (mean - heights_.data[i]));
            }
        return 1;
    }

    const Map<z32s> heights_;
    const Map<z8u> known_;
    Buffer<z8u>& inside_;
    Buffer<z8u> filled_;
    Buffer<z32s> gaps_; // in the order in which they were filled
};

}

zResult fillGaps(Map<z32s> heights, Map<z8u> known, ChamberOutline& outline) {
    return GapFilling(heights, known, outline).run();
}
