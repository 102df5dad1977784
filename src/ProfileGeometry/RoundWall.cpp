#include "ProfileGeometry/RoundWall.h"

#include "Filtering/MapRegion.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

FittedConic stretched(const FittedConic& e, const zPoint64f& along, z64f times) {
    const z64f c = std::cos(e.angle), s = std::sin(e.angle), a = 1 / (e.major * e.major),
               b = 1 / (e.minor * e.minor), less = 1 / times - 1;
    const z64f xx = c * c * a + s * s * b, xy = c * s * (a - b), yy = s * s * a + c * c * b;
    // (1 + less t t') M (1 + less t t')
    const zPoint64f mt = {xx * along.x + xy * along.y, xy * along.x + yy * along.y};
    const z64f tmt = along.x * mt.x + along.y * mt.y;
    const auto at = [&](z64f m, z64f ti, z64f tj, z64f mi, z64f mj) {
        return m + less * (ti * mj + mi * tj) + less * less * tmt * ti * tj;
    };
    const z64f newXx = at(xx, along.x, along.x, mt.x, mt.x), newXy = at(xy, along.x, along.y, mt.x, mt.y),
               newYy = at(yy, along.y, along.y, mt.y, mt.y);
    const z64f mean = (newXx + newYy) / 2, half = (newXx - newYy) / 2, root = std::hypot(half, newXy);
    FittedConic made = e;
    made.major = 1 / std::sqrt(std::max(mean - root, 1e-300));
    made.minor = 1 / std::sqrt(mean + root);
    made.angle = root > 1e-12 * mean ? std::atan2(-newXy, -half) / 2 : 0;
    return made;
}

z64f meanRadius(const FittedConic& e) { return (e.major + e.minor) / 2; }

struct SidePoint {
    zPoint64f place; // from the middle that was known first, mm
    z64f depth;      // 0 on the surface, 1 beyond the wall
};

// How far a point lies from the axis, on a circle as large as the ellipse.
class RoundDistance {
public:
    explicit RoundDistance(const FittedConic& e)
        : e_(e), cosine_(std::cos(e.angle)), sine_(std::sin(e.angle)) {}
    z64f operator()(z64f x, z64f y) const {
        return std::hypot((cosine_ * x + sine_ * y) / e_.major, (cosine_ * y - sine_ * x) / e_.minor) *
               meanRadius(e_);
    }

private:
    FittedConic e_;
    z64f cosine_, sine_;
};

// Moves and shapes the ellipse so that all points at one depth lie equally far from the axis.
class AxisFit {
public:
    // `area` is that of the map for each point.
    AxisFit(const Buffer<SidePoint>& points, z64f pitch, z64f area, z64f noise)
        : points_(points), pitch_(pitch), area_(area), top_(std::clamp(4 * noise, 0.02, 0.1)) {}

    bool fit(FittedConic& e) {
        constexpr z32s rounds = 12;
        z64f limit = 0.3 * meanRadius(e);
        std::fill_n(profile_, bins, meanRadius(e));
        for (z32s round = 0; round < rounds; ++round)
            if (!step(e, limit)) return false;
        return uncertainty_ < 0.2 * pitch_;
    }

private:
    static constexpr z32s bins = 24, unknowns = 4;
    static constexpr z64f bottom = 0.92; // depth

    bool isBetween(const SidePoint& p) const { return p.depth > top_ && p.depth < bottom; }
    z32s binOf(const SidePoint& p) const { return toInt32((p.depth - top_) / (bottom - top_) * bins); }
    struct Equation {
        z32s bin;
        z64f terms[unknowns], value;
    };
    template <class Visit> void forEach(const FittedConic& e, Visit&& visit) const {
        const RoundDistance distance(e);
        for (const SidePoint& p : points_) {
            if (!isBetween(p)) continue;
            const z64f x = p.place.x - e.centreX, y = p.place.y - e.centreY, away = std::hypot(x, y);
            if (!(away > 0)) continue;
            const z64f c = x / away, s = y / away;
            const z32s bin = std::clamp(binOf(p), 0, bins - 1);
            visit(Equation{bin, {c, s, c * c - s * s, 2 * c * s}, distance(x, y)});
        }
    }

