#include "MeshData/Matching/SurfaceFit.x.h"

#include "Utilities/BandSums.h"
#include "Utilities/Median.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr z64s samples = 4000; // of all rounds but the last one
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
        const z64s some = step_ = std::max<z64s>(all / samples, 1);
        TRY(distances_.allocate(all));
        TRY(sorted_.reserve(all));
        middle_ = {};
        for (z64s i = 0; i < all; i += step_) middle_ += pointToOuter(moved_, toDouble(points_[i].point));
        middle_ = 1.0 / z64f((all + step_ - 1) / step_) * middle_;
        z64f limit = settings_.reach;
        for (z32s round = 0; round < settings_.rounds; ++round) {
            TRY(findPairs(limit));
            constexpr z64f deviations = 3.5; // worn or changed faces lie beyond, and would tilt the part
            const z64f noise = deviations * spread();
            const bool isNear = limit <= noise;
            setLimits(std::max(limit, noise), isNear);
            z64f way = 0;
            TRY(improve(result, way));
            if (way < 0) return 1;
            constexpr z64f nearer = 0.7, still = 1e-6; // times the last limit; of the template's size
            // Pairs may come and go for ever, most of all those of another part: steps that are smaller than
            // their spread allows for tell nothing, nor do more rounds than it takes to settle.
            constexpr z64f settled = 0.01;
            const z64f known = noise / deviations / std::sqrt(z64f(all / step_));
            const bool isStill = way <= std::max(still * settings_.size, known) || limit < settled * noise;
            limit = isStill ? std::min(limit * nearer, noise) : limit * nearer;
            if (step_ < some) break;
            if (!isNear || !isStill) continue;
            if (step_ == 1) break;
            step_ = 1; // once more, with all points
            limit = noise;
        }
        result.isFitted = true;
        z64s found = 0, count = 0;
        for (z64s i = 0; i < all; i += step_, ++count)
            found += std::abs(distances_[i].distance) <= lastLimit_;
        result.share = z64f(found) / z64f(count);
        return 1;
    }

private:
    // Pairs farther than the limit count, too, as long as the spread asks for them.
    zResult findPairs(z64f limit) {
        const z64f reach = std::max(limit, lastLimit_) * 1.5;
        return runInBands(queue_, (points_.size() + step_ - 1) / step_, [&](z64s begin, z64s end) -> zResult {
            PointBatch batch;
            const auto add = [&](const SurfacePoint& p) {
                return batch.add(pointToOuter(moved_, toDouble(p.point)),
                                 vectorToOuter(moved_, toDouble(p.normal)), p.facet);
            };
            for (z64s first = begin; first < end; first += batch.count) {
                batch.clear();
                for (z64s i = first; i < end && add(points_[i * step_]);) ++i;
                surface_.find(batch, reach);
                for (z32s k = 0; k < batch.count; ++k) {
                    const auto& [at, normal, nearest] = batch.members[k];
                    const z64s i = (first + k) * step_;
                    distances_[i] = {{}, {}, farAway};
                    if (nearest.facet < 0) continue;
                    points_[i].facet = nearest.facet;
                    const z64f along = dot(at - nearest.point, nearest.normal);
                    const z64f beside = std::sqrt(std::max(nearest.squaredDistance - along * along, 0.0));
                    // Beyond an edge there is nothing across from the point.
                    if (beside > std::abs(along) + 1e-3 * settings_.size) continue;
                    distances_[i] = {nearest.point, nearest.normal, along};
                }
            }
            return 1;
        });
    }

    // The standard deviation that the median of the distances tells.
    z64f spread() {
        sorted_.clear();
        for (z64s i = 0; i < points_.size(); i += step_)
            if (distances_[i].distance != farAway)
                sorted_.appendReserved(z32f(std::abs(distances_[i].distance)));
        if (sorted_.empty()) return 0;
        return deviationFromMedian * medianOf(sorted_) + 1e-8 * settings_.size;
    }

    void setLimits(z64f limit, bool isNear) {
        lastLimit_ = limit;
        low_ = -limit;
        high_ = limit;
        if (!isNear || !(settings_.excluded > 0)) return;
        sorted_.clear();
        for (z64s i = 0; i < points_.size(); i += step_)
            if (std::abs(distances_[i].distance) <= limit)
                sorted_.appendReserved(z32f(distances_[i].distance));
        const z64s out = z64s(settings_.excluded * z64f(sorted_.size()));
        if (sorted_.size() <= 2 * out) return;
        const auto at = [&](z64s place) {
            std::nth_element(sorted_.begin(), sorted_.begin() + place, sorted_.end());
            return sorted_[place];
        };
        low_ = at(out);
        high_ = at(sorted_.size() - 1 - out);
    }

    // Takes a step. Its way is negative when there is nothing to go by.
    zResult improve(SurfaceFitResult& result, z64f& way) {
        way = -1;
        const z64s count = (points_.size() + step_ - 1) / step_;
        StepEquations equations;
        TRY(sumInBands(queue_, count, equations, [&](z64s begin, z64s end, StepEquations& band) {
            for (z64s i = begin; i < end; ++i) addPair(i * step_, band);
        }));
        if (equations.weight < 6) return 1;
        result.deviation = std::sqrt(equations.squares / equations.weight);
        StepEquations::Terms x;
        result.open = equations.solve(x, settings_.leavesLoose);
        if (settings_.fixed) leaveOut(*settings_.fixed, x);
        moved_ = stepMotion(x, settings_.size, middle_) * moved_;
        result.middle = middle_;
        way = lengthOf({x[0], x[1], x[2]}) + lengthOf({x[3], x[4], x[5]});
        return 1;
    }

    static void leaveOut(const StepEquations::Open& fixed, StepEquations::Terms& x) {
        for (z32s k = 0; k < fixed.loose; ++k) {
            const z64f along = StepEquations::dot(x, fixed.directions[k]);
            for (size_t r = 0; r < 6; ++r) x[r] -= along * fixed.directions[k][r];
        }
    }

    void addPair(z64s i, StepEquations& equations) const {
        const Pair& pair = distances_[i];
        if (!(std::abs(pair.distance) <= lastLimit_) || pair.distance < low_ || pair.distance > high_) return;
        const zPoint3d64f arm = pointToOuter(moved_, toDouble(points_[i].point)) - middle_;
        const zPoint3d64f own = vectorToOuter(moved_, toDouble(points_[i].normal));
        equations.add(stepTerms(arm, pair.normal, settings_.size), stepTerms(arm, own, settings_.size),
                      -pair.distance);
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
    z64f low_ = 0, high_ = 0; // between which distances count
    z64s step_ = 1;
};

}

zResult fitToSurface(RvoJobQueue* queue, const SurfaceIndex& surface, Buffer<SurfacePoint>& points,
                     const SurfaceFitSettings& settings, RvoTransform3D& moved, SurfaceFitResult& result) {
    result = {};
    if (surface.empty() || points.empty() || !(settings.size > 0)) return 1;
    return Fit(queue, surface, points, settings, moved).run(result);
}
