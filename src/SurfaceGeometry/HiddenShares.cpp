#include "SurfaceGeometry/HiddenShares.h"

#include "DataManage/RVOElementSurfaceData.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

constexpr z64s narrow = 4; // gaps that every edge may have, pixels

// Where a part ends at a higher one: its pixels there.
struct SeamPixel {
    z32s part, higher, x, y;

    bool isBefore(const SeamPixel& next) const {
        return part != next.part ? part < next.part : higher < next.higher;
    }
    z64f distanceTo(z64f toX, z64f toY) const { return std::hypot(x - toX, y - toY); }
};

class HiddenParts {
public:
    explicit HiddenParts(const Segmentation& run)
        : run_(run),
          labels_(run.labels()),
          seen_(mapOf<z16s>(RVOElementSurfaceData_MaskMap(run.surface))),
          heights_(run.heights()) {}

    zResult find(Buffer<HiddenShare>& hidden) {
        constexpr z64f tolerated = 0.08, toleratedGap = 0.03; // of a part
        for (Buffer<z32s>* const counts : {&filled_, &alongRows_, &alongColumns_, &shadows_})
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
        TRY(covered_.allocate(run_.parts.size()));
        TRY(findCovered());
        for (z64s i = 0; i < run_.parts.size(); ++i) {
            if (run_.parts[i].pixels <= 0) continue; // it was the side of another one
            const z64f pixels = run_.parts[i].pixels, beside = std::max(alongRows_[i], alongColumns_[i]),
                       face = (filled_[i] + beside) / (pixels + beside),
                       covered = covered_[i] / (pixels + covered_[i]);
            if (face > tolerated || beside > toleratedGap * pixels || covered > toleratedGap)
                TRY(hidden.append({z32s(i), std::max(face, covered), shadows_[i] > narrow}));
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
        constexpr z64f longest = 2; // shadow for each mm that a wall is high
        if (labels_.data[pixel] <= 0) {
            if (seen_.data[pixel] > 0) last = -1;
            return;
        }
        const z64s before = std::exchange(last, pixel),
                   width = before < 0 ? 0 : (pixel - before) / stride - 1;
        if (width <= narrow) return;
        const z64f pitch = stride == 1 ? run_.scale.x : run_.scale.y,
                   rise = (z64f(heights_.data[pixel]) - heights_.data[before]) * run_.scale.z;
        if (z64f(width) * pitch >= longest * std::abs(rise)) return;
        const z32s lower = labels_.data[rise > 0 ? before : pixel] - 1;
        hidden[lower] += z32s(width);
        shadows_[lower] += labels_.data[before] != labels_.data[pixel];
    }

    // A part that lies on another one pokes into its outline, or lies across it. Below, that goes on
    // straight.
    zResult findCovered() {
        Buffer<SeamPixel> pixels;
        const z64f step = 3 * run_.scale.x / run_.scale.z;
        for (z32s y = 1; y < labels_.rows - 1; ++y)
            for (z32s x = 1; x < labels_.columns - 1; ++x) {
                const z64s i = y * labels_.columns + x;
                if (labels_.data[i] <= 0) continue;
                for (const z64s away : {-labels_.columns, z64s(-1), z64s(1), labels_.columns})
                    if (const z64s next = i + away; labels_.data[next] > 0 &&
                                                    labels_.data[next] != labels_.data[i] &&
                                                    heights_.data[next] - z64f(heights_.data[i]) > step) {
                        TRY(pixels.append({labels_.data[i], labels_.data[next], x, y}));
                        break;
                    }
            }
        std::stable_sort(pixels.begin(), pixels.end(),
                         [](const SeamPixel& a, const SeamPixel& b) { return a.isBefore(b); });
        for (const SeamPixel* end = pixels.begin(); end != pixels.end();) {
            const SeamPixel* const begin = end;
            end = std::find_if(begin, static_cast<const SeamPixel*>(pixels.end()),
                               [&](const SeamPixel& pixel) { return begin->isBefore(pixel); });
            TRY(measureCovered(begin, end, covered_[begin->part - 1]));
        }
        return 1;
    }
    // The pixels of the higher part that the seam surrounds. Where that pokes in, a corner may lie behind
    // them, too.
    zResult measureCovered(const SeamPixel* begin, const SeamPixel* end, z64f& covered) const {
        constexpr z64f bent = 0.1, // of the seam
            least = 0.03;          // of the part
        Buffer<SeamPixel> hull;
        TRY(findHull(begin, end, hull));
        z64f x = 0, y = 0, count = 0, length = 0, bend = 0;
        for (const SeamPixel* pixel = begin; pixel != end; ++pixel) x += pixel->x, y += pixel->y;
        x /= z64f(end - begin), y /= z64f(end - begin);
        for (const SeamPixel& a : hull)
            for (const SeamPixel& b : hull)
                if (const z64f distance = a.distanceTo(b.x, b.y); distance > length)
                    length = distance, bend = std::abs(sideOf(a, b, x, y)) / distance;
        if (length <= narrow) return 1;
        const auto isInHull = [&](z64s row, z64s column) {
            const SeamPixel* last = &hull[hull.size() - 1];
            return std::all_of(hull.begin(), hull.end(), [&](const SeamPixel& next) {
                return sideOf(*std::exchange(last, &next), next, z64f(column), z64f(row)) >= 0;
            });
        };
        const auto [left, right] =
            std::minmax_element(begin, end, [](const SeamPixel& a, const SeamPixel& b) { return a.x < b.x; });
        for (z64s row = begin->y; row <= end[-1].y; ++row)
            for (z64s column = left->x; column <= right->x; ++column)
                count += labels_.at(row, column) == begin->higher && isInHull(row, column);
        const z64f ragged = bent * length + 1;
        if (count < std::max(least * run_.parts[begin->part - 1].pixels, ragged * length)) return 1;
        covered += count;
        if (bend > ragged)
            covered += std::min(length * length / 4, run_.parts[begin->higher - 1].pixels - count);
        return 1;
    }
    // Where a place lies from a line, times the length of that.
    static z64f sideOf(const SeamPixel& a, const SeamPixel& b, z64f x, z64f y) {
        return z64f(b.x - a.x) * (y - a.y) - z64f(b.y - a.y) * (x - a.x);
    }
    // The pixels come row by row.
    static zResult findHull(const SeamPixel* begin, const SeamPixel* end, Buffer<SeamPixel>& hull) {
        z64s first = 0; // of the side that is being made
        const auto add = [&](const SeamPixel& next) -> zResult {
            while (hull.size() > first + 1 &&
                   sideOf(hull[hull.size() - 2], hull[hull.size() - 1], next.x, next.y) <= 0)
                TRY(hull.resize(hull.size() - 1));
            return hull.append(next);
        };
        for (const SeamPixel* pixel = begin; pixel != end; ++pixel) TRY(add(*pixel));
        first = hull.size() - 1;
        for (const SeamPixel* pixel = end - 1; pixel-- != begin;) TRY(add(*pixel));
        return 1;
    }

    const Segmentation& run_;
    Map<z16s> labels_, seen_;
    Map<z32s> heights_;
    Buffer<z32s> filled_, alongRows_, alongColumns_;
    Buffer<z32s> shadows_; // lines through one, up to another part
    Buffer<z64f> covered_; // pixels
};

}

zResult findHiddenShares(const Segmentation& run, Buffer<HiddenShare>& hidden) {
    return HiddenParts(run).find(hidden);
}
