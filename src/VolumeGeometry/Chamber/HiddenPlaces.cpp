// What a gap hides is judged along lines across it. Where the surfaces on both sides, when they go on as they
// were, meet within the gap, it hides a corner or a bend. Where they don't, it hides a wall that may stand
// anywhere between them. Of all lines through a cell the two that tell most count: a spot on a wall is known
// from the wall beside it, the shadow along a wall isn't.
#include "VolumeGeometry/Chamber/HiddenPlaces.x.h"

#include "Platform/Numbers.h"
#include "Utilities/Maps/ConnectedAreas.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

// The surface beside a gap: its height where the gap begins, and how it rises from there into the gap.
struct Side {
    z64f height = 0, slope = 0;
    bool hasSlope = false;
};

// How far `mean`, the mean height that a gap was given, may be off. `length` leads from one side to the
// other.
z64f doubtBetween(const Side& a, const Side& b, z64f length, z64f mean) {
    const z64f rise = b.height - a.height, anywhere = std::abs(rise) / 2;
    const z64f miss = mean - (a.height + b.height) / 2; // of a straight line
    if (!a.hasSlope || !b.hasSlope) return std::abs(miss) + anywhere;
    const z64f meeting = (rise + b.slope * length) / (a.slope + b.slope);
    if (meeting > 0 && meeting < length) return std::abs(miss - (a.slope - rise / length) * meeting / 2);
    const z64f misses = std::max(std::abs(rise - a.slope * length), std::abs(rise + b.slope * length));
    return std::abs(miss) + std::min(misses / 2, anywhere);
}

class HiddenPlaces {
public:
    HiddenPlaces(Map<z32s> heights, Map<z8u> known) : heights_(heights), known_(known) {}

    zResult run() {
        TRY(doubts_.allocate(heights_.count()));
        std::fill(doubts_.begin(), doubts_.end(), Doubt());
        for (const auto& [down, right] :
             {std::pair(0, 1), std::pair(1, 0), std::pair(1, 1), std::pair(1, -1)})
            for (z64s y = 0; y < heights_.rows; ++y)
                for (z64s x = 0; x < heights_.columns; ++x)
                    if (!known_.at(y, x) && isSeen(y - down, x - right)) doubtGap(y, x, down, right);
        return 1;
    }

    z64f doubtAt(z64s i) const {
        const auto [least, next] = doubts_[i];
        return next < unjudged ? (z64f(least) + next) / 2 : least < unjudged ? least : 0;
    }

private:
    static constexpr z32f unjudged = std::numeric_limits<z32f>::max();
    struct Doubt { // of a hidden cell's height, along two lines
        z32f least = unjudged, next = unjudged;
    };

    bool isSeen(z64s y, z64s x) const {
        return y >= 0 && y < heights_.rows && x >= 0 && x < heights_.columns && known_.at(y, x);
    }
    Side sideAt(z64s y, z64s x, z64s down, z64s right) const { // down, right: into the gap
        constexpr z64s farthest = 5, nearest = 2;
        Side side = {z64f(heights_.at(y, x))};
        for (z64s far = farthest; far >= nearest && !side.hasSlope; --far)
            if (isSeen(y - far * down, x - far * right)) {
                side.slope = (side.height - heights_.at(y - far * down, x - far * right)) / z64f(far);
                side.hasSlope = true;
            }
        return side;
    }
    void doubtGap(z64s y, z64s x, z64s down, z64s right) {
        z64s length = 0;
        const auto isOnMap = [&] {
            const z64s row = y + length * down, column = x + length * right;
            return row < heights_.rows && column >= 0 && column < heights_.columns;
        };
        z64f sum = 0;
        for (; isOnMap() && !known_.at(y + length * down, x + length * right); ++length)
            sum += heights_.at(y + length * down, x + length * right);
        if (!isOnMap()) return;
        const Side before = sideAt(y - down, x - right, down, right),
                   behind = sideAt(y + length * down, x + length * right, -down, -right);
        const z32f doubt = z32f(doubtBetween(before, behind, z64f(length + 1), sum / z64f(length)));
        for (z64s i = 0; i < length; ++i) {
            Doubt& own = doubts_[(y + i * down) * heights_.columns + x + i * right];
            own.next = std::min(own.next, std::max(own.least, doubt));
            own.least = std::min(own.least, doubt);
        }
    }

    const Map<z32s> heights_;
    const Map<z8u> known_;
    Buffer<Doubt> doubts_;
};

}

// Gaps that lie apart are wrong independently of each other.
zResult measureHiddenPlaces(Map<z32s> heights, Map<z8u> known, const Buffer<z8u>& isInside, z64f& volume) {
    HiddenPlaces places(heights, known);
    ConnectedAreas gaps;
    Buffer<z64f> doubts;
    TRY(places.run());
    TRY(gaps.find(heights.rows, heights.columns,
                  [&](z64s y, z64s x) { return !known.at(y, x) && isInside[y * heights.columns + x]; }));
    TRY(doubts.allocate(gaps.count()));
    gaps.forEachStretch(0, heights.rows, [&](z64s y, z64s begin, z64s end, z64s gap) {
        for (z64s x = begin; x < end; ++x) doubts[gap] += places.doubtAt(y * heights.columns + x);
    });
    z64f squares = 0;
    for (const z64f doubt : doubts) squares += doubt * doubt;
    volume = std::sqrt(squares);
    return 1;
}
