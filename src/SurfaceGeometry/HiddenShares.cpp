#include "SurfaceGeometry/HiddenShares.h"

#include "DataManage/RVOElementSurfaceData.h"
#include "SurfaceGeometry/ShadowFill.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr z64s narrow = 4; // gaps that every edge may have, pixels

class HiddenParts {
public:
    explicit HiddenParts(const Segmentation& run)
        : run_(run),
          labels_(run.labels()),
          seen_(mapOf<z16s>(RVOElementSurfaceData_MaskMap(run.surface))),
          heights_(run.heights()) {}

    zResult find(Buffer<HiddenShare>& hidden) {
        constexpr z64f tolerated = 0.25; // of a part: what less of it hides is mostly filled in right
        for (Buffer<z32s>* const counts : {&filled_, &alongRows_, &alongColumns_})
            TRY(counts->allocate(run_.parts.size()));
        countFilled();
        Buffer<z64s> lastAbove; // in each column
        TRY(lastAbove.allocate(labels_.columns));
        std::fill(lastAbove.begin(), lastAbove.end(), -1);
        for (z64s y = 0; y < labels_.rows; ++y) {
            z64s last = -1;
            for (z64s x = 0; x < labels_.columns; ++x) {
                countBetween(y * labels_.columns + x, 1, last, alongRows_);
                countBetween(y * labels_.columns + x, labels_.columns, lastAbove[x], alongColumns_);
            }
        }
        for (z64s i = 0; i < run_.parts.size(); ++i) {
            if (run_.parts[i].pixels <= 0) continue; // it was the side of another one
            const z64f pixels = run_.parts[i].pixels, beside = std::max(alongRows_[i], alongColumns_[i]),
                       share = (filled_[i] + beside) / (pixels + beside);
            if (share > tolerated) TRY(hidden.append({z32s(i), share}));
        }
        std::stable_sort(hidden.begin(), hidden.end(),
                         [](const HiddenShare& a, const HiddenShare& b) { return a.share > b.share; });
        return 1;
    }

private:
    // Faces that were taken to go on in a shadow.
    void countFilled() {
        for (z64s y = 1; y < labels_.rows - 1; ++y)
            for (z64s x = 1; x < labels_.columns - 1; ++x) {
                if (labels_.at(y, x) <= 0 || seen_.at(y, x) > 0) continue;
                bool isWide = true; // single gaps are no shadows
                for (z64s row = y - 1; row <= y + 1; ++row)
                    for (z64s column = x - 1; column <= x + 1; ++column) isWide &= seen_.at(row, column) <= 0;
                filled_[labels_.at(y, x) - 1] += isWide;
            }
    }
    // Counts the pixels from the last place on a part along a row or column, when nothing is seen between
    // them and their heights differ: the lower part may go on up to the higher one.
    void countBetween(z64s pixel, z64s stride, z64s& last, Buffer<z32s>& hidden) {
        if (labels_.data[pixel] <= 0) {
            if (seen_.data[pixel] > 0) last = -1;
            return;
        }
        const z64s before = std::exchange(last, pixel),
                   width = before < 0 ? 0 : (pixel - before) / stride - 1;
        if (width <= narrow) return;
        const z64f pitch = stride == 1 ? run_.scale.x : run_.scale.y,
                   rise = (z64f(heights_.data[pixel]) - heights_.data[before]) * run_.scale.z;
        if (z64f(width) * pitch >= longestShadow * std::abs(rise)) return;
        hidden[labels_.data[rise > 0 ? before : pixel] - 1] += z32s(width);
    }

    const Segmentation& run_;
    Map<z16s> labels_, seen_;
    Map<z32s> heights_;
    Buffer<z32s> filled_, alongRows_, alongColumns_;
};

}

zResult findHiddenShares(const Segmentation& run, Buffer<HiddenShare>& hidden) {
    return HiddenParts(run).find(hidden);
}
