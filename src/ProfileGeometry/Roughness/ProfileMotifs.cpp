#include "ProfileGeometry/Roughness/ProfileMotifs.h"

#include "Platform/Numbers.h"

#include <algorithm>
#include <cmath>

namespace {

struct Motif {
    z64f left, right, lowest; // heights of the peaks beside it, and of its bottom
    z64s begin, end;          // the peaks
    z64f length;

    z64f depth() const { return std::min(left, right) - lowest; }
};

class Motifs {
public:
    // Peaks rise by more than `least` above the valleys beside them. Flat tops are peaks in their middle.
    zResult make(const z32f* heights, z64s count, z64f spacing, z64f least) {
        motifs_.clear();
        z64s last = -1, top = 0, topEnd = 0;
        z64f lowest = count > 0 ? heights[0] : 0;
        bool isAbove = false; // a valley, by enough for a peak
        for (z64s i = 1; i < count; ++i) {
            const z64f height = heights[i];
            if (!isAbove) {
                lowest = std::min(lowest, height);
                isAbove = height > lowest + least;
                if (isAbove) top = topEnd = i;
                continue;
            }
            if (height > heights[top]) top = topEnd = i;
            if (height == heights[top] && i == topEnd + 1) topEnd = i;
            if (!(height < heights[top] - least)) continue;
            const z64s peak = (top + topEnd) / 2;
            if (last >= 0)
                TRY(motifs_.append({heights[last], heights[peak],
                                    *std::min_element(heights + last + 1, heights + peak + 1), last, peak,
                                    z64f(peak - last) * spacing}));
            last = peak;
            lowest = height;
            isAbove = false;
        }
        return 1;
    }

    // Everything once, whatever its length; then what isn't longer than `longest` together.
    void combine(z64f longest) {
        z64s kept = 0;
        for (z64s i = 0; i < motifs_.size(); ++i) {
            const bool hasNext = i + 1 < motifs_.size();
            motifs_[kept++] = motifs_[i];
            if (hasNext && belongTogether(motifs_[i], motifs_[i + 1], false))
                join(motifs_[kept - 1], motifs_[++i]);
        }
        if (kept < motifs_.size()) shorten(kept);
        for (z64s i = 0; i + 1 < motifs_.size();) {
            Motif &first = motifs_[i], &second = motifs_[i + 1];
            if (!(first.length + second.length < longest) || !belongTogether(first, second, true)) {
                ++i;
                continue;
            }
            join(first, second);
            std::copy(motifs_.begin() + i + 2, motifs_.end(), motifs_.begin() + i + 1);
            shorten(motifs_.size() - 1);
            i = 0; // the mean length has changed
        }
    }

    Buffer<Motif>& all() { return motifs_; }

private:
    // The peak between them must not stand out, and together they are as deep as each alone. Short ones
    // needn't quite be.
    bool belongTogether(const Motif& a, const Motif& b, bool mayBeShort) const {
        const z64f lowest = std::min(a.lowest, b.lowest), together = std::min(a.left, b.right) - lowest;
        const bool isBelow = a.left > a.right || b.right > b.left;
        const bool isDeep = together >= a.depth() && together >= b.depth();
        const bool isShort = mayBeShort && std::min(a.length, b.length) < meanLength_ / 2 &&
                             6 * together >= a.depth() + 5 * b.depth() &&
                             6 * together >= 5 * a.depth() + b.depth();
        return isBelow && (isDeep || isShort) &&
               0.6 * together >= std::min(a.right - a.lowest, b.left - b.lowest);
    }
    static void join(Motif& a, const Motif& b) {
        a = {a.left, b.right, std::min(a.lowest, b.lowest), a.begin, b.end, a.length + b.length};
    }
    void shorten(z64s count) {
        motifs_.shorten(count);
        z64f sum = 0;
        for (const Motif& motif : motifs_) sum += motif.length;
        meanLength_ = count > 0 ? sum / z64f(count) : 0;
    }

