// In each row: the longest stretch of pixels that one circle fits, then the longest of what is left. Arcs
// that follow each other from row to row are cut in the same way, where the square of their radius stops
// being one parabola.
#include "SurfaceGeometry/RoundShapes/RowCircles.h"

#include "Filtering/PixelNoise.h"
#include "Utilities/Fits/RoundFit.h"

#include <algorithm>
#include <numeric>

namespace {

// A half-open range of sample indices, `end` excluded. The default one is empty and stands for
// "nothing found".
struct Stretch {
    z64s begin = 0, end = 0;
    z64s length() const { return end - begin; }
};

// Looks for stretches of samples that one curve fits. The curve has:
//   - seedAt(begin, end): the end of the stretch that a search at `begin` starts with; `begin` for none
//   - fit(stretch, limit): fits the samples that it misses by `limit` or less so far; false when they don't
//   do
//   - miss(i): how far off it is at a sample; 1 is just tolerable
//   - isTorn(i): whether sample i - 1 is too far away
template <class Curve> class StretchSearch {
public:
    explicit StretchSearch(Curve& curve) : curve_(curve) {}

    // Calls visit(stretch) for each, with the curve fitted to it.
    template <class Visit> void run(Stretch free, const Visit& visit) {
        // The order matters: `findLongest` leaves the matching fit in the curve, `visit` reads it,
        // and the searches on both sides then overwrite it. They end because what was found isn't
        // empty, so both remainders are shorter than `free`.
        const Stretch found = findLongest(free);
        if (found.length() == 0) return;
        visit(found);
        run({free.begin, found.begin}, visit);
        run({found.end, free.end}, visit);
    }

private:
    // Tries seeds from left to right and lets each grow within `free`. The fit lives in the curve,
    // not in the stretch, so the best curve is copied along with the best stretch and put back at
    // the end.
    Stretch findLongest(Stretch free) {
        Stretch best;
        Curve bestCurve = curve_;
        for (z64s begin = free.begin;;) {
            const z64s end = curve_.seedAt(begin, free.end);
            if (end <= begin) break;
            const Stretch found = grow({begin, end}, free);
            if (found.length() > best.length()) {
                best = found;
                bestCurve = curve_;
            }
            // Goes on half a seed further, or behind what was found if that is farther. A seed of
            // 7 samples at 10 that fails leads to 14, since an empty result ends at 0; one that
            // grew to 40 leads to 40. The step is at least 1, so the loop ends.
            begin = std::max(begin + (end - begin + 1) / 2, found.end);
        }
        curve_ = bestCurve;
        return best;
    }

    // Empty when no curve fits the seed.
    Stretch grow(Stretch seed, Stretch free) {
        constexpr z32s mostRounds = 60;
        constexpr z64f leastShare = 0.75; // of the samples that the curve fits
        // Without a limit every sample of the seed counts, whatever curve an earlier seed left
        // behind.
        if (!curve_.fit(seed, HUGE_VAL)) return {};
        // Narrows the fit down step by step: samples that miss by more than twice the rms drop
        // out, but none within the tolerance. With an rms of 3 the limit is 6, with 0.3 it is 1.
        for (z32s i = 0; i < 4; ++i) {
            z64f squares = 0;
            for (z64s k = seed.begin; k < seed.end; ++k) squares += curve_.miss(k) * curve_.miss(k);
            const z64f rms = std::sqrt(squares / z64f(seed.length()));
            if (!curve_.fit(seed, std::max(1.0, 2 * rms))) return {};
        }
        // A seed of 7 samples needs 6 hits, since 5 of 7 are only 71 %.
        if (shareOf(seed) < leastShare) return {};

        Stretch now = seed;
        for (z32s round = 0; round < mostRounds; ++round) {
            // Reaches out by about half the length at each end, then fits again: a curve from a
            // few samples is too uncertain to be followed far. 7 samples can become 15 at most in
            // the first round, 4 more on each side.
            const z64s reach = now.length() / 2 + 1;
            const Stretch next = {reachOut(now.begin, -1, std::max(free.begin, now.begin - reach)),
                                  reachOut(now.end, 1, std::min(free.end, now.end + reach))};
            if (next.begin == now.begin && next.end == now.end) break;
            now = next;
            // The first fit chooses its samples by the misses of the old curve, the second by
            // those of the new one.
            if (!curve_.fit(now, 1) || !curve_.fit(now, 1)) return {};
        }
        while (now.length() > 0 && curve_.miss(now.end - 1) > 1) --now.end;
        while (now.length() > 0 && curve_.miss(now.begin) > 1) ++now.begin;
        // Trimming may have eaten most of the stretch, or the curve may have moved away from it.
        // What is left must be at least half as long as the seed and still have its share of hits.
        return now.length() * 2 >= seed.length() && shareOf(now) >= leastShare ? now : Stretch{};
    }

    // How far the curve goes on from a border: beyond a stray or two, but not where it leaves the samples.
    z64s reachOut(z64s border, z64s way, z64s limit) {
        // A fifth miss ends the walk, but each hit makes up for one earlier miss, so strays that
        // are spread out don't add up.
        constexpr z32s mostMisses = 4;
        z64s last = border;
        z32s misses = 0;
        for (z64s at = border; at != limit; at += way) {
            const z64s sample = way > 0 ? at : at - 1;
            // `isTorn(i)` asks about the gap between i - 1 and i. On the way down that gap lies
            // above the sample, hence the 1.
            if (curve_.isTorn(way > 0 ? sample : sample + 1)) break;
            if (curve_.miss(sample) <= 1) {
                // The border moves only on a hit, so misses at the far end stay outside. Upwards,
                // a hit at sample 10 gives the excluded end 11; downwards, from `at` = 10, the hit
                // is sample 9 and the begin becomes 9.
                last = at + way;
                misses = std::max(misses - 1, 0);
            } else if (++misses > mostMisses) {
                break;
            }
        }
        return last;
    }

    // An empty stretch has the share 0, not 0 / 0.
    z64f shareOf(Stretch stretch) {
        z64s hits = 0;
        for (z64s i = stretch.begin; i < stretch.end; ++i) hits += curve_.miss(i) <= 1;
        return z64f(hits) / z64f(std::max<z64s>(stretch.length(), 1));
    }

    // The caller's own object, so that the visitor can read the fit from it.
    Curve& curve_;
};

// ---- a row

struct RowPixel {
    // In mm. Pixels without data are left out of the array, so neighbours in it may lie apart in
    // the map; `column` keeps their place.
    z64f x, z;
    z32s column;
};

struct ArcSearch {
    z64f least, most; // radii, mm
    z64f noise;       // standard deviation of the heights, mm
    z64f pitch;       // of the columns, mm
};

// A circle, or a line with the radius 0, through pixels of a row.
class RowCurve {
public:
    RowCurve(const ArcSearch& search, const RowPixel* pixels) : search_(search), pixels_(pixels) {}