    bool step(FittedConic& e, z64f& limit) {
        constexpr z64s fewest = 60;
        constexpr z64f loosest = 8, leastWidth = 0.3; // pixels of the sides that are seen everywhere
        Equation sums[bins] = {};
        z64f counts[bins] = {};
        forEach(e, [&](const Equation& one) {
            if (std::abs(one.value - profile_[one.bin]) > limit) return;
            for (z32s i = 0; i < unknowns; ++i) sums[one.bin].terms[i] += one.terms[i];
            sums[one.bin].value += one.value;
            counts[one.bin] += 1;
        });
        LinearFit<unknowns> all;
        z64f sides[8] = {};
        forEach(e, [&](const Equation& one) {
            if (std::abs(one.value - profile_[one.bin]) > limit) return;
            const z64f count = counts[one.bin];
            z64f terms[unknowns];
            for (z32s i = 0; i < unknowns; ++i) terms[i] = one.terms[i] - sums[one.bin].terms[i] / count;
            all.add(terms, one.value - sums[one.bin].value / count);
            const z64f c = one.terms[0], s = one.terms[1];
            ++sides[(c > 0) + 2 * (s > 0) + 4 * (std::abs(c) > std::abs(s))];
        });
        const z64f around = 2 * std::numbers::pi * meanRadius(e) * pitch_ / area_;
        for (const z64f count : sides)
            if (count < leastWidth * around / 8) return false;
        z64f change[unknowns];
        if (all.weight() < fewest || !all.solve(change)) return false;
        uncertainty_ = 0;
        for (z32s i = 0; i < unknowns; ++i) {
            const z64f looseness = all.looseness(i);
            if (looseness > loosest) return false;
            uncertainty_ = std::max(uncertainty_, all.rms() * std::sqrt(looseness / all.squareOf(i)));
        }
        for (z32s i = 0; i < bins; ++i)
            if (counts[i] > 0) profile_[i] = sums[i].value / counts[i];
        e.centreX += change[0], e.centreY += change[1];
        const z64f oval = (e.major - e.minor) / 2, a = oval * std::cos(2 * e.angle) + change[2],
                   b = oval * std::sin(2 * e.angle) + change[3], mean = meanRadius(e);
        e.major = mean + std::hypot(a, b), e.minor = mean - std::hypot(a, b);
        e.angle = std::atan2(b, a) / 2;
        limit = std::max(3 * all.rms(), 0.5 * pitch_);
        return e.minor > 0.5 * e.major;
    }

    const Buffer<SidePoint>& points_;
    z64f pitch_, area_, top_; // mm, mm², depth
    z64f uncertainty_ = 0;
    z64f profile_[bins]; // how far from the axis the points at each depth lie
};

// Lays the ellipse through the rim of a wall that stands upright: in each direction between the surface and
// what lies beyond. Where a sensor leans, the rim hides a strip of that on one side.
class RimFit {
public:
    // What lies beyond is seen `aside` of where it would be without a lean, mm. `area` is that of the map for
    // each point.
    RimFit(const Buffer<SidePoint>& points, const RoundWall& wall, z64f pitch, z64f area,
           const zPoint3d64f& aside)
        : points_(points),
          wall_(wall),
          pitch_(pitch),
          area_(area),
          aside_(std::hypot(aside.x, aside.y)),
          lean_{aside.x / aside_, aside.y / aside_} {}

    // Keeps its shape, and moves it along the lean only.
    zResult fit(FittedConic& e, bool& isFound) {
        constexpr z32s rounds = 30;
        isFound = false;
        TRY(findGaps(e));
        if (isSlanting_) return 1;
        z64f moved = 0, radius = meanRadius(e);
        for (z32s round = 0; round < rounds; ++round)
            if (!step(moved, radius)) return 1;
        isFound = true;
        const z64f size = radius / meanRadius(e);
        e.centreX += moved * lean_.x, e.centreY += moved * lean_.y;
        e.major *= size, e.minor *= size;
        return 1;
    }

private:
    static constexpr z32s directions = 90, places = 512;
    struct Gap {
        z64f from, to; // the distances from the middle where fewest points are on the wrong side, mm
        bool exists;
    };

