#include "ProfileGeometry/RoundWall.h"

#include "Filtering/MapRegion.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

z64f meanRadius(const FittedConic& e) { return (e.major + e.minor) / 2; }

struct SidePoint {
    zPoint64f place; // from the middle that was known first, mm
    z64f depth;      // 0 on the surface, 1 beyond the wall
    bool isSeen;     // else it lies anywhere on its ray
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

    bool fit(FittedConic& found) {
        constexpr z32s rounds = 12;
        FittedConic e = found;
        z64f limit = 0.3 * meanRadius(e);
        std::fill_n(profile_, bins, meanRadius(e));
        for (z32s round = 0; round < rounds; ++round)
            if (!step(e, limit)) return false;
        if (uncertainty_ >= 0.2 * pitch_) return false;
        found = e;
        return true;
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
        const z64f round = 0.01 * pitch_ * pitch_;    // how far points at a depth of a chamfer spread, mm²
        Equation sums[bins] = {};
        z64f counts[bins] = {}, squares[bins] = {};
        forEach(e, [&](const Equation& one) {
            if (std::abs(one.value - profile_[one.bin]) > limit) return;
            for (z32s i = 0; i < unknowns; ++i) sums[one.bin].terms[i] += one.terms[i];
            sums[one.bin].value += one.value;
            squares[one.bin] += one.value * one.value;
            counts[one.bin] += 1;
        });
        LinearFit<unknowns> all;
        z64f sides[8] = {}, misses = 0, used = 0;
        forEach(e, [&](const Equation& one) {
            if (std::abs(one.value - profile_[one.bin]) > limit) return;
            const z64f count = counts[one.bin];
            z64f terms[unknowns];
            for (z32s i = 0; i < unknowns; ++i) terms[i] = one.terms[i] - sums[one.bin].terms[i] / count;
            const z64f mean = sums[one.bin].value / count, miss = one.value - mean,
                       spread = std::max(squares[one.bin] / count - mean * mean, 0.0);
            // Threads are round at no depth, and the chamfers above them at each.
            all.add(terms, miss, round / (round + spread));
            misses += miss * miss, used += 1;
            const z64f c = one.terms[0], s = one.terms[1];
            ++sides[(c > 0) + 2 * (s > 0) + 4 * (std::abs(c) > std::abs(s))];
        });
        const z64f around = 2 * std::numbers::pi * meanRadius(e) * pitch_ / area_;
        for (const z64f count : sides)
            if (count < leastWidth * around / 8) return false;
        z64f change[unknowns];
        if (used < fewest || !all.solve(change)) return false;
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
        limit = std::max(3 * std::sqrt(misses / used), 0.5 * pitch_);
        return e.minor > 0.5 * e.major;
    }

    const Buffer<SidePoint>& points_;
    z64f pitch_, area_, top_; // mm, mm², depth
    z64f uncertainty_ = 0;
    z64f profile_[bins]; // how far from the axis the points at each depth lie
};

// What the sensor sees at each pixel, at any depth: its ray leads on through the depths, and `aside` from
// the surface to beyond the wall, mm.
struct Rays {
    const Buffer<SidePoint>& points;
    zPoint64f aside;

    z64f length() const { return std::hypot(aside.x, aside.y); }
    // Where the ray of a point crosses a depth.
    zPoint64f placeAt(const SidePoint& p, z64f depth) const {
        return {p.place.x + (depth - p.depth) * aside.x, p.place.y + (depth - p.depth) * aside.y};
    }
};

constexpr z64f clearly = 0.7; // nearer to the rim

FittedConic resized(FittedConic e, z64f radius) {
    const z64f times = radius / meanRadius(e);
    e.major *= times, e.minor *= times;
    return e;
}

// Lays the ellipse through the rim of a wall. Whatever the sensor sees below a depth, it sees through the
// hole there, or beside the stud: the rim is seen all round, and never hidden. Below its first turn a
// thread's rim is round, too, though points at one depth of it lie on a spiral.
//
// Where a sensor leans, the rim at the wall's top is the wall's own; further down the top covers one side of
// it, but for walls that stand along the sensor's view.
class RimFit {
public:
    RimFit(const Rays& rays, const RoundWall& wall, z64f pitch)
        : rays_(rays),
          wall_(wall),
          pitch_(pitch),
          length_(rays.length()),
          lean_{length_ > 0 ? rays.aside.x / length_ : 1, length_ > 0 ? rays.aside.y / length_ : 0},
          directions_(std::clamp(toInt32(2 * std::numbers::pi * meanRadius(wall.outline) / (pixels * pitch)),
                                 least, most)) {}

