// Finds the plane that is meant among the candidates.
//
// Each pixel with a surface normal knows a plane: the one that touches the surface there. The pixels vote for
// the direction of theirs and for its distance from the centre of the region; the cell with the most votes is
// the largest plane, whatever else the region contains.
//
// Normals are rounded, so far from the centre these distances are rough. That does for the largest plane, but
// not for another level close to it. A second vote therefore measures the pixels that face the same way from
// the plane found by the first one.
#include "SurfaceGeometry/RvoGeomPlane.x.h"

#include "Platform/Numbers.h"
#include "SurfaceGeometry/FrameNormals.h"
#include "SurfaceGeometry/MainPlane.h"

#include <cstdlib>

namespace {

constexpr z32s directions = 256, centre = directions / 2; // cells for each component of a normal
constexpr z32s normalLength = 1024;
constexpr z64s fewestVoters = 100, mostVoters = 1 << 20;

struct Cell {
    z32s bin = 0, y = 0, x = 0;

    z64s index() const { return (z64s(bin) * directions + y) * directions + x; }
    bool hasNeighbours() const { return x >= 1 && x < directions - 1 && y >= 1 && y < directions - 1; }
    bool facesLike(const Cell& other) const { return std::abs(x - other.x) < 2 && std::abs(y - other.y) < 2; }
    bool isNear(const Cell& other) const { return facesLike(other) && std::abs(bin - other.bin) < 4; }
};
Cell cellAt(z64s index) {
    return {z32s(index / directions / directions), z32s(index / directions % directions),
            z32s(index % directions)};
}
struct Peak {
    Cell cell;
    z32s votes = 0;
};

// Distances in bins.
struct Bins {
    z64f low = 0, width = 1;
    z32s count = 0;
};

class Selection {
public:
    Selection(const PlaneRun& run, const PlaneSearch& plane, zArray2* normals)
        : heights_(mapOf<z32s>(run.heightMap)),
          mask_(mapOf<z16s>(run.mask)),
          normals_(mapOf<zPoint3d16s>(normals)),
          mark_(plane.mark),
          region_(plane.region),
          tolerance_(plane.tolerance / run.scale.z),
          stepX_(run.scale.x / run.scale.z),
          stepY_(run.scale.y / run.scale.z) {
        while ((region_.width() / step_) * (region_.height() / step_) > mostVoters) ++step_;
        centreX_ = (region_.x0 + region_.x1) / 2;
        centreY_ = (region_.y0 + region_.y1) / 2;
    }

    // Of the cell a pixel is in; false when it can't vote.
    bool locate(z64s y, z64s x, Cell* cell) const {
        const zPoint3d16s normal = normals_.at(y, x);
        if (mask_.at(y, x) != mark_ || normal.z <= 0) return false;
        *cell = {0, centre + (normal.y >> 3), centre + (normal.x >> 3)};
        const z64f bin = (distance(y, x, normal, *cell) - bins_.low) / bins_.width;
        cell->bin = bin >= 1 && bin < bins_.count - 1 ? z32s(bin) : 0;
        return cell->bin > 0 && cell->hasNeighbours();
    }

    // The rounding of a normal moves a distance by this much at most.
    z64f rounding() const {
        return std::hypot(z64f(region_.width()) * stepX_, z64f(region_.height()) * stepY_) / 2 / normalLength;
    }

    // Lays bins of at least the given width over the distances. False when there are too few.
    zResult chooseBins(z64f leastWidth, bool* enough) {
        constexpr z32s most = 400, spare = 5;
        Buffer<z64f> distances;
        TRY(distances.reserve(mostVoters));
        TRY(forEachVoter([&](z64s y, z64s x) -> zResult {
            const zPoint3d16s normal = normals_.at(y, x);
            if (mask_.at(y, x) != mark_ || normal.z <= 0) return 1;
            const Cell cell{0, centre + (normal.y >> 3), centre + (normal.x >> 3)};
            return distances.append(distance(y, x, normal, cell));
        }));
        *enough = distances.size() * step_ * step_ >= fewestVoters;
        if (!*enough) return 1;
        const auto percentile = [&](z64s percent) {
            z64f* const rank = distances.begin() + distances.size() * percent / 100;
            std::nth_element(distances.begin(), rank, distances.end());
            return *rank;
        };
        const z64f low = percentile(2), range = percentile(98) - low;
        const z64f width = std::max({range / (most - 2 * spare), tolerance_, leastWidth, 1.0});
        bins_ = {low - spare * width, width, std::min(most, z32s(range / width) + 2 * spare)};
        return 1;
    }

