#include "VolumeGeometry/BeyondLids.x.h"

#include "Utilities/Median.h"
#include "Utilities/PointBox.h"

#include <algorithm>
#include <span>

namespace {

constexpr z64s mostLids = 100, mostSides = 48;
constexpr z64f smallest = 1e-3;                    // of the surface's area: what is smaller hardly matters
constexpr z64f steep = 70 / degreesPerRadian;      // walls
constexpr z64f folded = 150 / degreesPerRadian;    // sheets that their own lid covers, and end there
constexpr z64f touching = 0.02;                    // of the hole's half width
constexpr z64f almostStraight = 0.35, flat = 0.05; // radians over half of the hole's width

}

zResult BeyondLids::setUp(Items<zPoint3d32f> points, Items<RvoBcdFacet> facets, z64s firstLid, z64f low,
                          z64f high) {
    points_ = points;
    facets_ = facets;
    firstLid_ = firstLid;
    low_ = low, high_ = high;
    TRY(parts_.setUp(z32s(points.count), facets));
    for (z64s begin = 0; begin < facets.count; begin += blockSize) {
        const Items<RvoBcdFacet> own = {facets.data + begin, std::min(blockSize, facets.count - begin)};
        PointBox box;
        for (const RvoBcdFacet& f : own)
            if (isValid(f, z32s(points.count)))
                for (const z32s corner : {f.a, f.b, f.c}) box.include(toDouble(points[corner]));
        TRY(blocks_.append({box.middle(), box.isEmpty() ? 0 : lengthOf(box.size()) / 2}));
    }
    return 1;
}

zResult BeyondLids::find(BeyondLid& found) {
    struct Seen {
        BeyondLid lid;
        z32s part, floor; // the latter below the lid, or -1
        z64f area;
        zPoint3d64f normal = {};
        bool isOnFloor = false;
    };
    Buffer<Seen> lids;
    const z64f all = areaOfLid(0, firstLid_);
    for (z64s begin = firstLid_, end; begin < facets_.count && lids.size() < mostLids; begin = end) {
        for (end = begin + 1; end < facets_.count && facets_[end].a == facets_[begin].a;) ++end;
        const z64f area = areaOfLid(begin, end);
        if (!(area > smallest * all)) continue;
        Seen seen = {{}, parts_.rootOf(facets_[begin].a), -1, area};
        TRY(look(begin, end, seen.lid));
        if (seen_ < 0) seen.floor = seenPart_;
        seen.normal = normal_;
        TRY(lids.append(seen));
    }
    constexpr z64f mostWider = 1.5;
    for (Seen& lid : lids) {
        lid.isOnFloor = std::ranges::any_of(lids, [&](const Seen& above) { // else it is a table, or a body
            return above.floor == lid.part && above.part != lid.part && lid.area < mostWider * above.area &&
                   dot(above.normal, lid.normal) < 0;
        });
        if (lid.isOnFloor) TRY(floors_.append(lid.part));
    }
    found = {};
    for (const auto& [lid, part, floor, area, normal, isOnFloor] : lids) {
        if (isOnFloor) continue;
        found.seen += lid.seen;
        found.volume += std::abs(lid.volume); // borders may cross themselves
        found.gaps += lid.gaps;
        found.openEnds += std::abs(lid.openEnds);
        found.inside += std::abs(lid.inside);
    }
    return 1;
}

z64f BeyondLids::areaOfLid(z64s begin, z64s end) const {
    z64f area = 0;
    for (z64s i = begin; i < end; ++i) {
        const RvoBcdFacet& f = facets_[i];
        if (isValid(f, z32s(points_.count)))
            area += lengthOf(cross(at(f.b) - at(f.a), at(f.c) - at(f.a))) / 2;
    }
    return area;
}

