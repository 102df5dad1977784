// Dents and bumps of a face. The fit leaves them out, as it does bores, chamfers, steps and what stands on
// the face. But its flatness is about them.
//
// Pixels that were left out and hang together are one place. It counts as a whole or not at all, or else the
// first pixels of each chamfer would. It does if its sides are mostly flatter than 27 degrees, or if it isn't
// deeper or higher than the tolerance, but never where the part ends.
#include "SurfaceGeometry/RvoGeomPlane.x.h"

#include "Platform/Class.h"
#include "SurfaceGeometry/RvoSinglePlane.x.h"
#include "Utilities/Median.h"

namespace {

class Dents {
public:
    Dents(const PlaneRun& run, const PlaneSearch& plane)
        : plane_(plane),
          run_(run),
          heights_(mapOf<z32s>(run.heightMap)),
          mask_(mapOf<z16s>(run.mask)),
          seen_(mapOf<z16s>(RVOElementSurfaceData_MaskMap(run.surface))),
          residuals_(mapOf<z32s>(run.residuals)),
          region_(plane.region) {}

    zResult takeIn() {
        if (countUnused() >= fewest) TRY(takePlaces());
        return leaveEnds();
    }

private:
    static constexpr z64s fewest = 20; // pixels; strays lie together, too
    struct Pixel {
        z32s y, x;
    };

    zResult takePlaces() {
        TRY(findLeftOut());
        for (z32s y = region_.y0; y < region_.y1; ++y)
            for (z32s x = region_.x0; x < region_.x1; ++x) {
                if (!isLeftOut(y, x)) continue;
                TRY(collect({y, x}));
                bool isDent = false;
                z64f depth = 0;
                if (place_.size() < fewest) continue;
                TRY(measurePlace(isDent, depth));
                if (isDent)
                    take(1.5 * depth); // not the strays in it
                else
                    leaveBegin();
            }
        return 1;
    }

    bool isUnused(z16s mark) const {
        return mark == rejectedBy(plane_.mark) || mark == leftOutBy(plane_.mark);
    }
    z64s countUnused() const {
        z64s count = 0;
        for (z64s y = region_.y0; y < region_.y1; ++y)
            count += std::count_if(mask_.row(y) + region_.x0, mask_.row(y) + region_.x1,
                                   [this](z16s mark) { return isUnused(mark); });
        return count;
    }

    // Also some way around the regions: the border may cut a chamfer where it begins.
    zResult findLeftOut() {
        constexpr z32s around = 10; // a part of the region's size
        const z32s beside = z32s(region_.width() / around), above = z32s(region_.height() / around);
        view_ = clampRegion(
            {region_.x0 - beside, region_.y0 - above, region_.x1 + beside, region_.y1 + above}, run_.whole);
        const z64f limit = 5 * plane_.fitter->deviation;
        TRY(leftOut_.allocate(view_.width() * view_.height()));
        return runInBands(run_.queue, view_.y0, view_.y1, [&](z64s begin, z64s end) -> zResult {
            for (z64s y = begin; y < end; ++y)
                for (z64s x = view_.x0; x < view_.x1; ++x) {
                    const z16s mark = mask_.at(y, x);
                    if (mark == 0 || mark == plane_.mark) continue;
                    isLeftOut(y, x) = isUnused(mark) || std::abs(heightAt(y, x)) > limit;
                }
            return 1;
        });
    }
    z8u& isLeftOut(z64s y, z64s x) { return leftOut_[(y - view_.y0) * view_.width() + x - view_.x0]; }

    // The place to which a pixel belongs, and which of its pixels lie beside the face. No later one has any
    // of it.
    zResult collect(const Pixel& first) {
        place_.clear(), rim_.clear();
        isLeftOut(first.y, first.x) = false;
        TRY(place_.append(first));
        for (z64s next = 0; next < place_.size(); ++next) {
            const Pixel p = place_[next];
            bool isBesideFace = false;
            for (z32s y = std::max(p.y - 1, view_.y0); y <= std::min(p.y + 1, view_.y1 - 1); ++y)
                for (z32s x = std::max(p.x - 1, view_.x0); x <= std::min(p.x + 1, view_.x1 - 1); ++x) {
                    isBesideFace |= mask_.at(y, x) == plane_.mark;
                    if (!isLeftOut(y, x)) continue;
                    isLeftOut(y, x) = false;
                    TRY(place_.append({y, x}));
                }
            if (isBesideFace) TRY(rim_.append(p));
        }
        return 1;
    }

