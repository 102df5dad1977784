#include "SurfaceGeometry/HiddenShares.h"

#include "DataManage/RVOElementSurfaceData.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace {

constexpr z64s narrow = 4; // gaps that every edge may have, pixels

// The outline of a part, pixel by pixel.
struct Outline {
    z64f seen = 0, hidden = 0; // beside ground, and beside a gap
    z64f slant = 0;            // sum of the widths of slanting sides that are seen, mm
    z64f guessed = 0;          // and of those that were put into gaps

    // Sides that can't be seen may slant more than those that can.
    z64f hiddenSlant() const { return 1.5 * slant / std::max(seen, 1.0) * hidden; }
};

class HiddenParts {
public:
    explicit HiddenParts(const Segmentation& run)
        : run_(run),
          labels_(run.labels()),
          seen_(mapOf<z16s>(RVOElementSurfaceData_MaskMap(run.surface))),
          heights_(run.heights()) {}

    zResult find(Buffer<HiddenShare>& hidden) {
        constexpr z64f tolerated = 0.08, toleratedSide = 0.045, toleratedGap = 0.03; // of a part
        for (Buffer<z32s>* const counts : {&filled_, &alongRows_, &alongColumns_})
            TRY(counts->allocate(run_.parts.size()));
        TRY(outlines_.allocate(run_.parts.size()));
        countFilled();
        for (z64s y = 0; y < labels_.rows; ++y)
            countBetween(y * labels_.columns, 1, labels_.columns, alongRows_);
        for (z64s x = 0; x < labels_.columns; ++x)
            countBetween(x, labels_.columns, labels_.rows, alongColumns_);
        measureOutlines();
        for (z64s i = 0; i < run_.parts.size(); ++i) {
            const z64f pixels = run_.parts[i].pixels, beside = std::max(alongRows_[i], alongColumns_[i]),
                       face = (filled_[i] + beside) / (pixels + beside),
                       side =
                           std::max(outlines_[i].hiddenSlant(), outlines_[i].guessed) / run_.scale.x / pixels;
            if (face > tolerated || side > toleratedSide || beside > toleratedGap * pixels)
                TRY(hidden.append({z32s(i), std::max(face, side)}));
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
    // Counts the pixels between places of different heights along a line, when nothing is seen there: the
    // lower part may go on up to the higher one.
    void countBetween(z64s first, z64s stride, z64s length, Buffer<z32s>& hidden) const {
        constexpr z64f longest = 2; // shadow for each mm that a wall is high
        const z64f pitch = stride == 1 ? run_.scale.x : run_.scale.y;
        z64s last = -1;
        for (z64s i = 0; i < length; ++i) {
            const z64s pixel = first + i * stride;
            if (labels_.data[pixel] <= 0) {
                if (seen_.data[pixel] > 0) last = -1;
                continue;
            }
            const z64s before = std::exchange(last, pixel);
            const z64s width = before < 0 ? 0 : (pixel - before) / stride - 1;
            if (width <= narrow) continue;
            const z64f rise = (z64f(heights_.data[pixel]) - heights_.data[before]) * run_.scale.z;
            if (z64f(width) * pitch < longest * std::abs(rise))
                hidden[labels_.data[rise > 0 ? before : pixel] - 1] += z32s(width);
        }
    }

    // Where a gap begins at an edge, the side below it is hidden. It may slant as those do that are seen.
    void measureOutlines() {
        const z64s columns = labels_.columns;
        for (z64s y = 1; y < labels_.rows - 1; ++y)
            for (z64s i = y * columns + 1; i < (y + 1) * columns - 1; ++i) {
                if (labels_.data[i] <= 0) continue;
                bool isSeen = false, isHidden = false;
                for (const z64s outwards : {-columns, z64s(-1), z64s(1), columns}) {
                    isSeen |= seen_.data[i] > 0 && isGround(i + outwards);
                    isHidden |= isWideGap(i, outwards);
                }
                Outline& outline = outlines_[labels_.data[i] - 1];
                if (seen_.data[i] <= 0) outline.guessed += guessedAt(i);
                if (isSeen)
                    ++outline.seen, outline.slant += slantAt(i);
                else
                    outline.hidden += isHidden;
            }
    }
    bool isGround(z64s i) const { return labels_.data[i] <= 0 && seen_.data[i] > 0; }
    bool isWideGap(z64s i, z64s outwards) const {
        if (seen_.data[i] <= 0 && seen_.data[i - outwards] <= 0) return false; // the side was filled in
        for (z64s step = 1; step <= narrow; ++step) {
            const z64s next = i + step * outwards;
            if (next < 0 || next >= labels_.count() || labels_.data[next] > 0 || seen_.data[next] > 0)
                return false;
        }
        return true;
    }
    // The least that reach(inwards, pitch) gives at a pixel of the outline, looking in from outside.
    template <class Reach> z64f narrowestAt(z64s i, Reach&& reach) const {
        const z64s columns = labels_.columns;
        const zPoint3d64f& scale = run_.scale;
        const z64f diagonal = std::hypot(scale.x, scale.y);
        const std::pair<z64s, z64f> directions[] = {
            {1, scale.x}, {columns, scale.y}, {columns + 1, diagonal}, {columns - 1, diagonal}};
        z64f narrowest = std::numeric_limits<z64f>::infinity();
        for (const auto& [stride, pitch] : directions)
            for (const z64s inwards : {stride, -stride})
                if (labels_.data[i - inwards] <= 0) narrowest = std::min(narrowest, reach(inwards, pitch));
        return narrowest < std::numeric_limits<z64f>::infinity() ? narrowest : 0;
    }
    bool isOnPart(z64s i, z64s part) const {
        return i >= 0 && i < labels_.count() && labels_.data[i] == part;
    }
    // How far a side reaches in from the ground, mm. Chamfers are no sides, and round ones end at once.
    z64f slantAt(z64s i) const {
        constexpr z64f steep = 1.2, even = 0.7; // of the slope at the ground
        return narrowestAt(i, [&](z64s inwards, z64f pitch) {
            if (!isGround(i - inwards)) return std::numeric_limits<z64f>::infinity();
            const auto riseAt = [&](z64s at) {
                const z64s next = at + inwards;
                return isOnPart(next, labels_.data[i]) && seen_.data[next] > 0
                           ? (z64f(heights_.data[next]) - heights_.data[at]) * run_.scale.z
                           : 0;
            };
            const z64f least = std::max(even * riseAt(i), steep * pitch);
            z64s steps = 0;
            while (riseAt(i + steps * inwards) > least) ++steps;
            return z64f(steps) * pitch;
        });
    }
    // Sides that nobody has seen are even; those that go on round aren't.
    z64f guessedAt(z64s i) const {
        constexpr z64s least = 3;
        return narrowestAt(i, [&](z64s inwards, z64f pitch) {
            z64s end = i;
            while (isOnPart(end, labels_.data[i]) && seen_.data[end] <= 0) end += inwards;
            const z64s steps = (end - i) / inwards;
            if (steps < least || !isOnPart(end, labels_.data[i])) return 0.0;
            const z64f first = z64f(heights_.data[i + inwards]) - heights_.data[i],
                       last = z64f(heights_.data[end]) - heights_.data[end - inwards];
            return 2 * last > first ? z64f(steps) * pitch : 0;
        });
    }

    const Segmentation& run_;
    Map<z16s> labels_, seen_;
    Map<z32s> heights_;
    Buffer<z32s> filled_, alongRows_, alongColumns_;
    Buffer<Outline> outlines_;
};

}

zResult findHiddenShares(const Segmentation& run, Buffer<HiddenShare>& hidden) {
    return HiddenParts(run).find(hidden);
}