zResult BeyondLids::look(z64s begin, z64s end, BeyondLid& found) {
    begin_ = begin, end_ = end;
    seen_ = 0;
    middle_ = {};
    middle_ = at(facets_[begin].a);
    TRY(findSides());
    if (!(halfWidth_ > 0)) return 1;
    // Little is left when the border runs around something hollow, too, or when the lid is folded.
    if (share_ < 0.5) {
        z64f thickness = 0;
        if (std::abs(dot(thinnestAxis(thickness), normal_)) < 0.7) {
            for (const Side& side : sides_)
                found.volume +=
                    area_ * thickness / 2 * shareInSlice(0.5 * side.place, 0) / z64f(sides_.size());
            return 1;
        }
    }
    lookAround();
    findSlopes();
    TRY(findFacing());

    constexpr z32s rings = 4;
    constexpr z64f straightness = 0.1; // of walls that weren't seen
    const z64s folds =
        std::ranges::count_if(sides_, [](const Side& s) { return std::abs(s.slope) > folded; });
    if (2 * folds > sides_.size()) return 1; // a sheet
    z64f low = 0, high = 0, inSlice = 0;
    for (const Side& side : sides_) {
        const z64f height = dot(side.place, normal_);
        low = std::min(low, height), high = std::max(high, height);
        // Negative where the border bends inwards, as another part covers that, too.
        const z64f area = dot(cross(side.place, side.length * side.along), normal_) / 2;
        for (z32s ring = 0; ring < rings; ++ring) {
            const z64f share = (ring + 0.5) / rings, part = area * 2 * share / rings;
            const zPoint3d64f place = share * side.place;
            if (seen_ != 0) {
                const z64f height = part * seen_ * shareInSlice(place, seen_);
                found.seen += height;
                found.volume += straightness * std::abs(height);
                found.inside += std::min(height, 0.0);
                continue;
            }
            const Height beyond = heightAt(place);
            const z64f gap = part * beyond.gap * shareInSlice(place, beyond.gap);
            if (below_.isEqual) { // it may be a bore, and is one where walls lead into it
                const z64f half = below_.distance / 2;
                found.volume += part * half * shareInSlice(place, -half);
                found.inside -= part * half * shareInSlice(place, -half);
                found.seen += std::min(gap, 0.0);
                continue;
            }
            found.volume += part * std::abs(beyond.surface) * shareInSlice(place, beyond.surface);
            found.gaps += gap;
            found.openEnds += part * beyond.openEnd * shareInSlice(place, 0);
            inSlice += part * shareInSlice(place, 0);
        }
    }
    found.volume += inSlice * (high - low) / 2; // the lid isn't flat
    return 1;
}

// Of what lies between a place on the lid and the surface beyond it.
z64f BeyondLids::shareInSlice(zPoint3d64f place, z64f height) const {
    const z64f from = middle_.z + place.z, rise = height * normal_.z;
    const auto [least, most] = std::minmax({from, from + rise});
    const z64f inside = std::min(most, high_) - std::max(least, low_);
    return inside < 0 ? 0 : most > least && inside < most - least ? inside / (most - least) : 1;
}

