// Planes in scans whose depths come in steps (DepthSteps). Each grows from a terrace: a plane is fitted to
// what lies within a step of it, and so on until it has all of the surface. Of a single terrace, or of two
// whose border is sharp, nobody can tell how the surface lies.
#include "MeshData/MeshParts.x.h"
#include "MeshData/Planes/PlanarSegments.x.h"
#include "Utilities/Fits/PlaneFit.h"

#include <algorithm>

namespace {

// The smallest width of a region.
z64f widthOf(const Buffer<RoundedPoint>& points) {
    PlaneSums sums;
    for (const RoundedPoint& p : points) sums.add({p.x, p.y, 0});
    const z64f x = sums.x / sums.count, y = sums.y / sums.count, xx = sums.xx / sums.count - x * x,
               yy = sums.yy / sums.count - y * y, xy = sums.xy / sums.count - x * y;
    return std::sqrt(6 * std::max(xx + yy - std::hypot(xx - yy, 2 * xy), 0.));
}

// All but a few stray ones.
zResult countLevels(const Buffer<RoundedPoint>& points, z64s* count) {
    constexpr z64s fewest = 1000; // one in as many points
    const auto [low, high] = std::ranges::minmax(points, {}, &RoundedPoint::level);
    Buffer<z32s> counts;
    TRY(counts.allocate(z64s(high.level) - low.level + 1));
    for (const RoundedPoint& p : points) ++counts[p.level - low.level];
    *count = std::ranges::count_if(counts, [&](z32s level) { return fewest * level > points.size(); });
    return 1;
}

// By how many levels the surface bends within the region.
z64f bowOf(const Buffer<RoundedPoint>& points, const RoundedSurface& plane) {
    RoundedSurface bent = plane;
    if (!bent.fit(points, RoundedSurface::parabolic)) return 0;
    z64f least = HUGE_VAL, most = -HUGE_VAL;
    for (const RoundedPoint& p : points) {
        const z64f bend = bent.at(p.x, p.y) - plane.at(p.x, p.y);
        least = std::min(least, bend);
        most = std::max(most, bend);
    }
    return most - least;
}

}

zResult PlanarSegments::growFromTerraces() {
    constexpr z64s mostTerraces = 40;
    constexpr z32s fewest = 4;
    MeshParts terraces;
    TRY(terraces.setUp(z32s(labels_.size())));
    const auto isLevel = [&](z32s facet) {
        const RvoBcdFacet& f = smooth_.facets[facet];
        return labels_[facet] == none && steps_.levels[f.a] == steps_.levels[f.b] &&
               steps_.levels[f.a] == steps_.levels[f.c];
    };
    for (z32s vertex = 0; vertex < smooth_.vertices.count; ++vertex) {
        z32s first = none;
        for (const z32s facet : smooth_.around.of(vertex)) {
            if (!isLevel(facet)) continue;
            if (first == none) first = facet;
            terraces.join({first, facet, facet});
        }
    }
    terraces.count();
    Buffer<z32s> seeds;
    for (z32s i = 0; i < labels_.size(); ++i)
        if (terraces.sizeOf(i) >= fewest) TRY(seeds.append(i));
    std::stable_sort(seeds.begin(), seeds.end(),
                     [&](z32s a, z32s b) { return terraces.sizeOf(a) > terraces.sizeOf(b); });
    work_ = 0;
    z64s tried = 0;
    for (z32s& seed : seeds) {
        if (labels_[seed] != none || tries_[seed] > 0) continue;
        if (++tried > mostTerraces) break;
        const zPoint3d64f place = toDouble(smooth_.vertices[smooth_.facets[seed].a]);
        RoundedGrowth growth = RoundedGrowth::Unclear;
        TRY(growRounded({&seed, 1}, {place, steps_.direction}, growth));
    }
    work_ = 0;
    return 1;
}