    // A seed has at least 7 samples and is about as wide as the smallest radius, as a shorter
    // piece of a circle looks straight. With a radius of 2 mm and a pitch of 0.125 mm these are 16
    // samples. If the row ends before that, there is no seed.
    z64s seedAt(z64s begin, z64s end) const {
        constexpr z64s fewest = 7;
        z64s last = begin;
        while (last < end &&
               (last < begin + fewest || std::abs(pixels_[last].x - pixels_[begin].x) < search_.least))
            ++last;
        return last < end ? last : begin;
    }
    // With a smallest radius of 1 mm and a pitch of 0.125 mm, a gap of more than 1 mm tears, as
    // six columns are just 0.75 mm.
    bool isTorn(z64s i) const {
        return i > 0 &&
               std::abs(pixels_[i].x - pixels_[i - 1].x) > std::max(search_.least, 6 * search_.pitch);
    }
    // Fits a circle and falls back to a line. `miss` still measures against the previous curve
    // while the samples are gathered, so the members may change only after the loop. When it
    // returns false, the previous curve is still there.
    bool fit(Stretch stretch, z64f limit) {
        // Coordinates count from the middle pixel, which keeps the sums small and precise even if
        // the map has a large offset.
        const RowPixel& middle = pixels_[(stretch.begin + stretch.end) / 2];
        RoundSums<2> sums;
        LinearFit<2> line;
        z64f height = 0;
        for (z64s i = stretch.begin; i < stretch.end; ++i) {
            if (miss(i) > limit) continue;
            const z64f x = pixels_[i].x - middle.x, z = pixels_[i].z - middle.z;
            sums.add({x, z});
            line.add({1, x}, z);
            height += z;
        }
        const z64f count = sums.weight();
        // Three points lie on a circle or a line anyway and would prove nothing.
        if (count < 4) return false;
        FittedRound<2> circle;
        // Samples that are almost straight give a huge, meaningless radius; the line describes
        // them better.
        if (sums.solve(&circle) && circle.radius < 1000 * search_.most) {
            x_ = middle.x + circle.centre[0];
            z_ = middle.z + circle.centre[1];
            // The sign tells the side: positive if the samples lie above the centre on average, as
            // on a ball, negative if below, as in a hollow.
            radius_ = height / count > circle.centre[1] ? circle.radius : -circle.radius;
        } else {
            z64f found[2];
            if (!line.solve(found)) return false;
            x_ = middle.x;
            z_ = middle.z + found[0];
            slope_ = found[1];
            radius_ = 0;
        }
        // A cut through a slanting shaft isn't quite a circle.
        const z64f roundness = 0.005 * std::min(std::abs(radius_), search_.most);
        // With a noise of 0.01 mm and a radius of 4 mm, 0.04 + 0.02 = 0.06 mm off is a miss of 1.
        // The cap at the largest radius looked for keeps flat arcs from getting a wide tolerance.
        perTolerance_ = 1 / (4 * search_.noise + roundness);
        return true;
    }
    // 0 for all samples before the first fit, as `perTolerance_` starts at 0.
    z64f miss(z64s i) const { return std::abs(distance(i)) * perTolerance_; }
    // In mm, at a right angle to the curve. On the half that can be seen, positive is outside the
    // circle, for balls and hollows alike.
    z64f distance(z64s i) const {
        const z64f x = pixels_[i].x - x_, z = pixels_[i].z - z_;
        if (radius_ == 0) return (z - slope_ * x) / std::sqrt(1 + slope_ * slope_);
        const z64f away = std::sqrt(x * x + z * z) - std::abs(radius_);
        // On the wrong half the height from the centre is added: with a radius of 5, a sample 5
        // beside and 1 below the centre is 0.1 + 1 = 1.1 off, though it nearly touches the circle.
        return z * radius_ > 0 ? away : std::abs(away) + std::abs(z); // nobody sees a ball's lower half
    }

