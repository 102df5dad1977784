// The crown of a piston that was scanned alone ends at a circle. Pockets for valves may run out through it,
// and a table below it isn't a chamber.
#include "VolumeGeometry/Chamber/RvoVolumeCheckAlign.x.h"

#include "Utilities/NormalEquations.h"
#include "Utilities/RoundFit.h"

#include <algorithm>
#include <numbers>

namespace {

// Finds the round edge of a piston's deck and turns all beyond it into deck without points, so
// that later steps meet no table there. The farthest deck point in each direction from the middle
// feeds a circle fit, and a linear map from pixels to deck places then tells which pixels lie
// outside, even where the scan has no point. Until every check has passed, only the crown is
// touched, and it is left empty.
constexpr z32s directions = 180;

// Where each pixel of a scan lies on the deck, also those without a point.
class PixelPlaces {
public:
    // Fits x and y of the deck points, each as a constant plus a share per column and per row, by
    // least squares.
    explicit PixelPlaces(const RvoVolumeCheckAlign& align) : columns_(align.points().columns) {
        LinearFit<3> fits[2];
        forEachDeckPoint(align, [&](z64s i, const zPoint3d32s& p) {
            const z64f terms[] = {1, z64f(i % columns_), z64f(i / columns_)};
            fits[0].add(&terms[0], p.x), fits[1].add(&terms[0], p.y);
        });
        for (z32s axis = 0; axis < 2; ++axis) fits[axis].solve(terms_[axis], 1e-12);
    }
    zPoint64f operator()(z64s i) const {
        const auto at = [&](const z64f(&terms)[3]) {
            return terms[0] + terms[1] * z64f(i % columns_) + terms[2] * z64f(i / columns_);
        };
        return {at(terms_[0]), at(terms_[1])};
    }
    static void forEachDeckPoint(const RvoVolumeCheckAlign& align, auto&& visit) {
        // In the points' own units, as z is compared unscaled.
        const z64f highest = deckReach / align.RangeScale;
        for (z64s i = 0; i < align.points().count(); ++i)
            if (align.states().data[i] & RvoChamberPoint_OnDeck && align.points().data[i].z < highest)
                visit(i, align.points().data[i]);
    }

private:
    z64s columns_;
    // By axis: the constant, then the change per column and per row.
    z64f terms_[2][3] = {};
};

// The circle that the deck's farthest points lie on, as far as no pocket cuts them off.
bool fitEdge(const zPoint64f (&edge)[directions], z64f slack, FittedRound<2>& circle) {
    constexpr z64f leastShare = 0.4;
    constexpr z32s rounds = 8;
    const auto missOf = [&](const zPoint64f& p) {
        return std::hypot(p.x - circle.centre[0], p.y - circle.centre[1]) - circle.radius;
    };
    // Starts at 256 times the slack and ends at the slack itself in round 8. Wide rounds let the
    // circle move before far points lose their say.
    z64f width = slack * (1 << rounds);
    for (z32s round = 0; round <= rounds; ++round, width /= 2) {
        RoundSums<2> sums;
        for (const zPoint64f& p : edge) {
            // Round 0 has no circle yet, so all weigh 1. Later a point one width off weighs 1/4,
            // one three widths off 1/100.
            const z64f share = round > 0 ? missOf(p) / width : 0, likeness = 1 / (1 + share * share);
            sums.add({p.x, p.y}, likeness * likeness);
        }
        if (!sums.solve(&circle)) return false;
    }
    // More than 72 of the 180 directions must fit. Misses inwards are allowed, as pockets cause
    // them and directions without a point stay at the middle; one point too far outside refuses
    // the circle.
    return std::count_if(std::begin(edge), std::end(edge),
                         [&](const zPoint64f& p) { return std::abs(missOf(p)) < slack; }) >
               leastShare * directions &&
           std::none_of(std::begin(edge), std::end(edge),
                        [&](const zPoint64f& p) { return missOf(p) > 2 * slack; });
}

}

void closeCrown(RvoVolumeCheckAlign& align, Map<z8u> levels) {
    constexpr z64f even = 0.4;                   // mm, of the edge
    constexpr z64f deepest = 6, mostDeep = 0.02; // mm: of a pocket's mouth; of the edge. Chambers are deeper.
    const z64f slack = even / align.RangeScale + align.spacing / 2;
    align.crown = {};
    if (align.isHead) return;
    zPoint64f low = {HUGE_VAL, HUGE_VAL}, high = {-HUGE_VAL, -HUGE_VAL}, edge[directions] = {};
    PixelPlaces::forEachDeckPoint(align, [&](z64s, const zPoint3d32s& p) {
        low = {std::min<z64f>(low.x, p.x), std::min<z64f>(low.y, p.y)};
        high = {std::max<z64f>(high.x, p.x), std::max<z64f>(high.y, p.y)};
    });
    const zPoint64f middle = {(low.x + high.x) / 2, (low.y + high.y) / 2};
    z64f farthest[directions] = {};
    PixelPlaces::forEachDeckPoint(align, [&](z64s, const zPoint3d32s& p) {
        const z64f x = p.x - middle.x, y = p.y - middle.y, far = std::hypot(x, y);
        // Two degrees each: angle 0 gives 90. An angle of pi gives 180, which the remainder wraps
        // to 0.
        const z64s direction =
            toInt64((std::atan2(y, x) / std::numbers::pi + 1) / 2 * directions) % directions;
        if (far > farthest[direction]) farthest[direction] = far, edge[direction] = {x, y};
    });
    FittedRound<2> circle;
    if (!fitEdge(edge, slack, circle)) return;
    // The fit was relative to the middle.
    circle.centre[0] += middle.x, circle.centre[1] += middle.y;
    // One spacing inwards, so that the ragged rim itself counts as beyond.
    const z64f radius = circle.radius - align.spacing;
    const PixelPlaces places(align);
    const auto beyondEdge = [&](z64s i) {
        const zPoint64f p = places(i);
        return std::hypot(p.x - circle.centre[0], p.y - circle.centre[1]) - radius;
    };
    z64f mouth = 0, deep = 0, beyond = 0, higher = 0; // `higher`: then it is the floor of a bowl
    for (z64s i = 0; i < levels.count(); ++i) {
        const z64f far = beyondEdge(i);
        beyond += far > 0;
        higher +=
            far > 0 && align.states().data[i] && align.points().data[i].z * align.RangeScale > deckReach;
        // Leaves a ring two spacings wide just inside the edge, where there are points.
        if (far > 0 || far < -2 * align.spacing || !align.states().data[i]) continue;
        mouth += 1, deep += align.points().data[i].z * align.RangeScale < -deepest;
    }
    // With 1000 points in the ring, 21 deep ones refuse the circle, 20 don't.
    if (deep > mostDeep * mouth || beyond == 0 || higher > mouth) return;
    // Comes last, as the counts above need the states that are cleared here.
    for (z64s i = 0; i < levels.count(); ++i)
        if (beyondEdge(i) > 0) levels.data[i] = onDeck, align.states().data[i] = 0;
    align.crown = {circle.centre[0], circle.centre[1], radius};
}