    FittedConic found;
    z64f miss = HUGE_VAL; // how far it lies off the rim on average, in all directions, mm

    // At a depth of a wall that begins at another one.
    void fit(const FittedConic& start, z64f depth, z64f begin) {
        setDepth(depth, begin);
        // Threads, and walls that are seen in part, make outlines oval.
        const z64f radius = meanRadius(start);
        fitShape({start.centreX, start.centreY, radius, radius});
        if (start.major > start.minor) fitShape(start);
    }

private:
    static constexpr z32s least = 16, most = 90, places = 512;
    static constexpr z64f pixels = 3; // in each direction
    struct Gap {
        z64f from, to; // the distances from the middle where fewest points are on the wrong side, mm
        bool exists, isTopSeen;
    };
    struct Rim {
        z64f radius = 0, covered = 0;        // by the top, mm
        z64f moved = 0, aside = 0, miss = 0; // along the lean and across it
        bool isFound = false;
    };

    void setDepth(z64f depth, z64f begin) {
        depth_ = depth, away_ = depth * length_, covered_ = (depth - begin) * length_;
    }

    void fitShape(const FittedConic& start) {
        constexpr z64f farthest = 0.8, fitting = 0.35; // pixels that the rim lies off it
        findGaps(start);
        // Shadows begin at the rim that casts them, but where a sensor leans by more than a pixel, they hide
        // the wall as well. Without any, too little may be seen inside: then the surface's end tells.
        // Threads and chamfers may cover less of the rim than is known, and nothing does along the view.
        Rim rim;
        for (const bool isInside : {hasShadows_, !hasShadows_}) {
            if (isInside && (away_ > pitch_ || (!hasShadows_ && usual_ > pitch_))) continue;
            areShadowsInside_ = isInside;
            Rim next = find(start, covered_, false);
            for (const Rim& other : {find(start, 0, false), find(start, covered_, true)})
                if (other.isFound && !(next.isFound && other.miss > clearly * next.miss)) next = other;
            if (next.isFound) rim = next;
            if (rim.isFound && (!hasShadows_ || rim.miss < fitting * pitch_)) break;
        }
        areShadowsInside_ = false;
        if (!rim.isFound || rim.miss > farthest * pitch_ || rim.miss > clearly * miss) return;
        const z64f along = rim.covered > 0 ? rim.moved : rim.moved - away_;
        found = resized(start, rim.radius);
        found.centreX += along * lean_.x - rim.aside * lean_.y;
        found.centreY += along * lean_.y + rim.aside * lean_.x;
        miss = rim.miss;
    }

    // Along the lean and across it.
    zPoint64f towards(z32s direction) const {
        const z64f turn = ((direction + 0.5) / directions_ - 0.5) * 2 * std::numbers::pi, c = std::cos(turn),
                   s = std::sin(turn);
        return {c * lean_.x + s * lean_.y, s * lean_.x - c * lean_.y};
    }

    void findGaps(const FittedConic& e) {
        z32s sums[most][places] = {}; // of points beyond the wall, less those before it
        const RoundDistance distance(e);
        const z64f step = (wall_.outer - wall_.inner) / places;
        for (const SidePoint& p : rays_.points) {
            const zPoint64f at = rays_.placeAt(p, depth_);
            const z64f x = at.x - e.centreX, y = at.y - e.centreY,
                       turn = std::atan2(y, x) / (2 * std::numbers::pi) + 0.5;
            const z32s direction = std::min(toInt32(turn * directions_), directions_ - 1),
                       place = toInt32(std::floor((distance(x, y) - wall_.inner) / step));
            if (place < 0 || place >= places) continue;
            sums[direction][place] += (p.depth > depth_) == wall_.isHole ? -1 : 1;
        }
        for (z32s i = 0; i < directions_; ++i) {
            z32s errors = 0, least = 0, first = 0, last = 0;
            for (z32s place = 0; place < places; ++place) {
                errors += sums[i][place];
                if (errors < least) least = errors, first = place + 1;
                if (errors == least) last = place + 1;
            }
            const bool isInnerSeen = first > 0, isOuterSeen = last < places;
            gaps_[i] = {wall_.inner + first * step, wall_.inner + last * step, isInnerSeen && isOuterSeen,
                        wall_.isHole ? isOuterSeen : isInnerSeen};
        }
        z64f widths[most];
        std::transform(gaps_, gaps_ + directions_, widths, [](const Gap& gap) { return gap.to - gap.from; });
        std::sort(widths, widths + directions_);
        usual_ = widths[directions_ / 4];
        hasShadows_ = widths[3 * directions_ / 4] > usual_ + pitch_;
    }

