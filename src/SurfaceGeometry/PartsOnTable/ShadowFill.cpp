#include "SurfaceGeometry/PartsOnTable/ShadowFill.h"

#include "Filtering/NumberedAreas.h"
#include "Platform/Numbers.h"
#include "Utilities/RvoJobQueue.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <limits>

namespace {

constexpr z64s narrow = 3; // pixels that are lost at an edge on both of its sides

// The end of a round side, of which the steepest part isn't seen. The sine of its slope grows evenly.
struct RoundSide {
    z64f sine = 1, radius = 0, height = 0; // at the last pixel that is seen; mm

    z64f reach() const { return (1 - sine) * radius; }
    z64f heightAt(z64f distance) const {
        const auto cosineOf = [](z64f value) { return std::sqrt(std::max(1 - value * value, 0.0)); };
        return height - radius * (cosineOf(sine) - cosineOf(sine + distance / radius));
    }
};

// Pixels along a row, a column or a diagonal.
struct Line {
    z64s first, stride, count;
    z64f pitch; // mm

    z64s pixelAt(z64s i) const { return first + i * stride; }
};

struct Way {
    z64s x, y;
    z64f pitch; // mm
};

class Shadows {
public:
    Shadows(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, z32s lowest,
            const zPoint3d64f& scale)
        : queue_(queue), heights_(heights), mask_(mask), lowest_(lowest), scale_(scale) {}

    zResult fill() {
        if (!hasGaps()) return 1;
        TRY(fillings_.allocate(mask_.count()));
        TRY(forEachGap(&Shadows::fillNarrow));
        if (!hasGaps()) return 1;
        Owned<zArray2> highMap, numbers;
        TRY(makeMap<z16s>(highMap, mask_.rows, mask_.columns));
        const Map<z16s> isHigh = mapOf<z16s>(highMap);
        TRY(runInBands(queue_, mask_.count(),
                       [&](z64s i) { isHigh.data[i] = mask_.data[i] != 0 && heights_.data[i] >= lowest_; }));
        Buffer<NumberedArea> areas;
        TRY(findAreas(queue_, isHigh, numbers, areas));
        areaOf_ = mapOf<z32s>(numbers);
        TRY(forEachGap(&Shadows::countFall));
        return forEachGap(&Shadows::fillWide);
    }

private:
    struct Filling {
        z32f width = std::numeric_limits<z32f>::infinity(); // of the narrowest gap across the pixel, mm
        z32s height = 0;
    };
    using Fill = void (Shadows::*)(const Line& line, z64s begin, z64s end);

    bool hasGaps() const {
        return std::find(mask_.data, mask_.data + mask_.count(), 0) != mask_.data + mask_.count();
    }

    zResult forEachGap(Fill fill) {
        const z64f diagonal = std::hypot(scale_.x, scale_.y);
        TRY(runInBands(queue_, mask_.count(), [&](z64s i) {
            if (mask_.data[i] == 0) fillings_[i] = Filling{};
        }));
        for (const Way& way :
             {Way{1, 0, scale_.x}, Way{0, 1, scale_.y}, Way{1, 1, diagonal}, Way{-1, 1, diagonal}})
            TRY(runInBands(queue_, mask_.rows, [&](z64s y) {
                constexpr z64s block = 64; // most have no gap
                const z16s* const row = mask_.row(y);
                for (z64s x = 0, end = 0; x < mask_.columns; x = end) {
                    end = std::min(x + block, mask_.columns);
                    z16s gaps = 0;
                    for (z64s i = x; i < end; ++i) gaps |= row[i] == 0;
                    for (; gaps && x < end; ++x)
                        if (row[x] == 0) fillFrom(fill, way, y, x);
                }
            }));
        return runInBands(queue_, mask_.count(), [&](z64s i) {
            if (mask_.data[i] != 0 || fillings_[i].width == std::numeric_limits<z32f>::infinity()) return;
            mask_.data[i] = 1;
            heights_.data[i] = fillings_[i].height;
        });
    }
    // Only where a gap begins. So each pixel is filled once along each way.
    void fillFrom(Fill fill, const Way& way, z64s y, z64s x) {
        const z64s rows = mask_.rows, columns = mask_.columns, stride = way.y * columns + way.x,
                   pixel = y * columns + x,
                   before = way.x > 0   ? x
                            : way.x < 0 ? columns - 1 - x
                                        : rows,
                   begin = way.y > 0 ? std::min(y, before) : before;
        if (begin == 0 || mask_.data[pixel - stride] == 0) return;
        const z64s ahead = way.x > 0   ? columns - x
                           : way.x < 0 ? x + 1
                                       : rows,
                   count = begin + (way.y > 0 ? std::min(rows - y, ahead) : ahead);
        const Line line = {pixel - begin * stride, stride, count, way.pitch};
        z64s end = begin + 1;
        while (end < count && mask_.data[line.pixelAt(end)] == 0) ++end;
        if (end < count) (this->*fill)(line, begin, end);
    }