// What was found without regard to the steps may be a piece of a bent surface, or lie a little off.
zResult PlanarSegments::checkOthers() {
    constexpr z64f steepest = 0.3; // cosine between the depths and the normal
    const z32s count = z32s(segments.size());
    Buffer<z64s> starts; // of the facets of each segment
    Buffer<z32s> facets;
    TRY(starts.allocate(count + 2));
    for (const z32s label : labels_)
        if (label >= 0) ++starts[label + 2];
    for (z32s i = 2; i < starts.size(); ++i) starts[i] += starts[i - 1];
    TRY(facets.allocate(starts[count + 1]));
    for (z32s i = 0; i < labels_.size(); ++i)
        if (labels_[i] >= 0) facets[starts[labels_[i] + 1]++] = i;
    work_ = 0;
    for (z32s i = 0; i < count; ++i) {
        const PlanarSegment segment = segments[i];
        const Items<z32s> own = {facets.data() + starts[i], starts[i + 1] - starts[i]};
        if (segment.isRounded || dot(segment.plane.normal, steps_.direction) < steepest) continue;
        Buffer<z32s> inside;
        for (const z32s facet : own)
            if (isInside(facet)) TRY(inside.append(facet));
        if (inside.empty()) continue;
        for (const z32s facet : own) labels_[facet] = none;
        RoundedGrowth growth = RoundedGrowth::Unclear;
        TRY(growRounded({inside.data(), inside.size()}, segment.plane, growth));
        const bool stays = growth == RoundedGrowth::Unclear;
        if (!stays) segments[i].facetCount = 0;
        for (const z32s facet : own) {
            if (labels_[facet] != none) continue;
            labels_[facet] = stays ? i : unused;
            isBorder_[facet] &= stays;
        }
    }
    return 1;
}

// The facets around the seeds that lie on the surface but for the steps and noise, and their corners.
zResult PlanarSegments::collect(Items<z32s> seeds, RoundedRegion& region) {
    const auto belongs = [&](z32s vertex) {
        const RoundedPoint p = region.frame.pointAt(smooth_.vertices[vertex], steps_.levels[vertex]);
        const z64f height = region.surface.at(p.x, p.y);
        return std::abs(steps_.means[vertex] - height) <= region.band &&
               std::abs(p.level - height) <= region.band + 0.5 + 2 * region.surface.noise;
    };
    region_.clear();
    region.corners.clear();
    ++visit_;
    for (const z32s seed : seeds) {
        TRY(region_.append(seed));
        visits_[seed] = visit_;
    }
    for (z64s next = 0; next < region_.size(); ++next)
        for (const auto corner : facetCorners) {
            const z32s vertex = smooth_.facets[region_[next]].*corner;
            if (std::exchange(cornerVisits_[vertex], visit_) == visit_ || !belongs(vertex)) continue;
            TRY(region.corners.append(vertex));
            for (const z32s facet : smooth_.around.of(vertex))
                if (labels_[facet] == none && std::exchange(visits_[facet], visit_) != visit_)
                    TRY(region_.append(facet));
        }
    work_ += region_.size();
    return 1;
}

// Moves a plane to the vertices around it until these stay the same. False when there are too few.
zResult PlanarSegments::fitRounded(Items<z32s> seeds, RoundedRegion& region, bool& isFitted) {
    constexpr z32s mostRounds = 10;
    constexpr z64s fewest = 40, mostPoints = 8000, mostWorkOnSteps = 10; // the last one for each facet
    isFitted = false;
    for (z64s round = 0, last = 0; round < mostRounds; ++round) {
        if (work_ > mostWorkOnSteps * labels_.size()) return 1;
        TRY(collect(seeds, region));
        if (region_.size() < fewest || region.corners.empty()) return 1;
        if (std::abs(region_.size() - last) <= region_.size() / 200) break;
        last = region_.size();
        region.points.clear();
        const z64s stride = region.corners.size() / mostPoints + 1;
        for (z64s i = 0; i < region.corners.size(); i += stride) {
            const z32s vertex = region.corners[i];
            TRY(region.points.append(region.frame.pointAt(smooth_.vertices[vertex], steps_.levels[vertex])));
        }
        TRY(countLevels(region.points, &region.levels));
        region.isDetermined = region.levels > 1 && region.surface.fit(region.points, RoundedSurface::plane);
        if (!region.isDetermined) break;
        region.band = std::max(0.55, 0.1 + 1.2 * std::min(region.surface.noise, 1.));
    }
    isFitted = true;
    return 1;
}