    // The arc of a stretch; false when it isn't one of the radii that are looked for.
    bool arcOf(Stretch stretch, z32s row, RowArc* arc) {
        // The limit is three times the rms of the hits: 0.1 gives 0.3. The lower bound keeps a
        // nearly perfect fit from throwing out its own samples.
        for (z32s i = 0; i < 2; ++i) // strays within the tolerance don't count either
            if (const z64f limit = 3 * rmsOf(stretch).miss; !fit(stretch, std::clamp(limit, 0.2, 1.0)))
                return false;
        const z64f size = std::abs(radius_);
        // Lines fail here with their radius 0, and so does NaN, thanks to the negation. The search
        // has used up their pixels nevertheless, so a flat stretch isn't cut into false arcs.
        if (!(size >= search_.least && size <= search_.most)) return false;
        const RowPixel &first = pixels_[stretch.begin], &last = pixels_[stretch.end - 1];
        *arc = {.row = row,
                .begin = std::min(first.column, last.column),
                .end = std::max(first.column, last.column) + 1,
                .surface = -1,
                .x = x_,
                .z = z_,
                .radius = radius_,
                .deviation = rmsOf(stretch).distance};
        return true;
    }

private:
    struct Means {
        z64f miss, distance;
    };
    // Over the samples within the tolerance. The tiny start of `count` makes the result 0 when
    // there are none.
    Means rmsOf(Stretch stretch) const {
        z64f misses = 0, distances = 0, count = 1e-9;
        for (z64s i = stretch.begin; i < stretch.end; ++i) {
            const z64f off = miss(i), away = distance(i);
            if (off > 1) continue;
            misses += off * off;
            distances += away * away;
            ++count;
        }
        return {std::sqrt(misses / count), std::sqrt(distances / count)};
    }