    // From the middle to a circle that has moved.
    static z64f reach(z64f radius, const zPoint64f& moved, const zPoint64f& to) {
        const z64f beside = moved.x * to.y - moved.y * to.x;
        return moved.x * to.x + moved.y * to.y + std::sqrt(std::max(radius * radius - beside * beside, 0.0));
    }

    // Frees what the top covers once the rest is known, where that is more than a pixel.
    Rim find(const FittedConic& e, z64f covered, bool isFree) const {
        constexpr z32s rounds = 30, first = 10;
        Rim rim{.radius = meanRadius(e), .covered = covered, .moved = covered > 0 ? 0 : away_};
        for (z32s round = 0; round < rounds; ++round)
            if (!step(rim, isFree && round >= first && away_ > pitch_)) return rim;
        rim.isFound = true;
        return rim;
    }
    bool step(Rim& rim, bool isFree) const {
        constexpr z64f farthest = 3, widest = 2, nearest = 0.3, sharp = 0.7; // pixels
        const z64f loosest = isFree ? 20 : 4;
        const z32s fewest = directions_ / 4; // a sensor that loses the rim shows it nowhere
        // What a sensor loses lies below the rim, as shadows do.
        z64f narrow = 0, misses = 0;
        LinearFit<4> all(isFree ? 4 : 3);
        for (z32s i = 0; i < directions_; ++i) {
            const Gap& gap = gaps_[i];
            if (!(areShadowsInside_ ? gap.isTopSeen : gap.exists)) continue;
            const zPoint64f to = towards(i);
            const z64f own = reach(rim.radius, {rim.moved, rim.aside}, to),
                       top = reach(rim.radius, {rim.moved + rim.covered, rim.aside}, to);
            const bool isCovered = wall_.isHole ? top < own : top > own;
            const z64f expected = isCovered ? top : own, width = gap.to - gap.from,
                       beside = std::min({width, usual_, sharp * pitch_}) / 2,
                       free = areShadowsInside_ ? 0 : std::max(width - usual_, 0.0),
                       from = wall_.isHole ? gap.to - beside - free : gap.from + beside,
                       miss = std::clamp(expected, from, from + free) - expected;
            const bool isNarrow = areShadowsInside_ || width < widest * pitch_;
            misses += std::min(std::abs(miss), farthest * pitch_);
            // Chips and burrs lie far off, on one side.
            if (miss != 0 || isNarrow)
                all.add({1, to.x, to.y, isCovered ? to.x : 0}, miss,
                        1 / std::max(std::abs(miss), nearest * pitch_));
            narrow += isNarrow;
        }
        rim.miss = misses / directions_;
        z64f change[4] = {};
        if (narrow < fewest || !all.solve(change) || all.looseness(0) > loosest) return false;
        rim.radius += change[0], rim.moved += change[1], rim.aside += change[2];
        rim.covered = std::clamp(rim.covered + change[3], 0.0, away_);
        return true;
    }

    const Rays& rays_;
    const RoundWall& wall_;
    z64f pitch_, length_;
    zPoint64f lean_; // of length 1
    z32s directions_;
    z64f depth_ = 0, away_ = 0;    // and how far the rays lead aside down to it, mm
    z64f covered_ = 0, usual_ = 0; // by the top, mm; the width of gaps where the wall is seen
    Gap gaps_[most];
    bool hasShadows_ = false, areShadowsInside_ = false;
};