// Around which share of the region the surface goes on, a little off the plane: the area that is searched
// ends it, too. All of it for strips: bent surfaces have them where they touch a plane.
z64f PlanarSegments::openShareOf(const RoundedRegion& region) {
    constexpr z64f smooth = 0.7; // levels from one vertex to the next but one
    const auto missOf = [&](z32s vertex) {
        const RoundedPoint p = region.frame.pointAt(smooth_.vertices[vertex], 0);
        return std::abs(steps_.means[vertex] - region.surface.at(p.x, p.y));
    };
    const auto goesOn = [&](z32s vertex) {
        return std::ranges::all_of(smooth_.around.of(vertex), [&](z32s facet) {
            return std::ranges::all_of(facetCorners, [&](auto corner) {
                return missOf(smooth_.facets[facet].*corner) < region.band + smooth;
            });
        });
    };
    const z32s inside = ++visit_, outside = ++visit_;
    for (const z32s vertex : region.corners) cornerVisits_[vertex] = inside;
    z64s open = 0, ends = 0, border = 0;
    for (const z32s vertex : region.corners) {
        border += isOnBorder_[vertex];
        for (const z32s facet : smooth_.around.of(vertex))
            for (const auto corner : facetCorners) {
                const z32s next = smooth_.facets[facet].*corner;
                if (cornerVisits_[next] >= inside) continue;
                cornerVisits_[next] = outside;
                ++(labels_[facet] != unused && goesOn(next) ? open : ends);
            }
    }
    const bool isStrip = 3 * (open + ends) > region.corners.size();
    return isStrip ? 1 : z64f(open) / z64f(std::max<z64s>(open + ends + border, 1));
}

zResult PlanarSegments::growRounded(Items<z32s> seeds, const MeshPlane& start, RoundedGrowth& growth) {
    // The angle of a plane, and levels of noise along a sharp border.
    constexpr z64f mostUnsure = 0.1 * radiansPerDegree, sharp = 0.15;
    constexpr z64f mostBow = 0.7;                          // levels
    constexpr z64f mostRound = 0.0075, mostWaves = 0.0013; // of the mesh's width
    RoundedRegion region = {.frame{steps_, toDouble(smooth_.middles[seeds[0]]), smooth_.spacing}};
    region.surface = region.frame.surfaceOf(start);
    bool isFitted = false;
    TRY(fitRounded(seeds, region, isFitted));
    const z64s levels = region.levels;
    if (!isFitted || (levels < 2 && !steps_.isBlurred)) return 1; // an exact face

    // Two levels with a sharp border tell nothing but where it runs.
    const bool isSharp = levels < 3 && !(region.surface.noise > sharp);
    const z64f slope = region.frame.step / region.frame.unit, width = widthOf(region.points);
    const z64f bow = region.isDetermined && !isSharp ? bowOf(region.points, region.surface) : 0;
    const bool isLarge = region_.size() > labels_.size() / 5;
    if (bow > mostBow || openShareOf(region) > (isLarge ? 0.5 : 0.25)) {
        const z64f all = std::sqrt(z64f(labels_.size()) / 2); // the mesh's width, were it square
        const bool isBent =
            bow > mostBow ? bow * slope * all > mostRound * width * width : slope > mostWaves * all;
        if (isBent) growth = RoundedGrowth::Bent;
        for (const z32s facet : region_) tries_[facet] = std::max<z8u>(tries_[facet], 1);
        return 1;
    }
    const bool isWide = slope < mostUnsure * width; // then terraces hardly lean
    const bool isSure = region.isDetermined && region.surface.uncertainty * slope < mostUnsure;
    zPoint64f middle = {};
    for (const RoundedPoint& p : region.points)
        middle = {middle.x + p.x / z64f(region.points.size()), middle.y + p.y / z64f(region.points.size())};
    TRY(add(region.frame.planeOf(region.surface, middle.x, middle.y),
            (0.6 + 2 * std::min(region.surface.noise, 1.)) * steps_.step, true));
    PlanarSegment& segment = segments[segments.size() - 1];
    segment.isRounded = true;
    segment.isVague = !(levels < 2 ? isWide : isSure && (isWide || !isSharp));
    growth = RoundedGrowth::Found;
    return 1;
}