    ArcSearch search_;
    const RowPixel* pixels_;
    // The radius has a sign, and 0 means a line; only then does `slope_` count.
    z64f x_ = 0, z_ = 0, radius_ = 0, slope_ = 0, perTolerance_ = 0;
};

// How uncertain the radius of an arc is, mm: shallow ones tell little.
z64f doubtOf(const RowArc& arc, z64f pitch) {
    const z64f size = std::abs(arc.radius), pixels = arc.end - arc.begin;
    // Half the width of the arc, at most the radius, so that the root below stays real.
    const z64f half = std::min(size, pixels * std::abs(pitch) / 2);
    const z64f rise = size - std::sqrt(size * size - half * half);
    // With a radius of 5 mm and a deviation of 0.01 mm, 60 pixels of 0.1 mm rise by 1 mm and leave
    // a doubt of 0.02 mm; 28 pixels rise by just 0.2 mm and leave 0.16 mm.
    return size * 3.35 * arc.deviation / std::sqrt(pixels) / std::max(rise, 1e-9);
}

// ---- from row to row

// Three parabolas over the rows: the square of the radius, and both coordinates of the centre.
class RowsCurve {
public:
    RowsCurve(const RowArc* const* arcs, z64f size, z64f pitch) : arcs_(arcs), size_(size), pitch_(pitch) {}

    // Of 12 arcs the first 9 are the seed, of 6 all, of 4 none.
    z64s seedAt(z64s begin, z64s end) const {
        constexpr z64s fewest = 5, usual = 9;
        return end - begin >= fewest ? std::min(begin + usual, end) : begin;
    }
    // Gaps between rows are limited already when the arcs are linked.
    bool isTorn(z64s) const { return false; }
    // The radius itself would not do: on a ball its square falls with the square of the distance
    // from the widest row, so it is exactly a parabola. Cylinders and cones along the rows fit
    // one, too.
    bool fit(Stretch stretch, z64f limit) {
        const z64f middle = (arcs_[stretch.begin]->row + arcs_[stretch.end - 1]->row) / 2.0;
        LinearFit<3> square, x, z;
        for (z64s i = stretch.begin; i < stretch.end; ++i) {
            if (miss(i) > limit) continue;
            const RowArc& arc = *arcs_[i];
            // The small share of the size keeps the weight finite for an arc without any
            // deviation, and keeps a few excellent arcs from deciding alone.
            const z64f t = arc.row - middle, doubt = doubtOf(arc, pitch_) + 1e-3 * size_;
            const z64f weight = 1 / (doubt * doubt);
            square.add({1, t, t * t}, arc.radius * arc.radius, weight);
            x.add({1, t, t * t}, arc.x, weight);
            z.add({1, t, t * t}, arc.z, weight);
        }
        // Not before the loop: `miss` needs the old middle together with the old terms.
        middle_ = middle;
        isFitted_ = true;
        return square.solve(square_) && x.solve(x_) && z.solve(z_);
    }
    z64f miss(z64s i) const {
        if (!isFitted_) return 0;
        const RowArc& arc = *arcs_[i];
        const z64f t = arc.row - middle_;
        // Dividing by twice the size turns a difference of squares into mm of radius: with a size
        // of 5, 25 against 24 is 0.1 mm. Near the pole of a ball, where the radius changes fast
        // from row to row, this is more lenient than comparing radii.
        const z64f off = std::max({std::abs(arc.radius * arc.radius - at(square_, t)) / (2 * size_),
                                   std::abs(arc.x - at(x_, t)), std::abs(arc.z - at(z_, t))});
        return off / (0.01 * size_ + 4 * doubtOf(arc, pitch_));
    }