// For some depths, how far from the axis the surface reaches them: where the fewest points are on the wrong
// side. The wall stands where many depths are reached at once, in all directions.
class WallPlace {
public:
    // `area` is that of the map for each point. Narrow sides may only be smeared: their middle counts.
    WallPlace(const Rays& rays, const RoundWall& wall, z64f area, z64f pixel)
        : rays_(rays), wall_(wall), area_(area), pixel_(pixel), narrow_(smeared * pixel) {}

    z64f radius = 0, slack = 0; // where nothing is seen between both sides, it may stand anywhere within this
    z64f top = 0, bottom = 0;   // the radius at both ends
    bool isNarrow = false, isEven = false;
    z64f depth = 0, begin = 0; // where it stands, and where it begins
    z64f unround = 0,
         uneven = 0; // how far the wall is from one circle at each depth; from one at all of them

    void find(const FittedConic& e) {
        step_ = (wall_.outer - wall_.inner) / places;
        slack = 0;
        const z64f around = 2 * std::numbers::pi * meanRadius(e);
        for (z32s i = 0; i < depths; ++i) reach(e, i, around);
        z32s best = 0;
        uneven = HUGE_VAL;
        for (z32s i = 0; i + window < depths; ++i) {
            const z64f unroundHere = *std::max_element(misfits_ + i, misfits_ + i + window + 1),
                       sum = width(i) + unroundHere;
            if (sum < uneven) best = i, uneven = sum, unround = unroundHere;
        }
        const z64f all = std::abs(reached_[depths - 1] - reached_[0]) * step_;
        z64f found = reached_[depths / 2]; // where it falls evenly
        isNarrow = all < narrow_;
        isEven = !isNarrow && width(best) >= 0.5 * all * window / (depths - 1);
        depth = depthOf(depths / 2), begin = depthWhere(reached_[depths / 2]);
        if (!isNarrow && !isEven) {
            found = 0;
            for (z32s i = best; i <= best + window; ++i) found += reached_[i] / (window + 1);
            depth = depthOf(best + window / 2), begin = depthOf(best);
        }
        // No circle at any depth is a thread's own. Where nothing is seen beyond it, it ends at its crest.
        if (wall_.isOpen && wall_.isHole && !isEven && unround > spiral * pixel_ && rays_.length() < pixel_)
            found = reached_[depths - 1], depth = depthOf(depths - 1);
        radius = radiusAt(found);
        top = radiusAt(reached_[0]), bottom = radiusAt(reached_[depths - 1]);
    }

private:
    static constexpr z32s depths = 15, places = 1024, window = 3;
    static constexpr z64f smeared = 4, spiral = 0.3; // pixels

    // Where the side first comes near to a place, below a chamfer.
    z64f depthWhere(z64f place) const {
        z32s i = 0;
        while (i < depths / 2 && std::abs(reached_[i] - place) * step_ > narrow_ / 8) ++i;
        return z64f(i) / (depths + 1);
    }
    static z64f depthOf(z32s i) { return z64f(i + 1) / (depths + 1); }
    z64f radiusAt(z64f place) const {
        return wall_.isHole ? wall_.outer - place * step_ : wall_.inner + place * step_;
    }
    z64f width(z32s first) const { return std::abs(reached_[first + window] - reached_[first]) * step_; }

    // In places, from the surface's side on. And how far the wall is from that circle on average, by the
    // points on the wrong side. Where a part of the rim isn't seen, the rest of it counts.
    void reach(const FittedConic& e, z32s i, z64f around) {
        constexpr z64f leastSeen = 0.1;
        const RoundDistance distance(e);
        const z64f depth = depthOf(i);
        z32s before[places] = {}, behind[places] = {};
        z64s all = 0;
        for (const SidePoint& p : rays_.points) {
            const zPoint64f at = p.isSeen ? p.place : rays_.placeAt(p, depth);
            const z64f away = distance(at.x - e.centreX, at.y - e.centreY);
            const z32s place =
                toInt32(std::floor((wall_.isHole ? wall_.outer - away : away - wall_.inner) / step_));
            if (place < 0 || place >= places) continue;
            const bool isBehind = p.depth >= depth;
            ++(isBehind ? behind : before)[place];
            all += !isBehind;
        }
        z64s errors = 0, least = 0; // were it to lie before all places
        z32s first = 0, last = 0;
        for (z32s place = 0; place < places; ++place) {
            errors += behind[place] - before[place];
            if (errors < least) least = errors, first = place + 1;
            if (errors == least) last = place + 1;
        }
        slack = std::max(slack, z64f(last - first) * step_ / 2);
        reached_[i] = z64f(first + last) / 2;
        const z32s middle = toInt32(reached_[i]), near = toInt32(narrow_ / 2 / step_) + 1;
        z64s seen = 0;
        for (z32s place = std::max(middle - near, 0); place < std::min(middle + near, places); ++place)
            seen += before[place] + behind[place];
        const z64f expected = around * 2 * near * step_ / area_;
        misfits_[i] = z64f(all + least) * area_ / around / std::max(z64f(seen) / expected, leastSeen);
    }