    zResult vote() {
        TRY(votes_.allocate(z64s(bins_.count) * directions * directions));
        return forEachVoter([&](z64s y, z64s x) -> zResult {
            Cell cell;
            if (!locate(y, x, &cell)) return 1;
            z32s* const votes = &votes_[cell.index()];
            constexpr z64s up = directions * directions, down = directions;
            for (const z64s other : {z64s(0), z64s(1), down, down + 1, up, up + 1, up + down, up + down + 1,
                                     z64s(-1), -down, -up})
                ++votes[other];
            return 1;
        });
    }
    Peak peakAmong(z32s firstBin, z32s endBin) const {
        const z64s first = Cell{std::max(firstBin, 0)}.index(),
                   end = Cell{std::min(endBin, bins_.count)}.index();
        if (first >= end) return {};
        const z32s* const most = std::max_element(votes_.begin() + first, votes_.begin() + end);
        return {cellAt(most - votes_.begin()), *most};
    }
    Peak peak() const { return peakAmong(0, bins_.count); }

    // From now on, pixels that face like the peak are measured from the plane through its pixels.
    zResult measureFrom(const Peak& peak, bool* found) {
        const z64s width = region_.width() / step_, height = region_.height() / step_;
        const auto pointAt = [&](z64s place, zPoint3d64f* point) {
            const z64s x = region_.x0 + place % width * step_, y = region_.y0 + place / width * step_;
            *point = {z64f(x), z64f(y), z64f(heights_.at(y, x))};
            Cell cell;
            return locate(y, x, &cell) && cell.isNear(peak.cell);
        };
        TRY(findMainPlane(width * height, pointAt, &main_, found));
        const z64f slopeX = main_.plane.slopeX / stepX_, slopeY = main_.plane.slopeY / stepY_;
        steepness_ = 1 / std::sqrt(1 + slopeX * slopeX + slopeY * slopeY);
        mainDistance_ = main_.plane.at(centreX_, centreY_) * steepness_;
        mainCell_ = peak.cell;
        hasMain_ = *found;
        return 1;
    }
    z64f noise() const { return main_.deviation; }

private:
    // From the centre of the region to the plane of a pixel, in height steps.
    z64f distance(z64s y, z64s x, zPoint3d16s normal, const Cell& cell) const {
        const z64f height = heights_.at(y, x);
        if (hasMain_ && cell.facesLike(mainCell_))
            return (height - main_.plane.at(z64f(x), z64f(y))) * steepness_;
        return ((z64f(x) - centreX_) * stepX_ * normal.x + (z64f(y) - centreY_) * stepY_ * normal.y +
                height * normal.z) /
                   normalLength -
               mainDistance_;
    }
    template <class Work> zResult forEachVoter(Work&& work) const {
        for (z64s y = region_.y0; y < region_.y1; y += step_)
            for (z64s x = region_.x0; x < region_.x1; x += step_) TRY(work(y, x));
        return 1;
    }

    Map<z32s> heights_;
    Map<z16s> mask_;
    Map<zPoint3d16s> normals_;
    z16s mark_;
    MapRegion region_;
    z64f tolerance_, stepX_, stepY_; // height steps
    z64s step_ = 1;                  // of the pixels that vote
    z64f centreX_, centreY_;

    bool hasMain_ = false;
    MainPlane main_;
    Cell mainCell_;
    z64f steepness_ = 1, mainDistance_ = 0;

    Bins bins_;
    Buffer<z32s> votes_;
};

bool standsOut(const Peak& peak) { return peak.votes > 10 && peak.cell.hasNeighbours(); }

// The largest plane above or below the main one, when it is large enough to be one.
zResult findOtherLevel(Selection& selection, bool above, Peak* peak) {
    constexpr z64f leastShare = 0.2;
    constexpr z32s gap = 6; // bins
    bool found = false;
    TRY(selection.measureFrom(*peak, &found));
    if (!found) return 1;
    TRY(selection.chooseBins(selection.noise(), &found));
    TRY(selection.vote());
    const Peak main = selection.peak();
    const Peak other = above ? selection.peakAmong(main.cell.bin + gap, std::numeric_limits<z32s>::max())
                             : selection.peakAmong(0, main.cell.bin - gap);
    *peak = standsOut(other) && other.votes > leastShare * main.votes ? other : main;
    return 1;
}

}

zResult selectPlane(const PlaneRun& run, PlaneSearch& plane) {
    zArray2* normals = nullptr;
    TRY(findFrameNormals(run.surface, &normals));
    Selection selection(run, plane, normals);
    bool enough = false;
    TRY(selection.chooseBins(selection.rounding(), &enough));
    if (!enough) return 1;
    TRY(selection.vote());
    Peak peak = selection.peak();
    if (!standsOut(peak)) return 1;
    if (plane.mode != 0) {
        TRY(findOtherLevel(selection, plane.mode == 1, &peak));
        plane.mode = plane.mode == 1 ? 5 : 6; // the choice is made, but outliers are to be expected there
    }

    const Map<z16s> mask = mapOf<z16s>(run.mask);
    const z16s rejected = rejectedBy(plane.mark);
    return run.inRows(plane.region.y0, plane.region.y1, [&](z64s begin, z64s end) -> zResult {
        for (z64s y = begin; y < end; ++y)
            for (z64s x = plane.region.x0; x < plane.region.x1; ++x) {
                Cell cell;
                if (mask.at(y, x) == plane.mark && !(selection.locate(y, x, &cell) && cell.isNear(peak.cell)))
                    mask.at(y, x) = rejected;
            }
        return 1;
    });
}
