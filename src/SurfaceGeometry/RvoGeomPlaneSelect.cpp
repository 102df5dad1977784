// Finds the plane that is meant among the candidates.
//
// It goes by the heights alone. Surface normals would tell planes apart, too, but a few outliers or missing
// pixels around each pixel are enough to turn them all, and then planes appear that don't exist.
#include "Platform/Class.h"
#include "SurfaceGeometry/MainPlane.h"
#include "SurfaceGeometry/RvoGeomPlane.x.h"

namespace {

struct Level {
    MainPlane main;
    z64s count = 0; // points of the sample that lie on it

    z64f heightOf(const zPoint3d64f& point) const { return point.z - main.plane.at(point.x, point.y); }
    z64f limit() const { return main.limit(1); } // heights are whole steps
};

// Pixels of the plane's region, chosen at random.
zResult drawSample(const PlaneRun& run, const PlaneSearch& plane, Buffer<zPoint3d64f>& sample) {
    constexpr z64s size = 10000;
    const Map<z32s> heights = mapOf<z32s>(run.heightMap);
    const Map<z16s> mask = mapOf<z16s>(run.mask);
    const MapRegion& region = plane.region;
    Draw draw;
    TRY(sample.reserve(size));
    for (z64s i = 0; i < 20 * size && sample.size() < size; ++i) {
        const z64s x = region.x0 + draw(region.width()), y = region.y0 + draw(region.height());
        if (mask.at(y, x) == plane.mark) TRY(sample.append({z64f(x), z64f(y), z64f(heights.at(y, x))}));
    }
    return 1;
}

// The largest plane through the points for which isMeant(point) holds. Its count is 0 when there is none.
template <class IsMeant>
zResult findLevel(const Buffer<zPoint3d64f>& sample, IsMeant&& isMeant, Level* level) {
    const auto pointAt = [&](z64s place, zPoint3d64f* point) {
        *point = sample[place];
        return isMeant(*point);
    };
    MainPlane small;
    bool found = false;
    *level = {};
    TRY(findMainPlane(sample.size(), pointAt, &level->main, &found));
    if (!found) return 1;
    // A plane between several levels has far more deviation than one that lies on the largest of them.
    TRY(findMainPlane(sample.size(), pointAt, &small, &found, minority));
    if (found && level->limit() > 3 * small.limit(1)) level->main = small;

    for (z32s round = 0; round < 3; ++round) { // from three points to all that lie on the plane
        const zPoint3d64f origin = level->main.plane.centre;
        PlaneSums sums;
        z64f squares = 0;
        for (const zPoint3d64f& point : sample) {
            const z64f height = level->heightOf(point);
            if (!isMeant(point) || std::abs(height) > level->limit()) continue;
            sums.add(point - origin);
            squares += height * height;
        }
        FittedPlane fitted;
        level->count = sums.solve(origin, &fitted) ? z64s(sums.count) : 0;
        if (!level->count) return 1;
        level->main = {fitted, std::sqrt(squares / sums.count)};
    }
    return 1;
}

// Whether a level above or below the main one is a plane as well, and no scatter of outliers.
bool standsOut(const Level& other, const Level& main) {
    constexpr z64f leastShare = 0.2;
    return z64f(other.count) > leastShare * z64f(main.count) &&
           std::abs(main.heightOf(other.main.plane.centre)) > other.limit();
}

}

zResult selectPlane(const PlaneRun& run, PlaneSearch& plane) {
    constexpr z64s fewest = 100;
    Buffer<zPoint3d64f> sample;
    TRY(drawSample(run, plane, sample));
    if (sample.size() < fewest) return 1;
    Level level;
    TRY(findLevel(
        sample, [](const zPoint3d64f&) { return true; }, &level));
    if (!level.count) return 1;
    if (plane.mode != 0) {
        const z64f side = plane.mode == 1 ? 1 : -1;
        const auto isBeyond = [&](const zPoint3d64f& point) {
            return side * level.heightOf(point) > level.limit();
        };
        Level other;
        TRY(findLevel(sample, isBeyond, &other));
        if (standsOut(other, level)) level = other;
        plane.mode = plane.mode == 1 ? 5 : 6; // the choice is made, but outliers are to be expected there
    }

    const Map<z32s> heights = mapOf<z32s>(run.heightMap);
    const Map<z16s> mask = mapOf<z16s>(run.mask);
    const z16s mark = plane.mark, rejected = rejectedBy(mark);
    const z64f limit = std::max(level.limit(), plane.tolerance / run.scale.z);
    return runInBands(run.queue, plane.region.y0, plane.region.y1, [&](z64s begin, z64s end) -> zResult {
        for (z64s y = begin; y < end; ++y) {
            const z64f left = level.main.plane.at(0, z64f(y)), slope = level.main.plane.slopeX;
            for (z32s x = plane.region.x0; x < plane.region.x1; ++x) {
                const bool isFar = std::abs(heights.at(y, x) - (left + slope * x)) > limit;
                z16s& m = mask.at(y, x);
                m = (m == mark) & isFar ? rejected : m;
            }
        }
        return 1;
    });
}