    const Rays& rays_;
    const RoundWall& wall_;
    z64f area_, pixel_, narrow_, step_ = 0; // mm², mm
    z64f reached_[depths];                  // places
    z64f misfits_[depths];                  // mm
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

constexpr z64f deepest = 1.25; // of the radius: the upper part of a deep wall tells where it stands

// What lies beside a wall, every `step` pixels.
class Sides {
public:
    Sides(const Map<z32s>& heights, const Map<z16s>& mask, const HeightLevels& levels, const PlaneView& view,
          const RoundWall& wall)
        : heights_(heights),
          mask_(mask),
          levels_(levels),
          view_(view),
          lowest_(wall.lowest),
          box_(boxOf(wall, view, heights)) {
        constexpr z64f enough = 1e6;
        step = toInt64(std::sqrt(z64f(box_.width() * box_.height()) / enough)) + 1;
    }

    z64s step;
    Buffer<SidePoint> points;

    // Where nothing is seen beyond the wall, it goes on as far again as it is seen. No points: there is no
    // more than an edge.
    zResult collect(RoundWall& wall) {
        constexpr z64f share = 0.95, below = 2; // of the points on the wall; times the depth
        constexpr z64s fewest = 6;
        if (!wall.isOpen) return add(wall, true);
        wall.beyond = wall.surface - 1;
        TRY(add(wall, true));
        const z64f noise = 4 * view_.see(0, 0, levels_.deviation).z;
        Buffer<z64f> depths;
        for (const SidePoint& p : points)
            if (p.depth > noise) TRY(depths.append(p.depth));
        points.clear();
        if (depths.size() < fewest) return 1;
        z64f* const deep = &depths[z64s(share * z64f(depths.size() - 1))];
        std::nth_element(depths.begin(), deep, depths.end());
        wall.beyond = wall.surface - std::min(below * *deep, deepest * meanRadius(wall.outline));
        TRY(add(wall, true));
        return add(wall, false);
    }

private:
    bool isSeenAt(z64s y, z64s x) const {
        return y >= 0 && x >= 0 && y < mask_.rows && x < mask_.columns && mask_.at(y, x) > 0 &&
               levels_.row(y).levelled(z32s(x), heights_.at(y, x)) >= lowest_;
    }
    // Whether most pixels beside one without data are seen: then it lies in no hole.
    bool isSingle(z64s y, z64s x) const {
        return isSeenAt(y - 1, x) + isSeenAt(y + 1, x) + isSeenAt(y, x - 1) + isSeenAt(y, x + 1) > 2;
    }
    // Those with data or without, which lie beyond the wall.
    zResult add(const RoundWall& wall, bool isSeen) {
        const RoundDistance distance(wall.outline);
        const z64f nowhere = view_.mapPlace({0, 0, wall.beyond}).z;
        for (z64s y = box_.y0; y < box_.y1; y += step) {
            const HeightLevels::Row plane = levels_.row(y);
            for (z64s x = box_.x0; x < box_.x1; x += step) {
                if (isSeenAt(y, x) != isSeen || (!isSeen && isSingle(y, x))) continue;
                const zPoint3d64f seen = view_.see(
                    z64f(x), z64f(y), isSeen ? plane.levelled(z32s(x), heights_.at(y, x)) : nowhere);
                const zPoint64f place = {seen.x - wall.outline.centreX, seen.y - wall.outline.centreY};
                const z64f away = distance(place.x, place.y),
                           depth = (wall.surface - seen.z) / (wall.surface - wall.beyond);
                if (away >= wall.inner && away <= wall.outer) TRY(points.append({place, depth, isSeen}));
            }
        }
        return 1;
    }

