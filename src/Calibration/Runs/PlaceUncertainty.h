// How uncertain it is where sensors see a body, after a PoseFit has placed both.
//
// Neighbouring points often miss their surfaces alike, by a sensor's own bend or by patchy noise. Then they
// count as one: the standard deviations of the fit, which suppose that each errs by itself, grow.
#pragma once

#include "Utilities/PoseFit.h"

#include <cmath>
#include <functional>

class AlikeMisses {
public:
    zResult start() { return sums_.allocate(sizes * cells); }
    // `view` is the scan; x and y, in mm, are the point's place in it.
    void add(z64s view, z64f x, z64f y, z64f miss) {
        z64f size = smallest;
        for (z64s s = 0; s < sizes; ++s, size *= 2) {
            const auto part = [=](z64f place) { return z64u(z64s(std::floor(place / size))); };
            // Far cells may share a sum: they don't miss alike.
            const z64u cell = part(x) * 73856093 ^ part(y) * 19349663 ^ z64u(view) * 83492791;
            sums_[s * cells + z64s(cell % cells)] += miss;
        }
        squares_ += miss * miss;
    }
    // By which standard deviations grow: 1 when all err by themselves.
    z64f factor() const {
        z64f most = squares_;
        for (z64s s = 0; s < sizes; ++s) {
            z64f sum = 0;
            for (z64s i = s * cells; i < (s + 1) * cells; ++i) sum += sums_[i] * sums_[i];
            most = std::max(most, sum);
        }
        return squares_ > 0 ? std::sqrt(most / squares_) : 1;
    }

private:
    static constexpr z64s sizes = 5, cells = 16381;
    static constexpr z64f smallest = 1; // mm
    Buffer<z64f> sums_;
    z64f squares_ = 0;
};

// How far off, in mm, the outermost points that a sensor sees may be from where another one sees them, for
// the most uncertain sensor. `place` and `missOf` are those of the fit.
template <class Place, class MissOf>
zResult findPlaceUncertainty(const PoseFit& fit, const Place& place, const MissOf& missOf, z64f& worst) {
    constexpr z64f h = 1e-4, chance = 3; // standard deviations of one sensor: two of the difference
    AlikeMisses alike;
    TRY(alike.start());
    z64f largest = 0;
    for (const PointGroup& group : fit.groups) {
        const RvoTransform3D toBody = place(group, fit.values);
        const BodyPoint* ends[4] = {};
        for (const BodyPoint& point : group.points) {
            if (point.surface < 0) continue;
            const auto& [x, y, z] = point.place;
            Miss misses[3];
            const z32s numbers = missOf(point, pointToOuter(toBody, toDouble(point.place)), misses);
            for (z32s n = 0; n < numbers; ++n) alike.add(3 * group.sensor + n, x, y, misses[n].distance);
            if (!ends[0]) std::fill_n(ends, 4, &point);
            if (x < ends[0]->place.x) ends[0] = &point;
            if (x > ends[1]->place.x) ends[1] = &point;
            if (y < ends[2]->place.y) ends[2] = &point;
            if (y > ends[3]->place.y) ends[3] = &point;
        }
        if (!ends[0]) continue;
        zPoint3d64f slopes[4][PoseFit::mostUnknowns] = {};
        z64f moved[PoseFit::mostUnknowns];
        std::copy_n(fit.values, fit.count, moved);
        for (const Unknowns range : group.movedBy)
            for (z32s i = range.first; i < range.first + range.count; ++i) {
                moved[i] = fit.values[i] + h;
                const RvoTransform3D ahead = place(group, moved);
                moved[i] = fit.values[i];
                for (z32s e = 0; e < 4; ++e) {
                    const zPoint3d64f at = toDouble(ends[e]->place);
                    slopes[e][i] = 1 / h * (pointToOuter(ahead, at) - pointToOuter(toBody, at));
                }
            }
        for (const auto& ofEnd : slopes) {
            z64f square = 0;
            for (z64f zPoint3d64f::*axis : {&zPoint3d64f::x, &zPoint3d64f::y, &zPoint3d64f::z}) {
                z64f along[PoseFit::mostUnknowns];
                for (z32s i = 0; i < fit.count; ++i) along[i] = ofEnd[i].*axis;
                square += fit.varianceOf(along);
            }
            largest = std::max(largest, square);
        }
    }
    worst = chance * std::sqrt(largest) * alike.factor();
    return 1;
}