    zResult measurePlace(bool& isDent, z64f& depth) const {
        constexpr z64f most = 0.2;    // of the rim's length
        constexpr z64s enough = 2000; // pixels that tell
        const z64s step = place_.size() / enough + 1;
        Buffer<z64f> depths;
        z64s steep = 0, atEnd = 0;
        for (z64s i = 0; i < place_.size(); i += step) {
            const Pixel& p = place_[i];
            TRY(depths.append(std::abs(medianAt(p.y, p.x))));
            steep += step * isSteep(p);
            atEnd += step * isAtEnd(p);
        }
        depth = quantileOf(depths, 0.98);
        const z64f limit = most * z64f(rim_.size());
        isDent = z64f(atEnd) <= limit && (z64f(steep) <= limit || depth * run_.scale.z <= plane_.tolerance);
        return 1;
    }
    void take(z64f highest) {
        for (const Pixel& p : place_) {
            const z64f height = heightAt(p.y, p.x);
            if (!isUnused(mask_.at(p.y, p.x)) || std::abs(height) >= highest) continue;
            mask_.at(p.y, p.x) = plane_.mark;
            residuals_.at(p.y, p.x) = roundInt32(height); // which the fit had left out
        }
    }

    // Rounded edges begin as near the plane as noise is.
    void leaveBegin() {
        constexpr z32s width = 2; // pixels
        for (const Pixel& p : rim_)
            for (z32s y = std::max(p.y - width, region_.y0); y <= std::min(p.y + width, region_.y1 - 1); ++y)
                for (z32s x = std::max(p.x - width, region_.x0); x <= std::min(p.x + width, region_.x1 - 1);
                     ++x)
                    if (z16s& mark = mask_.at(y, x); mark == plane_.mark) mark = rejectedBy(mark);
    }

    // Nor do the last pixels of a part count: its edges are never quite sharp.
    zResult leaveEnds() {
        return runInBands(run_.queue, region_.y0, region_.y1, [&](z64s y) {
            for (z32s x = region_.x0; x < region_.x1; ++x)
                if (z16s& mark = mask_.at(y, x); mark == plane_.mark && isAtEnd({z32s(y), x}))
                    mark = rejectedBy(mark);
        });
    }

    // ---- single pixels

    bool isOnMap(z64s y, z64s x) const { return y >= 0 && x >= 0 && y < mask_.rows && x < mask_.columns; }
    bool isSeen(z64s y, z64s x) const { return isOnMap(y, x) && seen_.at(y, x) != 0; }
    bool isMissing(z64s y, z64s x) const { return isOnMap(y, x) && seen_.at(y, x) == 0; }
    z64f heightAt(z64s y, z64s x) const { // above the plane
        return heights_.at(y, x) - plane_.fitter->plane.at(z64f(x), z64f(y));
    }
    // Without the strays beside it, or its own.
    z64f medianAt(z64s y, z64s x) const {
        z64f heights[9];
        z64s count = 0;
        for (z64s v = y - 1; v <= y + 1; ++v)
            for (z64s u = x - 1; u <= x + 1; ++u)
                if (isSeen(v, u)) heights[count++] = heightAt(v, u);
        return medianOf(heights, heights + count);
    }

    bool isSteep(const Pixel& p) const {
        constexpr z64f steepest = 0.5; // a slope: 27 degrees; chamfers are steeper, dents aren't
        constexpr z64s reach = 2;      // pixels
        const z64f own = medianAt(p.y, p.x);
        for (const auto& [dy, dx] : {std::pair{0, reach}, {0, -reach}, {reach, 0}, {-reach, 0}}) {
            if (!isSeen(p.y + dy, p.x + dx)) continue;
            const z64f way = z64f(reach) * (dx ? run_.scale.x : run_.scale.y) / run_.scale.z;
            if (std::abs(medianAt(p.y + dy, p.x + dx) - own) > steepest * way) return true;
        }
        return false;
    }
    // Whether nothing is seen on one side. Single pixels are missing anywhere.
    bool isAtEnd(const Pixel& p) const {
        for (const auto& [dy, dx] : {std::pair{0, 1}, {0, -1}, {1, 0}, {-1, 0}}) {
            const auto isLost = [&](z64s away) { // a line of pixels across the way
                const z64s y = p.y + away * dy, x = p.x + away * dx;
                return isMissing(y, x) && isMissing(y - dx, x - dy) && isMissing(y + dx, x + dy);
            };
            if (isLost(2) && (isLost(1) || isLost(3))) return true;
        }
        return false;
    }

    const PlaneSearch& plane_;
    const PlaneRun& run_;
    Map<z32s> heights_;
    Map<z16s> mask_, seen_;
    Map<z32s> residuals_;
    MapRegion region_, view_;
    Buffer<z8u> leftOut_; // and not collected yet
    Buffer<Pixel> place_, rim_;
};

}

zResult takeInDents(const PlaneRun& run, const PlaneSearch& plane) { return Dents(run, plane).takeIn(); }