// Borders of scans are jagged, so each side joins several edges.
zResult BeyondLids::findSides() {
    const auto edgeOf = [&](z64s i) { return at(facets_[i].c) - at(facets_[i].b); };
    sides_.clear();
    halfWidth_ = radius_ = area_ = farthest_ = 0;
    zPoint3d64f outwards = {};
    z64f around = 0, done = 0;
    for (z64s i = begin_; i < end_; ++i) around += lengthOf(edgeOf(i));
    if (!(around > 0 && around < HUGE_VAL)) return 1;
    TRY(sideOf_.allocate(points_.count));
    z64s last = -1;
    for (z64s i = begin_; i < end_; ++i) {
        const z64f length = lengthOf(edgeOf(i));
        outwards += cross(at(facets_[i].b), at(facets_[i].c));
        const z64s own = std::min(z64s((done + length / 2) / around * mostSides), mostSides - 1);
        done += length;
        if (length > 0) {
            if (own != last) TRY(sides_.append({}));
            last = own;
            Side& side = sides_[sides_.size() - 1];
            side.along += edgeOf(i);
            side.place += length / 2 * (at(facets_[i].b) + at(facets_[i].c));
            side.length += length;
        }
        sideOf_[facets_[i].b] = z8u(sides_.size());
        farthest_ = std::max(farthest_, lengthOf(at(facets_[i].b)));
    }
    for (Side& side : sides_) side.place = 1 / side.length * side.place;

    zPoint3d64f sum = {};
    around = 0;
    for (z64s i = 0; i < sides_.size(); ++i) {
        const zPoint3d64f from = sides_[i].place, to = sides_[(i + 1) % sides_.size()].place;
        sum += 0.5 * cross(from, to);
        area_ += lengthOf(cross(from, to)) / 2;
        around += lengthOf(to - from);
        radius_ = std::max(radius_, lengthOf(from));
    }
    if (!(lengthOf(sum) > 0)) return 1;
    normal_ = (dot(sum, outwards) < 0 ? -1 : 1) * normalized(sum); // facets may have been turned since
    share_ = lengthOf(sum) / area_;
    halfWidth_ = 2 * lengthOf(sum) / around;
    for (Side& side : sides_) {
        side.length = lengthOf(side.along);
        side.along = normalized(side.along);
        side.inwards = normalized(cross(normal_, side.along));
    }
    return 1;
}

// Of the border.
zPoint3d64f BeyondLids::thinnestAxis(z64f& thickness) const {
    z64f spread[9] = {}, axes[9];
    for (const Side& side : sides_) {
        const z64f place[] = {side.place.x, side.place.y, side.place.z};
        for (z32s i = 0; i < 9; ++i) spread[i] += side.length * place[i / 3] * place[i % 3];
    }
    thickness = 2 * radius_;
    if (RvoGeomMath_JacobiEigen(spread, axes, 1e-12 * (spread[0] + spread[4] + spread[8]), 3, 100) != 1)
        return {};
    z32s thin = 0;
    for (const z32s axis : {1, 2})
        if (spread[4 * axis] < spread[4 * thin]) thin = axis;
    const zPoint3d64f axis = {axes[thin], axes[3 + thin], axes[6 + thin]};
    const auto [low, high] =
        std::ranges::minmax(sides_, {}, [=](const Side& s) { return dot(s.place, axis); });
    thickness = dot(high.place - low.place, axis);
    return axis;
}

// Near the border, at most about half as far from it as from there to the middle.
void BeyondLids::lookAround() {
    const auto areaOf = [&](const RvoBcdFacet& f) {
        return 0.5 * cross(at(f.b) - at(f.a), at(f.c) - at(f.a));
    };
    const z32s count = z32s(points_.count);
    eachNear(firstLid_, farthest_, false, [&](z64s i) {
        const RvoBcdFacet& f = facets_[i];
        if (!isValid(f, count) || !(sideOf_[f.a] | sideOf_[f.b] | sideOf_[f.c])) return;
        for (const auto corner : facetCorners)
            if (const z8u side = sideOf_[f.*corner]) sides_[side - 1].normal += areaOf(f);
    });
    for (Side& side : sides_) side.normal = normalized(side.normal);

    const z64f reach = 0.6 * halfWidth_;
    eachNear(firstLid_, radius_ + reach, false, [&](z64s i) {
        const RvoBcdFacet& f = facets_[i];
        if (!isValid(f, count)) return;
        const zPoint3d64f place = 1 / 3.0 * (at(f.a) + at(f.b) + at(f.c));
        if (dot(place, place) > (radius_ + reach) * (radius_ + reach)) return;
        Side& side = *std::ranges::min_element(
            sides_, {}, [=](const Side& s) { return dot(place - s.place, place - s.place); });
        const zPoint3d64f area = areaOf(f);
        const z64f size = lengthOf(area), along = dot(place - side.place, side.along);
        const z64f distance = lengthOf(place - side.place - along * side.along);
        if (distance > reach || std::abs(along) > side.length) return;
        if (!(dot(area, side.normal) > 0.5 * size)) return; // it belongs to another face
        const bool isClose = distance < reach / 2;
        (isClose ? side.close : side.far) += area;
        (isClose ? side.closeDistance : side.farDistance) += distance * size;
    });
}

