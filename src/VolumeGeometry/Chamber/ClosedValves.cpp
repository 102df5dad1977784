// Each step in the roof votes for the places that lie along its slope, to both sides, as far away as valves
// are large: the votes of those around a valve meet in its middle.
#include "VolumeGeometry/Chamber/ClosedValves.x.h"

#include "Platform/Numbers.h"
#include "VolumeGeometry/Chamber/ForeignThings.x.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr z64f smallest = 0.25, largest = 0.6; // a valve, in radii of the chamber

class ValveSearch {
public:
    ValveSearch(Map<z32s> heights, Map<z8u> parts, z64f radius, z64f least)
        : heights_(heights), parts_(parts), radius_(radius), least_(least) {}

    zResult run(Buffer<FittedRound<2>>& valves) {
        constexpr z32s mostTries = 20;
        TRY(findSteps());
        TRY(votes_.allocate(heights_.count()));
        std::fill(votes_.begin(), votes_.end(), 0);
        for (const Step& step : steps_) vote(step, 1);
        for (z32s tries = 0; tries < mostTries; ++tries) {
            const z64s best = std::max_element(votes_.begin(), votes_.end()) - votes_.begin();
            FittedRound<2> valve;
            const bool isOnPlug = parts_.data[best] != inChamber;
            if (isOnPlug || !fit({z64f(best % heights_.columns), z64f(best / heights_.columns)}, valve)) {
                clearAround(best);
                continue;
            }
            for (Step& step : steps_)
                if (!step.isUsed &&
                    std::hypot(step.x - valve.centre[0], step.y - valve.centre[1]) < valve.radius + beside)
                    step.isUsed = true, vote(step, -1);
            clearAround(best);
            TRY(valves.append(valve));
        }
        return 1;
    }

private:
    static constexpr z64f beside = 2; // cells, within which steps belong to a circle
    struct Step {
        z64f x, y, right, down; // where, and which way it goes up
        z64f size;              // in least ones; high walls count no more than valves
        bool isUsed = false;
    };