    Buffer<Motif> motifs_;
    z64f meanLength_ = 0; // after the last change
};

// With depths that are cut off at `limit`.
MotifValues valuesOf(const Buffer<Motif>& motifs, z64f limit) {
    MotifValues values = {.count = z64f(motifs.size())};
    z64f depths = 0, squares = 0, lengths = 0, squaredLengths = 0;
    for (const Motif& motif : motifs) {
        for (const z64f peak : {motif.left, motif.right}) {
            const z64f depth = std::min(peak - motif.lowest, limit);
            values.deepest = std::max(values.deepest, peak - motif.lowest);
            depths += depth / 2;
            squares += depth * depth / 2;
        }
        lengths += motif.length;
        squaredLengths += motif.length * motif.length;
    }
    const auto spread = [&](z64f square, z64f mean) {
        return std::sqrt(std::max(square / values.count - mean * mean, 0.0));
    };
    values.depth = depths / values.count;
    values.length = lengths / values.count;
    values.depthSpread = spread(squares, values.depth);
    values.lengthSpread = spread(squaredLengths, values.length);
    return values;
}

// Noise has peaks on every flank, which would keep motifs apart. A real one has a twentieth of the height
// that profiles have over half the length of a motif.
z64f leastPeak(const z32f* heights, z64s count, z64s window) {
    constexpr z64f share = 0.05;
    z64f sum = 0;
    z64s windows = 0;
    for (z64s begin = 0; begin < count; begin += window, ++windows) {
        const auto [low, high] =
            std::minmax_element(heights + begin, heights + std::min(begin + window, count));
        sum += z64f(*high) - *low;
    }
    return windows > 0 ? share * sum / z64f(windows) : 0;
}

}

zResult findMotifs(const z32f* heights, z64s count, z64f spacing, z64f motifLength, z64f waveLength,
                   ProfileMotifs& found) {
    constexpr z64f farthest = 1.65; // deviations that a depth may stand out by
    Motifs motifs;
    const z64s window = std::max<z64s>(roundInt32(motifLength / 2 / spacing), 1);
    TRY(motifs.make(heights, count, spacing, leastPeak(heights, count, window)));
    if (motifs.all().size() < 2) return 1;
    motifs.combine(motifLength);
    const Buffer<Motif>& all = motifs.all();
    if (all.empty()) return 1;
    const MotifValues plain = valuesOf(all, HUGE_VAL);
    const z64f limit = plain.depth + farthest * plain.depthSpread;
    found.roughness = valuesOf(all, limit);
    found.hasRoughness = true;

    // The envelope goes from peak to peak. Motifs that share one may see it at two heights.
    const z64s first = all[0].begin, last = all[all.size() - 1].end;
    Buffer<z32f> envelope;
    TRY(envelope.allocate(last - first));
    TRY(found.residual.allocate(last - first));
    const auto leftOf = [&](const Motif& motif) {
        return std::min(motif.left - motif.lowest, limit) + motif.lowest;
    };
    const auto rightOf = [&](const Motif& motif) {
        return std::min(motif.right - motif.lowest, limit) + motif.lowest;
    };
    z64f highest = -HUGE_VAL, lowest = HUGE_VAL;
    for (z64s m = 0; m < all.size(); ++m) {
        const z64f left = m > 0 ? (leftOf(all[m]) + rightOf(all[m - 1])) / 2 : leftOf(all[m]);
        const z64f right = m + 1 < all.size() ? (rightOf(all[m]) + leftOf(all[m + 1])) / 2 : rightOf(all[m]);
        highest = std::max({highest, left, right});
        lowest = std::min({lowest, left, right});
        for (z64s i = all[m].begin; i < all[m].end; ++i) {
            const z64f share = z64f(i - all[m].begin) / z64f(all[m].end - all[m].begin);
            envelope[i - first] = z32f(left + (right - left) * share);
            found.residual[i - first] = heights[i] - envelope[i - first];
        }
    }
    found.envelopeHeight = highest - lowest;

    Motifs waves;
    TRY(waves.make(envelope.data(), envelope.size(), spacing, 0));
    if (waves.all().size() < 2) return 1;
    waves.combine(waveLength);
    if (waves.all().empty()) return 1;
    found.waviness = valuesOf(waves.all(), HUGE_VAL);
    found.hasWaviness = true;
    return 1;
}