    z64f alongLean(z32s direction) const {
        const z64f turn = ((direction + 0.5) / directions - 0.5) * 2 * std::numbers::pi;
        return std::cos(turn) * lean_.x + std::sin(turn) * lean_.y;
    }

    z64f hiddenAt(z32s direction) const { // width of the strip
        return std::max((wall_.isHole ? -aside_ : aside_) * alongLean(direction), 0.0);
    }

    // Where the wall stands along the sensor's view, and not square to the surface, both sides overlap
    // opposite the strips that would be hidden.
    zResult findGaps(const FittedConic& e) {
        constexpr z64f halfWay = 0.5, between = 0.3; // depth; how far from that points are of one side
        Buffer<z32s> sums;                           // of points beyond the wall, less those before it
        TRY(sums.allocate(directions * places));
        z32s inner[directions] = {}; // points that belong inside
        const RoundDistance distance(e);
        const z64f step = (wall_.outer - wall_.inner) / places;
        for (const SidePoint& p : points_) {
            const z64f x = p.place.x - e.centreX, y = p.place.y - e.centreY,
                       turn = std::atan2(y, x) / (2 * std::numbers::pi) + 0.5;
            const z32s direction = std::min(toInt32(turn * directions), directions - 1),
                       place = toInt32(std::floor((distance(x, y) - wall_.inner) / step));
            if (place < 0 || place >= places) continue;
            // Where the wall is hidden, these are means of both sides, between rows that lie far apart.
            if (std::abs(p.depth - halfWay) < between && hiddenAt(direction) > pitch_) continue;
            const bool isInner = (p.depth > halfWay) == wall_.isHole;
            sums[direction * places + place] += isInner ? -1 : 1;
            inner[direction] += isInner;
        }
        z64f overlap = 0, overlapping = 0; // points: expected and found
        for (z32s i = 0; i < directions; ++i) {
            z32s errors = 0, least = 0, first = 0, last = 0;
            for (z32s place = 0; place < places; ++place) {
                errors += sums[i * places + place];
                if (errors < least) least = errors, first = place + 1;
                if (errors == least) last = place + 1;
            }
            if (const z64f width = hiddenAt((i + directions / 2) % directions); width > 0) {
                overlap += width * 2 * std::numbers::pi * meanRadius(e) / directions / area_;
                overlapping += inner[i] + least;
            }
            Gap& gap = gaps_[i];
            gap = {wall_.inner + first * step, wall_.inner + last * step, first > 0 && last < places};
            if (wall_.isHole)
                gap.from = std::min(gap.from + hiddenAt(i), gap.to);
            else
                gap.to = std::max(gap.to - hiddenAt(i), gap.from);
        }
        z64f widths[directions];
        std::ranges::transform(gaps_, widths, [](const Gap& gap) { return gap.to - gap.from; });
        std::nth_element(widths, widths + directions / 4, widths + directions);
        usual_ = widths[directions / 4];
        isSlanting_ = overlapping > overlap / 2;
        return 1;
    }

    bool step(z64f& moved, z64f& radius) {
        constexpr z64f farthest = 3, widest = 2; // pixels
        constexpr z64f loosest = 4;
        constexpr z32s fewest = directions / 4; // a sensor that loses the rim shows it nowhere
        z32s narrow = 0;
        LinearFit<2> all;
        for (z32s i = 0; i < directions; ++i) {
            const Gap& gap = gaps_[i];
            if (!gap.exists) continue;
            const z64f along = alongLean(i), expected = radius + moved * along, width = gap.to - gap.from,
                       middle = (gap.from + gap.to) / 2, free = std::max(width - usual_, 0.0) / 2,
                       miss = std::clamp(expected, middle - free, middle + free) - expected;
            const bool isNarrow = width < widest * pitch_;
            if ((miss != 0 || isNarrow) && std::abs(miss) < farthest * pitch_) all.add({1, along}, miss);
            narrow += isNarrow;
        }
        z64f change[2];
        if (narrow < fewest || !all.solve(change) || all.looseness(0) > loosest) return false;
        radius += change[0], moved += change[1];
        return true;
    }

