// A spark plug's shell and its nose have a round gap between them that goes deeper than the roof around the
// plug. Nothing that lies in a chamber makes the roof deeper: through nuts and rings it is seen at its own
// height.
#include "VolumeGeometry/Chamber/CoarseGrid.x.h"

namespace {

// mm from the electrode.
constexpr z64f nose = 1, shell = 5, roofBegin = 6, roofEnd = 9, plug = 8.5;

class PitSearch {
public:
    zResult run(Map<z32s> heights, Map<z8u> parts, z64f width, z64f millimetre) {
        constexpr z64f finest = 75;
        if (!grid_.surround(parts, finest)) return 1;
        cell_ = z64f(grid_.block) * width / millimetre;
        least_ = leastDepth * millimetre;
        TRY(grid_.meansOf(heights, {}, heights_));
        Buffer<z8u> states;
        Buffer<z64s> pits;
        TRY(grid_.middlesOf(parts, states));
        const z64s margin = toInt64(roofEnd / cell_) + 1;
        for (z64s y = margin; y < grid_.rows - margin; ++y)
            for (z64s x = margin; x < grid_.columns - margin; ++x) {
                const z64s i = y * grid_.columns + x;
                if (states[i] == inChamber && isPit(y, x)) TRY(pits.append(i));
            }
        const z64s reach = toInt64(plug / cell_);
        for (const z64s pit : pits)
            for (z64s down = -reach; down <= reach; ++down)
                for (z64s right = -reach; right <= reach; ++right) {
                    const z64s i = pit + down * grid_.columns + right;
                    if (down * down + right * right <= reach * reach && i >= 0 && i < states.size() &&
                        states[i] == inChamber)
                        grid_.mark(i, onPlug, parts);
                }
        return 1;
    }

private:
    static constexpr z64f leastDepth = 1; // mm

    // Whether it goes down in all directions, but for that of the electrode over the nose, and up again.
    bool isPit(z64s y, z64s x) const {
        constexpr z32s axes = 8, fewest = 14;
        const z64f middle = heights_[y * grid_.columns + x];
        z32s deep = 0;
        for (z32s axis = 0; axis < axes; ++axis) {
            const z64f angle = axis * std::numbers::pi / axes, c = std::cos(angle), s = std::sin(angle);
            const auto heightAt = [&](z64f far) {
                return z64f(heights_[(y + std::lround(far * s)) * grid_.columns + x + std::lround(far * c)]);
            };
            z64f before = 0, behind = 0, count = 0;
            for (z64f far = roofBegin / cell_; far < roofEnd / cell_; far += 1)
                before += heightAt(-far), behind += heightAt(far), count += 1;
            const z64f roof = (before + behind) / (2 * count),
                       slope = (behind - before) / count * cell_ / (roofBegin + roofEnd);
            for (const z64f side : {-1., 1.}) {
                z64f depth = 0;
                for (z64f far = nose / cell_; far < shell / cell_; far += 1) {
                    const z64f height = heightAt(side * far) - slope * side * far;
                    depth = std::max(depth, std::min(roof, middle) - height);
                }
                deep += depth > least_;
            }
        }
        return deep >= fewest;
    }

    CoarseGrid grid_;
    z64f cell_ = 1;  // mm
    z64f least_ = 0; // heights
    Buffer<z32s> heights_;
};

}

zResult markPlugs(Map<z32s> heights, Map<z8u> parts, z64f width, z64f millimetre) {
    PitSearch search;
    return search.run(heights, parts, width, millimetre);
}