    const Map<z32s>& heights_;
    const Map<z16s>& mask_;
    const HeightLevels& levels_;
    const PlaneView& view_;
    z64f lowest_;
    MapRegion box_;
};

}

zResult RoundWall::refine(const Map<z32s>& heights, const Map<z16s>& mask, const HeightLevels& levels,
                          const PlaneView& view) {
    constexpr z64f leaning = 1.00015;                       // 1 degree
    constexpr z64f blurred = 3, round = 0.3, upright = 0.9; // pixels
    constexpr z64f sharpest = 0.2, agreeing = 0.8;          // the same
    const z64f sure = isOpen ? 0.25 : 0.4, sureOfPlace = isOpen ? 0.25 : 0.5;
    Sides sides(heights, mask, levels, view, *this);
    TRY(sides.collect(*this));
    if (sides.points.empty()) return 1;
    const zPoint3d64f pixel = view.see(1, 1, 0),
                      aside = view.see(0, 0, view.mapPlace({0, 0, beyond - surface}).z);
    const z64f area = pixel.x * pixel.y * z64f(sides.step * sides.step),
               pitch = std::max(pixel.x, pixel.y) * z64f(sides.step);
    FittedConic found = outline;
    found.centreX = found.centreY = 0;
    Rays rays{sides.points, {aside.x, aside.y}};
    WallPlace wall(rays, *this, area, pixel.x);
    wall.find(found);
    const z64f deeper = (surface - beyond) / (deepest * meanRadius(outline));
    if (deeper > 1 && rays.length() > pixel.x && std::abs(wall.top - wall.bottom) > blurred * pixel.x) {
        for (SidePoint& p : sides.points) p.depth *= deeper, p.isSeen = false;
        beyond = surface - (surface - beyond) / deeper;
        rays.aside = {aside.x / deeper, aside.y / deeper};
        wall.find(found);
    }
    const FittedConic known = found;
    const z64f noise = view.see(0, 0, levels.deviation).z / (surface - beyond), unround = wall.unround;
    RimFit rim(rays, *this, pitch);
    if (!wall.isEven) rim.fit(resized(found, wall.radius), wall.depth, wall.begin);
    const bool isSharp = rim.miss < sharpest * pitch;
    bool isMoved = false, isOfRim = wall.isNarrow && isSharp;
    if (!isOfRim && (view.lean() > leaning || unround > round * pixel.x))
        isMoved = AxisFit(sides.points, pixel.x, area, noise).fit(found);
    if (isMoved) {
        wall.find(found);
        // The rim is finer, but shadows on the first turn of a thread look like one further aside.
        isOfRim = isSharp && std::hypot(rim.found.centreX - found.centreX,
                                        rim.found.centreY - found.centreY) < agreeing * pitch;
    }
    // The outline of a stud's thread does all the same.
    if (!isOfRim && (!isMoved || (!isHole && wall.unround > unround))) {
        if (isMoved) wall.find(known);
        found = known, isMoved = false;
        isOfRim = rim.miss < HUGE_VAL;
    }
    if (isOfRim) found = rim.found, wall.find(found);
    isEven = wall.isEven;
    // Where nothing is seen beyond, shadows make one side of the wall look wider.
    const z64f uneven = isOpen ? wall.uneven - wall.unround : wall.uneven;
    if (!wall.isNarrow && (isEven || uneven > upright * pixel.x)) top = wall.top, bottom = wall.bottom;
    // Nothing is finer than the outline where the edge is sharp.
    const z64f radius = isOfRim ? meanRadius(found) : wall.radius, off = std::abs(radius - meanRadius(known)),
               shape = isOpen ? std::abs(found.major - found.minor - known.major + known.minor) / 2 : 0,
               moved = std::max(std::hypot(found.centreX, found.centreY), shape);
    if (isOfRim ? off < sure * pitch && moved < sureOfPlace * pitch
                : wall.isNarrow && !isMoved && off < sure * pixel.x * z64f(sides.step) + wall.slack)
        return 1;
    found.centreX += outline.centreX, found.centreY += outline.centreY;
    outline = resized(found, radius);
    return 1;
}
