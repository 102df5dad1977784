// A step turns by a small vector w about the middle of the surface and shifts by t. A pair with the facet
// normal m asks for m (w x p + t) = m (q - p), p being seen from that middle. Turns are measured by the way
// of a point `size` away, so that all six unknowns are lengths.
#include "MeshData/SurfaceFit.x.h"

#include "Utilities/BandSums.h"
#include "Utilities/NormalEquations.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr z64f farAway = 1e30; // of points without a pair

struct Pair {
    zPoint3d64f point, normal; // on the facet
    z64f distance;             // along the normal; positive outside
};

class Fit {
public:
    Fit(RvoJobQueue* queue, const SurfaceIndex& surface, Buffer<SurfacePoint>& points,
        const SurfaceFitSettings& settings, RvoTransform3D& moved)
        : queue_(queue), surface_(surface), points_(points), settings_(settings), moved_(moved) {}

    zResult run(SurfaceFitResult& result) {
        const z64s all = points_.size();
        step_ = std::max<z64s>(all / std::max<z64s>(settings_.samples, 1), 1);
        TRY(distances_.allocate(all));
        middle_ = {};
        for (z64s i = 0; i < all; i += step_) middle_ += pointToOuter(moved_, toDouble(points_[i].point));
        middle_ = 1.0 / z64f((all + step_ - 1) / step_) * middle_;
        z64f limit = settings_.reach;
        for (result.rounds = 0; result.rounds < settings_.rounds; ++result.rounds) {
            TRY(findPairs(limit));
            const z64f noise = 5 * spread();
            const bool isNear = limit <= noise;
            const z64f way = improve(std::max(limit, noise), result);
            if (way < 0) return 1; // nothing to go by
            constexpr z64f nearer = 0.7, still = 1e-6;
            const bool isStill = way <= still * settings_.size;
            limit = isStill ? std::min(limit * nearer, noise) : limit * nearer;
            if (!isNear || !isStill) continue;
            if (step_ == 1) break;
            step_ = 1; // once more, with all points
        }
        result.isFitted = result.share > 0;
        return 1;
    }

private:
    // Pairs farther than the limit count, too, as long as the spread asks for them.
    zResult findPairs(z64f limit) {
        const z64f reach = std::max(limit, lastLimit_) * 1.5;
        return runInBands(queue_, (points_.size() + step_ - 1) / step_, [&](z64s begin, z64s end) -> zResult {
            for (z64s i = begin * step_; i < end * step_ && i < points_.size(); i += step_) {
                SurfacePoint& p = points_[i];
                const zPoint3d64f at = pointToOuter(moved_, toDouble(p.point));
                const zPoint3d64f normal = vectorToOuter(moved_, toDouble(p.normal));
                NearestPoint nearest;
                distances_[i] = {{}, {}, farAway};
                if (!surface_.find(at, normal, reach, p.place, &nearest)) continue;
                p.place = nearest.place;
                const z64f along = dot(at - nearest.point, nearest.normal);
                const z64f beside = std::sqrt(std::max(nearest.squaredDistance - along * along, 0.0));
                // Beyond an edge there is nothing across from the point.
                if (beside > std::abs(along) + 1e-3 * settings_.size) continue;
                distances_[i] = {nearest.point, nearest.normal, along};
            }
            return 1;
        });
    }

    // The standard deviation that the median of the distances tells.
    z64f spread() {
        sorted_.clear();
        for (z64s i = 0; i < points_.size(); i += step_)
            if (distances_[i].distance != farAway) sorted_.append(z32f(std::abs(distances_[i].distance)));
        if (sorted_.empty()) return 0;
        std::nth_element(sorted_.begin(), sorted_.begin() + sorted_.size() / 2, sorted_.end());
        return 1.4826 * sorted_[sorted_.size() / 2] + 1e-8 * settings_.size;
    }

    // Takes a step and returns its way, or a negative number.
    z64f improve(z64f limit, SurfaceFitResult& result) {
        lastLimit_ = limit;
        const z64f size = settings_.size;
        LinearFit<6> fit;
        const zResult status = sumInBands(
            queue_, (points_.size() + step_ - 1) / step_, fit, [&](z64s begin, z64s end, LinearFit<6>& band) {
                for (z64s i = begin * step_; i < end * step_ && i < points_.size(); i += step_) {
                    const Pair& pair = distances_[i];
                    if (std::abs(pair.distance) > limit) continue;
                    const zPoint3d64f arm = pointToOuter(moved_, toDouble(points_[i].point)) - middle_;
                    const zPoint3d64f turn = 1 / size * cross(arm, pair.normal), m = pair.normal;
                    band.add({turn.x, turn.y, turn.z, m.x, m.y, m.z}, -pair.distance);
                }
            });
        const z64s samples = (points_.size() + step_ - 1) / step_;
        if (status != 1 || fit.weight() < 6) return -1;
        result.deviation = fit.rms();
        result.share = fit.weight() / z64f(samples);
        constexpr z64f held = 1e-6; // what can slide stays where it is
        for (z32s i = 0; i < 6; ++i) {
            z64f terms[6] = {};
            terms[i] = 1;
            fit.add(terms, 0, held * fit.weight());
        }
        z64f x[6];
        fit.solve(x);
        const zPoint3d64f turn = {x[0] / size, x[1] / size, x[2] / size}, shift = {x[3], x[4], x[5]};
        const RvoTransform3D rotation = aboutX(turn.x) * aboutY(turn.y) * aboutZ(turn.z);
        RvoTransform3D step = rotation;
        const zPoint3d64f origin = middle_ + shift - vectorToOuter(rotation, middle_);
        step.tx = origin.x;
        step.ty = origin.y;
        step.tz = origin.z;
        moved_ = step * moved_;
        middle_ += shift;
        return size * lengthOf(turn) + lengthOf(shift);
    }

    RvoJobQueue* queue_;
    const SurfaceIndex& surface_;
    Buffer<SurfacePoint>& points_;
    const SurfaceFitSettings& settings_;
    RvoTransform3D& moved_;
    Buffer<Pair> distances_;
    Buffer<z32f> sorted_;
    zPoint3d64f middle_ = {};
    z64f lastLimit_ = 0;
    z64s step_ = 1;
};

}

zResult fitToSurface(RvoJobQueue* queue, const SurfaceIndex& surface, Buffer<SurfacePoint>& points,
                     const SurfaceFitSettings& settings, RvoTransform3D& moved, SurfaceFitResult& result) {
    result = {};
    if (surface.empty() || points.empty() || !(settings.size > 0)) return 1;
    return Fit(queue, surface, points, settings, moved).run(result);
}
