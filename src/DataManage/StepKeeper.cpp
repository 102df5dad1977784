#include "DataManage/StepKeeper.h"

#include "Utilities/Median.h"

#include <cmath>

namespace {

// How far smoothing moves the heights of one surface, half of them less. Many steps would raise that. The
// curvature along rows shows the noise between them, but not when heights are in coarse steps.
zResult findNoise(const Map<z32s>& heights, const Map<z16s>& mask, const Buffer<z32s>& measured,
                  z64f& noise) {
    constexpr z64s samples = 20000;
    constexpr z64f curvatures = 2.45; // root of 6: a single height's noise counts once, twice and once
    Buffer<z64f> moved, bent;
    for (z64s i = 1; i + 1 < heights.count(); i += heights.count() / samples + 1) {
        if (mask.data[i] <= 0) continue;
        TRY(moved.append(std::abs(z64f(heights.data[i]) - measured[i])));
        const z64f bend = z64f(measured[i - 1]) - 2 * z64f(measured[i]) + measured[i + 1];
        if (mask.data[i - 1] > 0 && mask.data[i + 1] > 0 && bend != 0)
            TRY(bent.append(std::abs(bend) / curvatures));
    }
    z64f found = moved.empty() ? 0 : medianOf(moved);
    if (!bent.empty()) found = std::min(found, medianOf(bent));
    noise = std::max(noise, found);
    return 1;
}

// The cells of a map that show a step, also across a gap.
class StepCells {
public:
    // size: in pixels, of a cell
    StepCells(const Map<z16s>& mask, const Buffer<z32s>& heights, z64f step, z64s size)
        : mask_(mask),
          heights_(heights),
          step_(step),
          size_(size),
          rows_((mask.rows - 1) / size + 1),
          columns_((mask.columns - 1) / size + 1) {}

    bool isApart(z64s pixel, z64s other) const {
        return std::abs(z64f(heights_[pixel]) - heights_[other]) > step_;
    }
    zResult find(RvoJobQueue* queue) {
        const z64s width = mask_.columns;
        TRY(hasStep_.allocate(rows_ * columns_));
        TRY(runInBands(queue, rows_, [&](z64s cell) {
            for (z64s y = cell * size_; y < std::min((cell + 1) * size_, mask_.rows); ++y) {
                z64s last = -1;
                for (z64s i = y * width; i < (y + 1) * width; ++i) visit(i, last);
            }
        }));
        return runInBands(queue, columns_, [&](z64s firstCell, z64s endCell) -> zResult {
            const z64s begin = firstCell * size_, end = std::min(endCell * size_, width);
            Buffer<z64s> last; // of each column
            TRY(last.allocate(end - begin));
            std::fill(last.begin(), last.end(), -1);
            for (z64s y = 0; y < mask_.rows; ++y)
                for (z64s x = begin; x < end; ++x) visit(y * width + x, last[x - begin]);
            return 1;
        });
    }
    // Whether there is a step in the pixel's cell or in one beside it.
    bool isNear(z64s row, z64s column) const {
        const z64s cellRow = row / size_, cellColumn = column / size_;
        for (z64s y = std::max<z64s>(cellRow - 1, 0); y <= std::min(cellRow + 1, rows_ - 1); ++y)
            for (z64s x = std::max<z64s>(cellColumn - 1, 0); x <= std::min(cellColumn + 1, columns_ - 1); ++x)
                if (hasStep_[y * columns_ + x]) return true;
        return false;
    }
    // Whether a pixel stands out from its surface. Even at a corner three of eight neighbours belong to it,
    // and on steep sides some lie higher and some lower.
    bool isSpike(z64s row, z64s column) const {
        const z32s own = heights_[row * mask_.columns + column];
        z64s all = 0, higher = 0, lower = 0;
        for (z64s y = std::max<z64s>(row - 1, 0); y <= std::min(row + 1, mask_.rows - 1); ++y)
            for (z64s x = std::max<z64s>(column - 1, 0); x <= std::min(column + 1, mask_.columns - 1); ++x) {
                if (mask_.at(y, x) <= 0 || (y == row && x == column)) continue;
                const z64f rise = z64f(heights_[y * mask_.columns + x]) - own;
                ++all;
                higher += rise > step_;
                lower += rise < -step_;
            }
        return std::min(higher, lower) == 0 && 3 * (higher + lower) > 2 * all;
    }

private:
    // last: the one before it with data, -1 without any
    void visit(z64s pixel, z64s& last) {
        if (mask_.data[pixel] <= 0) return;
        if (last >= 0 && isApart(pixel, last))
            for (const z64s i : {last, pixel})
                hasStep_[i / mask_.columns / size_ * columns_ + i % mask_.columns / size_] = 1;
        last = pixel;
    }

    const Map<z16s>& mask_;
    const Buffer<z32s>& heights_;
    z64f step_;
    z64s size_, rows_, columns_;
    Buffer<z8u> hasStep_;
};

}

zResult keepSteps(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask,
                  const Buffer<z32s>& measured, zPoint3d64f scale, z64s reach, z64f& noise) {
    constexpr z64f usual = 4, leastStep = 12; // times the noise
    TRY(findNoise(heights, mask, measured, noise));
    const z64f most = std::max(usual * noise, 2.0);
    const z64f step = std::max(std::max(scale.x, scale.y) / scale.z, leastStep * noise); // above 45 degrees
    StepCells steps(mask, measured, step, reach);
    TRY(steps.find(queue));
    return runInBands(queue, heights.rows, [&](z64s y) {
        for (z64s x = 0; x < heights.columns; ++x) {
            const z32s own = measured[y * heights.columns + x];
            if (std::abs(z64f(heights.at(y, x)) - own) > most && mask.at(y, x) > 0 && steps.isNear(y, x) &&
                !steps.isSpike(y, x))
                heights.at(y, x) = own;
        }
    });
}