    // How much more the roof rises at a cell than on both sides of it; nothing beside walls, whose feet are
    // round, too.
    z64f riseAlong(z64s i, z64s next) const {
        constexpr z64f wall = 12; // steps
        const auto rise = [&](z64s at) { return z64f(heights_.data[at + next]) - heights_.data[at - next]; };
        const z64f before = rise(i - 3 * next), behind = rise(i + 3 * next);
        return std::max(std::abs(before), std::abs(behind)) > wall * least_ ? 0
                                                                            : rise(i) - (before + behind) / 2;
    }
    zResult findSteps() {
        constexpr z64s margin = 4;
        constexpr z64f highest = 4;
        for (z64s y = margin; y < heights_.rows - margin; ++y)
            for (z64s x = margin; x < heights_.columns - margin; ++x) {
                const z64s i = y * heights_.columns + x;
                if (parts_.data[i] != inChamber) continue;
                const z64f right = riseAlong(i, 1), down = riseAlong(i, heights_.columns),
                           size = std::hypot(right, down);
                if (size > least_)
                    TRY(steps_.append(
                        {z64f(x), z64f(y), right / size, down / size, std::min(size / least_, highest)}));
            }
        return 1;
    }
    void vote(const Step& step, z32s votes) {
        for (const z64f side : {-1., 1.})
            for (z64f far = smallest * radius_; far < largest * radius_; far += 1) {
                const z64s x = std::lround(step.x + side * far * step.right),
                           y = std::lround(step.y + side * far * step.down);
                if (x < 1 || y < 1 || x >= heights_.columns - 1 || y >= heights_.rows - 1) break;
                for (z64s row = y - 1; row <= y + 1; ++row)
                    for (z64s column = x - 1; column <= x + 1; ++column)
                        votes_[row * heights_.columns + column] += votes;
            }
    }
    void clearAround(z64s cell) {
        constexpr z64s reach = 3;
        const z64s y = cell / heights_.columns, x = cell % heights_.columns;
        for (z64s row = std::max<z64s>(y - reach, 0); row <= std::min(y + reach, heights_.rows - 1); ++row)
            for (z64s column = std::max<z64s>(x - reach, 0);
                 column <= std::min(x + reach, heights_.columns - 1); ++column)
                votes_[row * heights_.columns + column] = std::numeric_limits<z32s>::min() / 2;
    }
    // The largest circle around a place that most of the roof beyond it lies below, or above.
    bool fit(zPoint64f middle, FittedRound<2>& valve) const {
        constexpr z32s parts = 48, mostSizes = 64;
        constexpr z64f leastSeen = 0.5, straight = 0.9; // of the circle; cosine
        const z64f first = smallest * radius_;
        z64f rises[mostSizes][parts] = {}; // outwards, by radius and angle
        const auto forEachStep = [&](auto&& use) {
            for (const Step& step : steps_) {
                const z64f x = step.x - middle.x, y = step.y - middle.y, far = std::hypot(x, y),
                           outwards = x * step.right + y * step.down;
                if (!step.isUsed && std::abs(outwards) > straight * far)
                    use(step, far, std::atan2(y, x), outwards > 0 ? step.size : -step.size);
            }
        };
        forEachStep([&](const Step&, z64f far, z64f angle, z64f rise) {
            const z64s size = std::lround(far - first),
                       part = z64s((angle / std::numbers::pi + 1) / 2 * parts) % parts;
            for (z64s near = std::max<z64s>(size - 1, 0); near <= std::min<z64s>(size + 1, mostSizes - 1);
                 ++near)
                rises[near][part] += rise;
        });
        const auto seen = [&](z64s size) { // parts of the circle
            const z64f cells = 2 * std::numbers::pi * (first + z64f(size)) / parts;
            z32s higher = 0, lower = 0;
            for (const z64f rise : rises[size]) higher += rise > cells, lower += rise < -cells;
            return std::max(higher, lower);
        };
        z64s size = std::min<z64s>(toInt64((largest - smallest) * radius_), mostSizes - 1);
        while (size >= 0 && seen(size) < leastSeen * parts) --size;
        if (size < 0) return false;
        while (size > 0 && seen(size - 1) > seen(size)) --size;
        RoundSums<2> sums;
        forEachStep([&](const Step& step, z64f far, z64f, z64f) {
            if (std::abs(far - first - z64f(size)) < beside) sums.add({step.x, step.y});
        });
        const z64f* const centre = valve.centre;
        return sums.solve(&valve) && valve.radius > first && valve.radius < largest * radius_ &&
               std::hypot(centre[0] - middle.x, centre[1] - middle.y) < beside;
    }

    const Map<z32s> heights_;
    const Map<z8u> parts_;
    const z64f radius_, least_;
    Buffer<Step> steps_;
    Buffer<z32s> votes_;
};

}

zResult findClosedValves(Map<z32s> heights, Map<z8u> parts, z64f radius, z64f least,
                         Buffer<FittedRound<2>>& valves) {
    constexpr z64f alike = 0.77, apart = 0.85; // radii; sum of radii
    Buffer<FittedRound<2>> found;
    TRY(ValveSearch(heights, parts, radius, least).run(found));
    z64f most = 0;
    for (const FittedRound<2>& valve : found) most = std::max(most, valve.radius);
    valves.clear();
    for (FittedRound<2> valve : found) {
        valve.centre[0] -= z64f(heights.columns / 2), valve.centre[1] -= z64f(heights.rows / 2);
        bool isNew = valve.radius > alike * most;
        for (const FittedRound<2>& other : valves)
            isNew =
                isNew && std::hypot(valve.centre[0] - other.centre[0], valve.centre[1] - other.centre[1]) >
                             apart * (valve.radius + other.radius);
        if (isNew) TRY(valves.append(valve));
    }
    if (valves.size() == 1) valves.clear(); // no chamber has a single one
    return 1;
}