    RoundSurface surfaceOf(Stretch stretch) const {
        const RowArc &first = *arcs_[stretch.begin], &last = *arcs_[stretch.end - 1];
        // Both end rows count in full: rows 10 to 20 give 5.5.
        const z64f half = (last.row - first.row) / 2.0 + 0.5;
        RoundSurface surface = {.firstRow = first.row, .lastRow = last.row, .arcs = z32s(stretch.length())};
        z64f top = 0;
        // The vertex of the parabola, in rows from the middle. `isBent` makes sure that the
        // divisor isn't 0 and that it is a maximum; otherwise the middle row serves.
        if (isBent(half)) top = -square_[1] / (2 * square_[2]);
        surface.top = middle_ + top;
        // Linked arcs share their sign, so the first speaks for all. Noise could push the square
        // below 0, hence the bound.
        surface.radius = std::copysign(std::sqrt(std::max(at(square_, top), 0.0)), first.radius);
        surface.bend = square_[2];
        // The terms are moved from the middle row to the top: the slope there is the derivative,
        // while the bend stays the same.
        surface.x = at(x_, top), surface.slopeX = x_[1] + 2 * x_[2] * top, surface.bendX = x_[2];
        surface.z = at(z_, top), surface.slopeZ = z_[1] + 2 * z_[2] * top, surface.bendZ = z_[2];
        return surface;
    }

private:
    static z64f at(const z64f (&terms)[3], z64f t) { return terms[0] + t * (terms[1] + t * terms[2]); }
    // Whether the radius tells where the widest row is.
    bool isBent(z64f half) const {
        // The square must fall by more than 2 % of the size squared over half the rows, and the
        // vertex may lie at most three half heights from the middle. With a size of 5 and a ball
        // sampled at 0.1 mm, 21 rows fall by 1.1, enough against 0.5; 11 rows fall by just 0.3.
        return -square_[2] * half * half > 0.02 * size_ * size_ &&
               std::abs(square_[1]) < 2 * std::abs(square_[2]) * 3 * half;
    }