    const Buffer<SidePoint>& points_;
    const RoundWall& wall_;
    z64f pitch_, area_, usual_ = 0; // mm, mm²; the width of gaps where the wall is seen
    bool isSlanting_ = false;
    z64f aside_;     // above 0
    zPoint64f lean_; // of length 1
    Gap gaps_[directions];
};

// For some depths, how far from the axis the surface reaches them: where the fewest points are on the wrong
// side. The wall stands where many depths are reached at once, in all directions.
class WallPlace {
public:
    // `area` is that of the map for each point. Sides narrower than `narrow` may only be smeared: their
    // middle counts.
    WallPlace(const Buffer<SidePoint>& points, const RoundWall& wall, z64f area, z64f narrow)
        : points_(points), wall_(wall), area_(area), narrow_(narrow) {}

    z64f radius = 0, slack = 0; // where nothing is seen between both sides, it may stand anywhere within this
    z64f top = 0, bottom = 0;   // the radius at both ends
    bool isNarrow = false, isEven = false;
    z64f unround = 0,
         uneven = 0; // how far the wall is from one circle at each depth; from one at all of them

    zResult find(const FittedConic& e) {
        counts_.clear();
        TRY(counts_.allocate((depths + 1) * places));
        const RoundDistance distance(e);
        step_ = (wall_.outer - wall_.inner) / places;
        for (const SidePoint& p : points_) {
            const z64f away = distance(p.place.x - e.centreX, p.place.y - e.centreY);
            const z32s place =
                toInt32(std::floor((wall_.isHole ? wall_.outer - away : away - wall_.inner) / step_));
            const z32s depth = std::clamp(toInt32(std::floor(p.depth * (depths + 1))), 0, depths);
            if (place >= 0 && place < places) ++counts_[depth * places + place];
        }
        slack = 0;
        for (z32s i = 0; i < depths; ++i) reach(i);
        const z64f around = 2 * std::numbers::pi * meanRadius(e);
        z32s best = 0;
        uneven = HUGE_VAL;
        for (z32s i = 0; i + window < depths; ++i) {
            const z64f unroundHere = misfit(i, around), sum = width(i) + unroundHere;
            if (sum < uneven) best = i, uneven = sum, unround = unroundHere;
        }
        const z64f all = std::abs(reached_[depths - 1] - reached_[0]) * step_;
        z64f found = reached_[depths / 2]; // where it falls evenly
        isNarrow = all < narrow_;
        isEven = !isNarrow && width(best) >= 0.5 * all * window / (depths - 1);
        if (!isNarrow && !isEven) {
            found = 0;
            for (z32s i = best; i <= best + window; ++i) found += reached_[i] / (window + 1);
        }
        radius = radiusAt(found);
        top = radiusAt(reached_[0]), bottom = radiusAt(reached_[depths - 1]);
        return 1;
    }

private:
    static constexpr z32s depths = 15, places = 1024, window = 3;

    z64f radiusAt(z64f place) const {
        return wall_.isHole ? wall_.outer - place * step_ : wall_.inner + place * step_;
    }
    z64f width(z32s first) const { return std::abs(reached_[first + window] - reached_[first]) * step_; }

    // In places, from the surface's side on.
    void reach(z32s depth) {
        z64s all = 0, errors = 0, least = 0, first = 0, last = 0; // were it to lie before all places
        for (z32s place = 0; place < places; ++place) {
            for (z32s i = 0; i <= depths; ++i) {
                const z32s count = counts_[i * places + place];
                errors += i > depth ? count : -count;
                all += i > depth ? 0 : count;
            }
            if (errors < least) least = errors, first = place + 1;
            if (errors == least) last = place + 1;
        }
        slack = std::max(slack, z64f(last - first) * step_ / 2);
        reached_[depth] = z64f(first + last) / 2;
        errors_[depth] = all + least;
    }