    void offer(z64s pixel, z64f width, z32s height) {
        if (Filling& filling = fillings_[pixel]; width < filling.width) filling = {z32f(width), height};
    }
    // Looks at the higher side of a gap. What is round up to there goes on in it; edges bend at once.
    RoundSide roundSideAt(const Line& line, z64s begin, z64s end) const {
        constexpr z64s longest = 8;
        constexpr z64f leastSine = 0.55, enough = 0.2, leastBend = 0.3; // of what it is farther away
        const bool falls = heights_.data[line.pixelAt(begin - 1)] > heights_.data[line.pixelAt(end)];
        const z64s edge = falls ? begin - 1 : end, away = falls ? -1 : 1;
        const auto isSeen = [&](z64s i) {
            return edge + i * away >= 0 && edge + i * away < line.count &&
                   mask_.data[line.pixelAt(edge + i * away)] != 0;
        };
        const auto heightAt = [&](z64s i) { return heights_.data[line.pixelAt(edge + i * away)] * scale_.z; };
        RoundSide side;
        z64s seen = 1;
        for (z64s span = 2; span <= longest; ++span) { // until the slope differs by more than noise
            while (seen <= 3 * span && isSeen(seen)) ++seen;
            if (seen <= 3 * span) break;
            const z64f length = z64f(span) * line.pitch;
            const auto sineOf = [&](z64s i) {
                const z64f rise = heightAt((i + 1) * span) - heightAt(i * span);
                return rise / std::hypot(rise, length);
            };
            const z64f near = sineOf(0), middle = sineOf(1), far = sineOf(2), bend = (near - far) / 2,
                       sine = std::min(near + bend / 2, 1.0);
            if (span == 2 && near < leastSine - 0.1) return {}; // what is steep lies farther away
            const bool isRound = sine >= leastSine && bend > 0 &&
                                 near - middle >= leastBend * (middle - far) &&
                                 middle - far >= leastBend * (near - middle);
            side = isRound ? RoundSide{sine, length / bend, heightAt(0)} : RoundSide{};
            if (2 * bend > enough) break;
        }
        return side.reach() < (1.4 * z64f(end - begin) + 1.5) * line.pitch ? side : RoundSide{};
    }
    // Takes that off the gap.
    bool fillRound(const Line& line, z64s& begin, z64s& end, z64f width) {
        const z32s before = heights_.data[line.pixelAt(begin - 1)], behind = heights_.data[line.pixelAt(end)];
        const RoundSide side = roundSideAt(line, begin, end);
        const z64s count = std::min(z64s(side.reach() / line.pitch), end - begin);
        for (z64s i = 1; i <= count; ++i) {
            const z32s height = toInt32(side.heightAt(z64f(i) * line.pitch) / scale_.z);
            offer(line.pixelAt(before > behind ? begin++ : --end), width,
                  std::max(height, std::min(before, behind)));
        }
        return count > 0;
    }
    // Single pixels have the height of their neighbours, when these have one.
    void fillNarrow(const Line& line, z64s begin, z64s end) {
        const z32s before = heights_.data[line.pixelAt(begin - 1)], behind = heights_.data[line.pixelAt(end)];
        const bool isEdge = std::abs(z64f(before) - behind) * scale_.z > 2 * scale_.x;
        if (end - begin > (isEdge ? narrow : 1)) return;
        const z64f width = isEdge ? z64f(end - begin) * line.pitch : 0;
        const bool isRound = isEdge && fillRound(line, begin, end, width);
        const z64s half = isRound ? 0 : end - begin;
        const z64s middle = before < behind ? end - half / 2 : begin + half / 2;
        for (z64s i = begin; i < end; ++i) offer(line.pixelAt(i), width, i < middle ? before : behind);
    }
    // Shadows fall to one side. Gaps on all sides are flanks, too steep to be seen.
    bool hasFlanks() const {
        const auto areAlike = [](z64s a, z64s b) { return 2 * std::min(a, b) > std::max(a, b); };
        return areAlike(falls_[0], falls_[1]) && areAlike(falls_[2], falls_[3]);
    }
    bool isSide(z32s first, z32s last, z64f width) const {
        constexpr z64f longestShadow = 2; // for each mm that what casts it is high
        const z64f drop = std::abs(z64f(first) - last) * scale_.z;
        return drop > 2 * scale_.x && width <= longestShadow * drop;
    }
    void countFall(const Line& line, z64s begin, z64s end) {
        const z32s before = heights_.data[line.pixelAt(begin - 1)], behind = heights_.data[line.pixelAt(end)];
        const bool isRow = line.stride == 1, isColumn = line.stride == mask_.columns;
        if ((isRow || isColumn) && isSide(before, behind, z64f(end - begin) * line.pitch))
            ++falls_[2 * isRow + (before < behind)];
    }
    void fillWide(const Line& line, z64s begin, z64s end) {
        const z64s first = line.pixelAt(begin - 1), last = line.pixelAt(end);
        const z32s before = heights_.data[first], behind = heights_.data[last];
        const z64f width = z64f(end - begin) * line.pitch;
        if (!isSide(before, behind, width)) return;
        const bool isFlank = !fillRound(line, begin, end, width) && hasFlanks();
        if (!isFlank && std::min(before, behind) >= lowest_ && areaOf_.data[first] != areaOf_.data[last])
            return;
        for (z64s i = begin; i < end; ++i) {
            const z64f share = z64f(i - begin + 1) / z64f(end - begin + 1);
            offer(line.pixelAt(i), width,
                  isFlank ? toInt32(before + share * (z64f(behind) - before)) : std::min(before, behind));
        }
    }

    RvoJobQueue* queue_;
    const Map<z32s>& heights_;
    const Map<z16s>& mask_;
    z32s lowest_;
    const zPoint3d64f& scale_;
    Map<z32s> areaOf_; // what is seen of one part
    Buffer<Filling> fillings_;
    std::atomic<z64s> falls_[4] = {}; // gaps with a higher first or last end, along columns and rows
};

}

zResult fillShadows(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, z32s lowest,
                    const zPoint3d64f& scale) {
    return Shadows(queue, heights, mask, lowest, scale).fill();
}