    const RowArc* const* arcs_;
    z64f size_, pitch_, middle_ = 0;
    bool isFitted_ = false;
    z64f square_[3] = {}, x_[3] = {}, z_[3] = {};
};

// Numbers the arcs that go on from row to row alike; `chains` is their count.
zResult linkArcs(const Buffer<RowArc>& arcs, z64f pitch, Buffer<z32s>& chainOf, z32s* chains) {
    // An arc in row 8 can still go on in row 20, but not in row 21.
    constexpr z32s mostRows = 12; // between two arcs
    struct Link {
        z64f change;
        z64s chain, arc;
    };
    Buffer<z64s> ends; // the last arc of each chain that may go on
    Buffer<Link> links;
    TRY(chainOf.allocate(arcs.size()));
    *chains = 0;
    // Takes the arcs of one row at a time, so they must come sorted by row.
    for (z64s begin = 0, end; begin < arcs.size(); begin = end) {
        const z32s row = arcs[begin].row;
        for (end = begin; end < arcs.size() && arcs[end].row == row; ++end) chainOf[end] = -1;
        const auto isOver = [&](z64s last) { return row - arcs[last].row > mostRows; };
        // Must happen before the links are made, as these hold positions in `ends`, not chain
        // numbers. New chains are appended only after the links are used.
        TRY(ends.resize(std::remove_if(ends.begin(), ends.end(), isOver) - ends.begin()));
        links.clear();
        for (z64s chain = 0; chain < ends.size(); ++chain)
            for (z64s i = begin; i < end; ++i) {
                const RowArc &last = arcs[ends[chain]], &arc = arcs[i];
                const z64f change = std::max(
                    {std::abs(arc.x - last.x), std::abs(arc.z - last.z), std::abs(arc.radius - last.radius)});
                // Radii of 5 and 4 mm may differ by 2 mm plus the doubts. The limit is this wide
                // because near the pole of a ball the radius jumps from row to row.
                const z64f allowed = 0.4 * std::max(std::abs(arc.radius), std::abs(last.radius)) +
                                     4 * (doubtOf(arc, pitch) + doubtOf(last, pitch));
                // Equal signs are required, so a hump never goes on as a hollow.
                if (change < allowed && arc.radius * last.radius > 0) TRY(links.append({change, chain, i}));
            }
        // The smallest change is served first, so that where arcs compete for a chain, the most
        // similar one gets it.
        std::sort(links.begin(), links.end(), [](const Link& a, const Link& b) {
            return a.change != b.change ? a.change < b.change : a.arc < b.arc;
        });
        for (const Link& link : links) {
            // An arc joins one chain, and a chain takes one arc per row.
            if (chainOf[link.arc] >= 0 || arcs[ends[link.chain]].row == row) continue;
            chainOf[link.arc] = chainOf[ends[link.chain]];
            ends[link.chain] = link.arc;
        }
        // What no chain wanted starts its own, so no arc is left with -1.
        for (z64s i = begin; i < end; ++i)
            if (chainOf[i] < 0) {
                chainOf[i] = (*chains)++;
                TRY(ends.append(i));
            }
    }
    return 1;
}

// Cuts the chains into surfaces.
zResult findSurfaces(z64f pitch, Buffer<RowArc>& arcs, Buffer<RoundSurface>& surfaces) {
    Buffer<z32s> chainOf, order, ranks;
    Buffer<const RowArc*> sorted;
    z32s chains = 0;
    TRY(linkArcs(arcs, pitch, chainOf, &chains));
    TRY(order.allocate(arcs.size()));
    std::iota(order.begin(), order.end(), 0);
    // Stable, so the arcs of a chain stay in the order of their rows; `RowsCurve` takes the first
    // and the last as its ends.
    std::stable_sort(order.begin(), order.end(), [&](z32s a, z32s b) { return chainOf[a] < chainOf[b]; });
    // Pointers into `arcs`, which therefore must not grow or move until the chains are cut.
    for (const z32s i : order) TRY(sorted.append(&arcs[i]));

    Buffer<RoundSurface> found;
    // The visitor can't return a failure, so the first one is kept here and passed on after the
    // loop.
    zResult status = 1;
    for (z64s begin = 0, end; begin < order.size(); begin = end) {
        z64f size = 0;
        for (end = begin; end < order.size() && chainOf[order[end]] == chainOf[order[begin]]; ++end)
            size = std::max(size, std::abs(sorted[end]->radius));
        RowsCurve curve(sorted.data(), size, pitch);
        // Arcs in chains of fewer than 5, and strays within a surface, keep -1.
        StretchSearch(curve).run({begin, end}, [&](Stretch stretch) {
            for (z64s i = stretch.begin; i < stretch.end; ++i)
                if (curve.miss(i) <= 1) arcs[order[i]].surface = z32s(found.size());
            if (status == 1) status = found.append(curve.surfaceOf(stretch));
        });
    }
    TRY(status);

    // `order` now sorts the surfaces, those with the most arcs first. `ranks` is its inverse: the
    // order 2, 0, 1 gives surface 2 the rank 0, surface 0 the rank 1 and surface 1 the rank 2.
    TRY(order.allocate(found.size()));
    TRY(ranks.allocate(found.size()));
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(order.begin(), order.end(),
                     [&](z32s a, z32s b) { return found[a].arcs > found[b].arcs; });
    surfaces.clear();
    for (z64s i = 0; i < found.size(); ++i) {
        ranks[order[i]] = z32s(i);
        TRY(surfaces.append(found[order[i]]));
    }
    for (RowArc& arc : arcs)
        if (arc.surface >= 0) arc.surface = ranks[arc.surface];
    return 1;
}

}

bool RoundSurface::isBall(z64f nominal, z64f way) const {
    constexpr z64f radiusTolerance = 0.1;           // of the nominal radius
    constexpr z64f leastBend = 0.7, mostBend = 1.2; // of way^2; a sensor that leans by 30 degrees sees 0.75
    // The sign counts, too: a hollow against a positive nominal radius gives a ratio near -1 and
    // fails.
    if (!(std::abs(radius / nominal - 1) < radiusTolerance)) return false;
    const z64f half = (lastRow - firstRow + 1) / 2.0;
    // With 0 for the unknown distance between rows, the bend can't be compared; it is enough that
    // the radius shrinks noticeably towards the ends.
    if (way == 0) return -bend * half * half > 0.02 * radius * radius;
    // A ball seen straight on has a bend of -way², so its share is 1. With rows 0.1 mm apart, a
    // bend of -0.009 gives 0.9.
    const z64f share = -bend / (way * way);
    return share > leastBend && share < mostBend;
}