    // How far the points of some depths lie from their circles on average, by those on the wrong side. Where
    // a part of the rim isn't seen, the rest of it counts.
    z64f misfit(z32s first, z64f around) const {
        constexpr z64f leastSeen = 0.1;
        const z32s middle = toInt32((reached_[first] + reached_[first + window]) / 2),
                   near = toInt32(narrow_ / 2 / step_) + 1, from = std::max(middle - near, 0),
                   to = std::min(middle + near, places);
        z64s seen = 0, errors = 0;
        for (z32s i = 0; i <= depths; ++i)
            for (z32s place = from; place < to; ++place) seen += counts_[i * places + place];
        for (z32s i = first; i <= first + window; ++i) errors = std::max(errors, errors_[i]);
        const z64f expected = around * 2 * near * step_ / area_;
        return z64f(errors) * area_ / around / std::max(z64f(seen) / expected, leastSeen);
    }

    const Buffer<SidePoint>& points_;
    const RoundWall& wall_;
    z64f area_, narrow_, step_ = 0; // mm², mm
    z64f reached_[depths];          // places
    z64s errors_[depths];           // points
    Buffer<z32s> counts_;           // of points, by their depth and place
};

// The part of the map that it lies in, with both heights.
MapRegion boxOf(const RoundWall& wall, const PlaneView& view, const Map<z32s>& heights) {
    zPoint64f low = {1e30, 1e30}, high = {-1e30, -1e30};
    for (const z64f x : {-wall.outer, wall.outer})
        for (const z64f y : {-wall.outer, wall.outer})
            for (const z64f z : {wall.surface, wall.beyond}) {
                const zPoint3d64f corner =
                    view.mapPlace({wall.outline.centreX + x, wall.outline.centreY + y, z});
                low = {std::min(low.x, corner.x), std::min(low.y, corner.y)};
                high = {std::max(high.x, corner.x), std::max(high.y, corner.y)};
            }
    const auto clampTo = [](z64f place, z64s count) {
        return z32s(std::clamp<z64s>(toInt64(place), 0, count));
    };
    return {clampTo(low.x, heights.columns), clampTo(low.y, heights.rows),
            clampTo(high.x + 2, heights.columns), clampTo(high.y + 2, heights.rows)};
}

}

PlaneView::PlaneView(const FittedPlane& plane, const zPoint3d64f& scale)
    : scale_(scale),
      slopeX_(plane.slopeX * scale.z / scale.x),
      slopeY_(plane.slopeY * scale.z / scale.y),
      stretch_(std::sqrt(1 + slopeX_ * slopeX_ + slopeY_ * slopeY_)) {
    const z64f slope = std::hypot(slopeX_, slopeY_);
    if (slope > 0) uphill_ = {slopeX_ / slope, slopeY_ / slope};
}

zPoint3d64f PlaneView::see(z64f column, z64f row, z64f levelled) const {
    const z64f height = levelled * scale_.z / stretch_, aside = height / stretch_;
    const z64f x = column * scale_.x + aside * slopeX_, y = row * scale_.y + aside * slopeY_;
    const z64f more = (stretch_ - 1) * (x * uphill_.x + y * uphill_.y);
    return {x + more * uphill_.x, y + more * uphill_.y, height};
}

zPoint3d64f PlaneView::mapPlace(const zPoint3d64f& seen) const {
    const z64f less = (1 / stretch_ - 1) * (seen.x * uphill_.x + seen.y * uphill_.y),
               aside = seen.z / stretch_;
    return {(seen.x + less * uphill_.x - aside * slopeX_) / scale_.x,
            (seen.y + less * uphill_.y - aside * slopeY_) / scale_.y, seen.z * stretch_ / scale_.z};
}

FittedConic PlaneView::see(const FittedConic& onMap) const {
    FittedConic made = stretched(onMap, uphill_, stretch_);
    made.major *= scale_.x, made.minor *= scale_.x;
    return made;
}
FittedConic PlaneView::onMap(const FittedConic& seen) const {
    FittedConic made = stretched(seen, uphill_, 1 / stretch_);
    made.major /= scale_.x, made.minor /= scale_.x;
    return made;
}