void BeyondLids::findSlopes() {
    for (Side& side : sides_) {
        const auto slopeOf = [&](zPoint3d64f normal) {
            return std::atan2(-dot(normal, side.inwards), dot(normal, normal_));
        };
        const z64f close = lengthOf(side.close), far = lengthOf(side.far);
        side.slope = slopeOf(close > 0 ? side.close : side.normal);
        if (close > 0 && far > 0) {
            const z64f closeDistance = side.closeDistance / close, farDistance = side.farDistance / far;
            const z64f bend = (slopeOf(side.far) - side.slope) / (farDistance - closeDistance);
            if (bend * side.slope > 0) { // else it flares out, which it won't do for ever
                side.bend = bend;
                side.slope -= bend * closeDistance;
            }
        }
        side.isSteep = std::abs(side.slope) > steep && std::abs(side.bend) * halfWidth_ < almostStraight;
    }
}

// Whether the facet belongs to another lid that is about as large as this one.
bool BeyondLids::isLidLike(z64s facet) const {
    constexpr z64f mostLarger = 1.5;
    if (facet < firstLid_) return false;
    z64s begin = facet, end = facet;
    while (begin > firstLid_ && facets_[begin - 1].a == facets_[facet].a) --begin;
    while (end < facets_.count && facets_[end].a == facets_[facet].a) ++end;
    const z64f own = areaOfLid(begin_, end_), area = areaOfLid(begin, end);
    return area < mostLarger * own && own < mostLarger * area;
}

void BeyondLids::followRays(Ray* rays, z64s count) {
    const z64f near = touching * halfWidth_;
    const RvoTransform3D frame = RvoGeomCommon_TiltTransform3D(normal_.x, normal_.y, normal_.z);
    const auto inFrame = [&](zPoint3d64f p) { return vectorToInner(frame, p); };
    for (z64s i = 0; i < count; ++i) rays[i].from = inFrame(rays[i].from);
    const zPoint3d64f across = axisX(frame);
    const z32s part = parts_.rootOf(facets_[begin_].a);
    eachNear(facets_.count, radius_, true, [&](z64s i) {
        const RvoBcdFacet& f = facets_[i];
        if ((i >= begin_ && i < end_) || !isValid(f, z32s(points_.count))) return;
        const auto [left, right] =
            std::minmax({dot(at(f.a), across), dot(at(f.b), across), dot(at(f.c), across)});
        if (left > radius_ || right < -radius_) return;
        const zPoint3d64f a = inFrame(at(f.a)), b = inFrame(at(f.b)), c = inFrame(at(f.c));
        for (Ray& ray : std::span(rays, size_t(count))) {
            const auto side = [&](zPoint3d64f p, zPoint3d64f q) {
                return (p.x - ray.from.x) * (q.y - ray.from.y) - (p.y - ray.from.y) * (q.x - ray.from.x);
            };
            const z64f u = side(b, c), v = side(c, a), w = side(a, b);
            if ((u > 0) != (v > 0) || (v > 0) != (w > 0) || u + v + w == 0) continue;
            const z64f height = (u * a.z + v * b.z + w * c.z) / (u + v + w) - ray.from.z;
            const z32s own = parts_.rootOf(f.a);
            const bool isOther = own != part;
            if (std::abs(height) < near && !isOther) continue;
            Facing& facing = height > 0 ? ray.above : ray.below;
            if (std::abs(height) < facing.distance) facing = {std::abs(height), i >= firstLid_, isLidLike(i)};
            if (u + v + w < 0) {
                if (height > -near) ray.backAbove = std::min(ray.backAbove, height);
                if (height < near && -height < ray.backBelow) ray.backBelow = -height, ray.backPart = own;
            } else if (i < firstLid_ && isOther && std::abs(height) < std::abs(ray.seen)) {
                ray.seen = height, ray.seenPart = own;
            }
        }
    });
}

