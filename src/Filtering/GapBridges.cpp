// A gap is bridged along its row and its column by straight lines between the heights at both ends. Where
// both lead to a pixel, the shorter and the flatter one count more.
#include "Filtering/GapBridges.h"

#include "Filtering/RawHeights.h"

#include <algorithm>

namespace {

constexpr z64f steepest = 1.7; // 60 degrees: beyond it, the ends of a gap belong to two surfaces

struct FilledPixel {
    z64s pixel;
    z32s height;
};

// From the last pixel with data before a place to the first one behind it.
struct Bridge {
    z64s before = 0, behind = 0; // pixels away; 0 when there is none near enough
    bool isStep = false;
    z64f height = 0, rise = 0;

    bool isComplete() const { return before > 0 && behind > 0; }
};

class GapBridges {
public:
    GapBridges(const Map<z32s>& heights, const Map<z16s>& mask, zPoint3d64f scale, z64s width)
        : heights_(heights), mask_(mask), scale_(scale), width_(width) {}

    zResult fillRow(z64s y, Buffer<FilledPixel>& filled) const {
        const z16s* const marks = mask_.row(y);
        for (z64s x = 0; x < mask_.columns; ++x) {
            if (marks[x] > 0) continue;
            const Bridge along = bridgeAt(y, x, false), across = bridgeAt(y, x, true);
            // Beside a wall the surface goes on along it.
            const bool usesAlong = leads(along, across, y, x, true),
                       usesAcross = leads(across, along, y, x, false);
            if (!usesAlong && !usesAcross) continue;
            const z64f a = usesAlong ? weightOf(along) : 0, b = usesAcross ? weightOf(across) : 0;
            TRY(filled.append(
                {y * mask_.columns + x, roundHeight((a * along.height + b * across.height) / (a + b))}));
        }
        return 1;
    }

private:
    Bridge bridgeAt(z64s y, z64s x, bool isDown) const {
        const z64s stride = isDown ? mask_.columns : 1, place = isDown ? y : x,
                   count = isDown ? mask_.rows : mask_.columns, i = y * mask_.columns + x;
        const z16s* const mark = &mask_.data[i];
        Bridge bridge;
        for (z64s n = 1; n <= std::min(width_, place) && bridge.before == 0; ++n)
            if (mark[-n * stride] > 0) bridge.before = n;
        if (bridge.before == 0) return bridge;
        for (z64s n = 1; n <= std::min(width_ + 1 - bridge.before, count - 1 - place) && bridge.behind == 0;
             ++n)
            if (mark[n * stride] > 0) bridge.behind = n;
        if (bridge.behind == 0) return bridge;
        const z64f from = heights_.data[i - bridge.before * stride],
                   to = heights_.data[i + bridge.behind * stride],
                   length = z64f(bridge.before + bridge.behind);
        bridge.isStep = std::abs(to - from) > steepest * length * (isDown ? scale_.y : scale_.x) / scale_.z;
        bridge.rise = to - from;
        bridge.height = from + (to - from) * z64f(bridge.before) / length;
        return bridge;
    }
    // Beside an edge, the bridge that rises less leads along it.
    z64f weightOf(const Bridge& bridge) const {
        return 1 / (z64f(bridge.before + bridge.behind - 1) * (1 + bridge.rise * bridge.rise));
    }
    // Whether a bridge tells the height. Where there is none the other way, a row may end in the cap of a
    // bore.
    bool leads(const Bridge& bridge, const Bridge& other, z64s y, z64s x, bool isAlong) const {
        if (!bridge.isComplete() || bridge.isStep) return false;
        return other.isComplete() || !isCap(y, x, isAlong);
    }
    // Whether the gap gets wider than it may be, some pixels away.
    bool isCap(z64s y, z64s x, bool isAlong) const {
        for (const z64s side : {-1, 1}) {
            z64s v = y, u = x;
            for (z64s n = 0; n < width_; ++n) {
                const z64s nextV = v + (isAlong ? side : 0), nextU = u + (isAlong ? 0 : side);
                if (nextV < 0 || nextV >= mask_.rows || nextU < 0 || nextU >= mask_.columns ||
                    mask_.at(nextV, nextU) > 0)
                    break;
                v = nextV, u = nextU;
            }
            if (!bridgeAt(v, u, !isAlong).isComplete()) return true;
        }
        return false;
    }

    const Map<z32s>& heights_;
    const Map<z16s>& mask_;
    zPoint3d64f scale_;
    z64s width_;
};

}

zResult bridgeGaps(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, zPoint3d64f scale,
                   z64s width) {
    constexpr z64s bands = 64, widest = 100;
    const GapBridges bridges(heights, mask, scale, std::clamp<z64s>(width, 0, widest));
    Buffer<FilledPixel> filled[bands]; // all are found before the first one is filled
    TRY(runInBands(queue, bands, [&](z64s begin, z64s end) -> zResult {
        for (z64s y = begin * mask.rows / bands; y < end * mask.rows / bands; ++y)
            TRY(bridges.fillRow(y, filled[begin]));
        return 1;
    }));
    for (const Buffer<FilledPixel>& pixels : filled)
        for (const auto& [pixel, height] : pixels) {
            heights.data[pixel] = height;
            mask.data[pixel] = 1;
        }
    return 1;
}