zResult RoundWall::refine(const Map<z32s>& heights, const Map<z16s>& mask, const HeightLevels& levels,
                          const PlaneView& view) {
    constexpr z64f enough = 1e6, leaning = 1.00015; // 1 degree
    const zPoint64f middle = {outline.centreX, outline.centreY};
    const MapRegion box = boxOf(*this, view, heights);
    const z64s step = toInt64(std::sqrt(z64f(box.width() * box.height()) / enough)) + 1;
    Buffer<SidePoint> points;
    const RoundDistance distance(outline);
    // Those with data or without, which lie `beyond`.
    const auto collect = [&](bool isSeen, z64f bottom) -> zResult {
        for (z64s y = box.y0; y < box.y1; y += step) {
            const HeightLevels::Row plane = levels.row(y);
            for (z64s x = box.x0; x < box.x1; x += step) {
                if ((mask.at(y, x) > 0) != isSeen) continue;
                const z64f levelled =
                    isSeen ? plane.levelled(z32s(x), heights.at(y, x)) : view.mapPlace({0, 0, beyond}).z;
                const zPoint3d64f seen = view.see(z64f(x), z64f(y), levelled);
                const zPoint64f place = {seen.x - middle.x, seen.y - middle.y};
                const z64f away = distance(place.x, place.y);
                if (away < inner || away > outer) continue;
                TRY(points.append({place, bottom * (surface - seen.z) / (surface - beyond)}));
            }
        }
        return 1;
    };
    const z64f deviation = view.see(0, 0, levels.deviation).z;
    if (isOpen) {
        constexpr z64f share = 0.95, edge = 0.5; // of the sides; how deep they count
        beyond = surface - 1;
        TRY(collect(true, 1));
        Buffer<z64f> depths;
        for (const SidePoint& p : points)
            if (p.depth > 4 * deviation) TRY(depths.append(p.depth));
        constexpr z64s fewest = 20;
        if (depths.size() < fewest) return 1; // there is no more than an edge
        z64f* const lowest = &depths[z64s(share * z64f(depths.size() - 1))];
        std::nth_element(depths.begin(), lowest, depths.end());
        beyond = surface - *lowest;
        points.clear();
        TRY(collect(true, edge));
        TRY(collect(false, 1));
    } else {
        TRY(collect(true, 1));
    }
    const zPoint3d64f pixel = view.see(1, 1, 0);
    const z64f noise = deviation / (surface - beyond), area = pixel.x * pixel.y * z64f(step * step);
    FittedConic found = outline;
    found.centreX = found.centreY = 0;
    const auto move = [&] {
        FittedConic moved = found;
        const bool isMoved = AxisFit(points, pixel.x, area, noise).fit(moved);
        if (isMoved) found = moved;
        return isMoved;
    };
    constexpr z64f smeared = 4, sure = 0.5, round = 0.3, upright = 0.9, mostAside = 1; // pixels
    const zPoint3d64f aside = view.see(0, 0, view.mapPlace({0, 0, beyond - surface}).z);
    WallPlace wall(points, *this, area, smeared * pixel.x);
    TRY(wall.find(found));
    const FittedConic known = found;
    // Half way down, a short thread lies to one side of its axis.
    bool isMoved = false, isOfRim = false;
    if (wall.isNarrow && std::hypot(aside.x, aside.y) > mostAside * pixel.x)
        TRY(RimFit(points, *this, std::max(pixel.x, pixel.y) * z64f(step), area, aside).fit(found, isOfRim));
    if (!isOfRim && (view.lean() > leaning || (!wall.isNarrow && wall.unround > round * pixel.x)))
        isMoved = move();
    const z64f unround = wall.unround;
    if (isMoved || isOfRim) TRY(wall.find(found));
    // Points at one depth of a thread don't lie round its axis. The outline of a stud does all the same.
    if (isMoved && !isHole && wall.unround > unround) {
        found = known, isMoved = false;
        TRY(wall.find(found));
    }
    isEven = wall.isEven;
    if (!wall.isNarrow && (isEven || wall.uneven > upright * pixel.x)) top = wall.top, bottom = wall.bottom;
    // Nothing is finer than the outline where the edge is sharp.
    const bool isSharp = wall.isNarrow && !isMoved &&
                         std::abs(wall.radius - meanRadius(found)) < sure * pixel.x * z64f(step) + wall.slack;
    if (isSharp && !isOfRim) return 1;
    const z64f size = isSharp ? 1 : wall.radius / meanRadius(found);
    outline = {middle.x + found.centreX, middle.y + found.centreY, found.major * size, found.minor * size,
               found.angle};
    return 1;
}