// Above a lid only another one ends the body, below it any surface does. Both lids of a pipe's wall lie in
// one plane and don't face each other.
zResult BeyondLids::findFacing() {
    constexpr z64s count = 7;
    Ray rays[2 * count]; // those further out see the steps of bores
    for (z64s i = 0; i < 2 * count; ++i)
        rays[i].from = (i < count ? 0.6 : 0.8) * sides_[i % count * sides_.size() / count].place;
    followRays(rays, 2 * count);
    for (const bool isAbove : {true, false}) {
        distances_.clear();
        z64s lids = 0, equal = 0;
        for (const Ray& ray : std::span(rays, count)) {
            const Facing& facing = isAbove ? ray.above : ray.below;
            if (facing.distance == HUGE_VAL || (isAbove && !facing.isLid)) continue;
            TRY(distances_.append(facing.distance));
            lids += facing.isLid;
            equal += facing.isEqual;
        }
        const z64s half = distances_.size() / 2;
        Facing& found = isAbove ? above_ : below_;
        found = {};
        if (2 * distances_.size() > count) found = {medianOf(distances_), lids > half, equal > half};
    }
    for (const std::span<const Ray> circle : {std::span(rays, count), std::span(rays + count, count)}) {
        distances_.clear();
        for (const Ray& ray : circle) {
            // The lid of what shows lies on its back, or in front of the tip that a drill has left below.
            const bool isTip = ray.seen < 0 && ray.backPart == ray.seenPart;
            const z64f back = ray.seen > 0 ? ray.backAbove : ray.backBelow,
                       slack = isTip ? halfWidth_ : 5 * touching * halfWidth_;
            if (ray.seen == HUGE_VAL || !(std::abs(ray.seen) < back + slack)) continue;
            TRY(distances_.append(ray.seen));
            seenPart_ = ray.seenPart;
        }
        seen_ = 2 * distances_.size() > count ? medianOf(distances_) : 0;
        if (seen_ != 0) break;
    }
    return 1;
}

// How far a side's surface is from the lid at this distance from the border.
z64f BeyondLids::riseOf(const Side& side, z64f distance) const {
    const z64f slope = std::abs(side.slope), bend = std::abs(side.bend);
    if (side.isSteep) return HUGE_VAL;
    if (bend * halfWidth_ < flat) return std::tan(std::min(slope, steep)) * distance;
    const z64f sine = std::max(std::sin(slope) - bend * distance, -1.0); // along a circle
    return std::max(std::sqrt(1 - sine * sine) - std::cos(slope), 0.0) / bend;
}

// Sides that are near matter most.
BeyondLids::Height BeyondLids::heightAt(zPoint3d64f place) const {
    Height sum;
    z64f weights = 0, known = 0;
    for (const Side& side : sides_) {
        const zPoint3d64f from = place - side.place;
        const z64f weight = side.length / std::max(dot(from, from), 1e-6 * radius_ * radius_);
        const z64f sign = side.slope > 0 ? 1 : -1;
        const Facing& facing = side.slope > 0 ? above_ : below_;
        const z64f rise = riseOf(side, std::max(dot(from, side.inwards), 0.0));
        weights += weight;
        if (!facing.isLid && std::abs(side.slope) > folded) continue;
        if (facing.isLid && rise > facing.distance / 2) // the other lid tells of its half
            sum.gap += weight * sign * facing.distance / 2;
        else if (facing.distance > 0)
            sum.surface += weight * sign * std::min(rise, facing.distance);
        else if (!side.isSteep)
            sum.surface += weight * sign * rise;
        if (side.isSteep && !facing.isLid) sum.openEnd += weight;
        if (!side.isSteep || facing.distance > 0) known += weight;
    }
    const z64f counted = std::max(known, weights / 2); // walls beside it tell little
    return {sum.surface / counted, sum.gap / counted, sum.openEnd / weights};
}