// Finds the arcs of each row by itself, in bands, then joins them in the order of rows and cuts
// them into surfaces. Both outputs are emptied first, even when the arguments are bad.
zResult findRoundSurfaces(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask,
                          const zPoint3d64f& scale, const zPoint3d64f& offset, z64f least, z64f most,
                          Buffer<RowArc>& arcs, Buffer<RoundSurface>& surfaces) {
    constexpr z64s mostArcs = 32; // in a row
    arcs.clear(), surfaces.clear();
    if (!heights || !mask || mask.rows != heights.rows || mask.columns != heights.columns ||
        !(least > 0 && most >= least) || scale.x == 0)
        return zFailure_BadArgument;
    ArcSearch search = {.least = least, .most = most, .pitch = std::abs(scale.x)};
    search.noise = 1;
    TRY(findPixelNoise(heights, mask, &search.noise));
    search.noise *= std::abs(scale.z);

    Buffer<RowArc> found;
    Buffer<z32s> counts;
    // A fixed block of slots for each row lets the bands write their results without sharing
    // anything.
    TRY(found.allocate(heights.rows * mostArcs));
    TRY(counts.allocate(heights.rows));
    TRY(runInBands(queue, heights.rows, [&](z64s firstRow, z64s endRow) -> zResult {
        Buffer<RowPixel> pixels;
        TRY(pixels.allocate(heights.columns));
        for (z64s row = firstRow; row < endRow; ++row) {
            z64s count = 0;
            for (z64s x = 0; x < heights.columns; ++x)
                if (mask.at(row, x) > 0)
                    pixels[count++] = {offset.x + z64f(x) * scale.x, offset.z + heights.at(row, x) * scale.z,
                                       z32s(x)};
            RowCurve curve(search, pixels.data());
            RowArc* const rowArcs = &found[row * mostArcs];
            StretchSearch(curve).run({0, count}, [&](Stretch stretch) {
                // An arc that is turned down adds 0, so the next one reuses its slot. Once the
                // block is full, further stretches are ignored.
                if (counts[row] < mostArcs)
                    counts[row] += curve.arcOf(stretch, z32s(row), &rowArcs[counts[row]]);
            });
            // The search finds the longest stretch first, not the leftmost.
            std::sort(rowArcs, rowArcs + counts[row],
                      [](const RowArc& a, const RowArc& b) { return a.begin < b.begin; });
        }
        return 1;
    }));
    for (z64s row = 0; row < heights.rows; ++row)
        for (z64s i = 0; i < counts[row]; ++i) TRY(arcs.append(found[row * mostArcs + i]));
    return findSurfaces(search.pitch, arcs, surfaces);
}

void markRoundSurface(const Buffer<RowArc>& arcs, z64s surface, const Map<z32s>& heights,
                      const zPoint3d64f& scale, const zPoint3d64f& offset, z16s label,
                      const Map<z16s>& labels) {
    for (const RowArc& arc : arcs) {
        if (arc.surface != surface) continue;
        // Half a height step is added because rounding alone can put a pixel that far off, even
        // where the deviation is tiny.
        const z64f allowed = 4 * arc.deviation + 0.5 * std::abs(scale.z);
        for (z64s x = arc.begin; x < arc.end; ++x) {
            const z64f off =
                arc.distance(offset.x + z64f(x) * scale.x, offset.z + heights.at(arc.row, x) * scale.z);
            // The range of an arc may span pixels without data and strays. Those that are 0 or
            // less stay as they are; a positive label is replaced, even one from an earlier call.
            if (z16s& own = labels.at(arc.row, x); own > 0 && std::abs(off) <= allowed) own = label;
        }
    }
}
