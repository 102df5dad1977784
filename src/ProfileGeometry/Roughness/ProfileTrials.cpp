// What the values of profiles do when these change within what the scan leaves open.
//
// As much noise as there is is put onto the profiles once more, and the values are found again: by as much as
// they change, it may have changed them before. Nobody knows what was in a gap, but much like it lies
// elsewhere in the profile: pieces of that are put into all gaps, and the values found once more.
//
// Some things can't be found in this way, as they are nowhere else: narrow gaps also get the points that a
// texture has whose period they share.
#include "InfoManage/Items/RoughnessItem.h"
#include "ProfileGeometry/Roughness/AreaTexture.h"
#include "ProfileGeometry/Roughness/RvoProfileRoughnessItem.x.h"
#include "Utilities/SeededRandom.h"

#include <numbers>

namespace {

// The profiles that are made, by their numbers: the trials, one with points in its gaps, and one as it was
// filled, without gaps.
constexpr z64s trials = ValueChange::trials, pointed = trials, whole = pointed + 1, made = whole + 1;

z64s countGaps(const ProfileRows& rows, z64s row) {
    const z16s* const seen = &rows.seen[row * rows.length];
    return std::count(seen, seen + rows.length, z16s(0));
}

bool hasWideGaps(const ProfileRows& rows) {
    for (z64s row = 0; row < rows.count; ++row) {
        const z16s* const seen = &rows.seen[row * rows.length];
        for (z64s i = 1; i < rows.length; ++i)
            if (!seen[i - 1] && !seen[i]) return true;
    }
    return false;
}

// The profiles that the trials are made with. Those without values are in no mean, and stay out.
struct Chosen {
    Buffer<z64s> rows;
    z64s typical = 0; // number of the one whose gaps are as large as those of most that have any
    z64s counted = 0; // profiles with values
    z64f share = 0;   // of these that is missing

    z64s of(z64s trial) const { return rows[trial % rows.size()]; }
    // Of many profiles, some from all over the surface; fewer than trials take turns.
    zResult find(const ProfileRows& all, const Buffer<RowValues>& values) {
        Buffer<z64s> measured, withGaps;
        z64s missing = 0;
        for (z64s row = 0; row < all.count; ++row) {
            if (!std::isfinite(values[row].of[0])) continue;
            TRY(measured.append(row));
            missing += countGaps(all, row);
        }
        counted = measured.size();
        if (counted == 0) return 1;
        share = z64f(missing) / z64f(counted * all.length);
        const z64s count = std::min(counted, trials);
        for (z64s i = 0; i < count; ++i) {
            TRY(rows.append(measured[i * counted / count]));
            if (countGaps(all, rows[i]) > 0) TRY(withGaps.append(i));
        }
        std::stable_sort(withGaps.begin(), withGaps.end(),
                         [&](z64s a, z64s b) { return countGaps(all, rows[a]) < countGaps(all, rows[b]); });
        typical = withGaps.empty() ? 0 : withGaps[(withGaps.size() - 1) / 2];
        return 1;
    }
};

// How alike heights are over each distance: 1 at none, 0 when they know nothing of each other. Where textures
// are periodic that comes and goes, but far edges would tell their phase too badly: it fades out.
zResult findLikeness(const z32f* heights, const z16s* known, z64s length, z64s farthest,
                     Buffer<z64f>& likeness) {
    constexpr z64s enough = 4096; // pairs
    constexpr z64s lengths = 3;   // over which it lasts: of that on which it first ends
    const z64s step = length / enough + 1;
    TRY(likeness.allocate(farthest + 1));
    std::fill(likeness.begin(), likeness.end(), 0.0);
    z64f square = 0;
    z64s end = farthest + 1;
    bool isEnded = false;
    for (z64s distance = 0; distance < std::min(end, farthest + 1); ++distance) {
        z64f sum = 0;
        z64s count = 0;
        for (z64s i = 0; i + distance < length; i += step)
            if (known[i] && known[i + distance]) {
                sum += z64f(heights[i]) * heights[i + distance];
                ++count;
            }
        const z64f product = count > 0 ? sum / z64f(count) : 0;
        if (distance == 0) square = product;
        if (!(square > 0)) return 1;
        likeness[distance] = std::clamp(product / square, -1.0, 1.0);
        if (isEnded || likeness[distance] > 0) continue;
        isEnded = true;
        end = lengths * distance;
    }
    for (z64s i = 0; i <= farthest; ++i) likeness[i] *= std::max(1 - z64f(i) / z64f(end), 0.0);
    return 1;
}

// What two samples at its edges tell of a place in a gap.
struct EdgeWeights {
    z64f left, right;

    // `ends` is the likeness of the edges, the others are those of the place and an edge.
    EdgeWeights(z64f toLeft, z64f toRight, z64f ends) {
        constexpr z64f least = 1e-9, most = 1.5;
        const z64f sum = std::clamp((toLeft + toRight) / std::max(1 + ends, least), -most, most),
                   difference = std::clamp((toLeft - toRight) / std::max(1 - ends, least), -most, most);
        left = (sum + difference) / 2;
        right = (sum - difference) / 2;
    }
};

// Puts pieces of the same profile into its gaps.
class GapFiller {
public:
    // `known` marks what pieces may be made of: the texture without outliers.
    GapFiller(const z32f* heights, const z16s* seen, const z16s* texture, const z16s* known, z64s length)
        : heights_(heights), seen_(seen), texture_(texture), known_(known), length_(length) {}

    zResult prepare() {
        TRY(knownBefore_.allocate(length_ + 1));
        z64s widest = 0, width = 0;
        knownBefore_[0] = 0;
        for (z64s i = 0; i < length_; ++i) {
            knownBefore_[i + 1] = knownBefore_[i] + (known_[i] ? 1 : 0);
            width = seen_[i] ? 0 : width + 1;
            widest = std::max(widest, width);
        }
        return findLikeness(heights_, known_, length_, std::min(widest + 1, length_ - 1), likeness_);
    }

    // Places for which nothing is known stay gaps.
    void fill(z64u seed, z64f* heights, z16s* mask) const {
        std::copy_n(heights_, length_, heights);
        std::copy_n(texture_, length_, mask);
        for (z64s begin = 0, end; begin < length_; begin = end + 1) {
            end = begin;
            while (end < length_ && !seen_[end]) ++end;
            if (end == begin) continue;
            const Edges edges = {begin > 0, end < length_, begin - (begin > 0), end - (end == length_)};
            const z64s shift = findPiece(seed, edges) - edges.first;
            const z64f left = step(edges.hasLeft, edges.first, shift),
                       right = step(edges.hasRight, edges.last, shift);
            for (z64s i = begin; i < end; ++i) {
                mask[i] = known_[i + shift] ? 1 : 0;
                if (!mask[i]) continue;
                const EdgeWeights weights = weightsAt(i, edges);
                heights[i] = heights_[i + shift] + weights.left * left + weights.right * right;
            }
        }
    }

private:
    // The samples beside a gap, or its own at the ends of the profile.
    struct Edges {
        bool hasLeft, hasRight;
        z64s first, last;
    };

    EdgeWeights weightsAt(z64s i, const Edges& edges) const {
        return {edges.hasLeft ? likeness_[i - edges.first] : 0,
                edges.hasRight ? likeness_[edges.last - i] : 0,
                edges.hasLeft && edges.hasRight ? likeness_[edges.last - edges.first] : 0};
    }
    z64f step(bool isThere, z64s edge, z64s shift) const {
        return isThere ? z64f(heights_[edge]) - heights_[edge + shift] : 0;
    }
    // Where one begins: of some places at random, one where nearly all is known, and that fits best.
    z64s findPiece(z64u seed, const Edges& edges) const {
        constexpr z64u attempts = 12;
        const z64s size = edges.last + 1 - edges.first;
        z64s best = 0, fewest = size + 1;
        z64f smallest = HUGE_VAL;
        for (z64u i = 0; i < attempts; ++i) {
            const z64s begin =
                z64s(randomAt(seed, z64u(edges.first) * attempts + i) * z64f(length_ - size + 1));
            const z64s unknown = size - (knownBefore_[begin + size] - knownBefore_[begin]);
            if (unknown > fewest) continue;
            const z64s shift = begin - edges.first;
            const z64f steps = std::abs(step(edges.hasLeft, edges.first, shift)) +
                               std::abs(step(edges.hasRight, edges.last, shift));
            if (unknown == fewest && steps >= smallest) continue;
            fewest = unknown;
            smallest = steps;
            best = begin;
        }
        return best;
    }

    const z32f* heights_;
    const z16s *seen_, *texture_, *known_;
    z64s length_;
    Buffer<z64s> knownBefore_;
    Buffer<z64f> likeness_;
};

// Goes on straight from both sides of narrow gaps.
void fillWithPoints(const z32f* from, const z16s* seen, z64s length, z64f* heights, z16s* mask) {
    constexpr z64s widest = 3;
    std::copy_n(seen, length, mask);
    for (z64s begin = 2, end; begin + 2 < length; begin = end + 1) {
        end = begin;
        while (end < length && !seen[end]) ++end;
        if (end - begin > widest || end + 2 > length || !seen[begin - 1] || !seen[begin - 2] ||
            !seen[end + 1])
            continue;
        const z64f left = from[begin - 1], right = from[end], rise = left - from[begin - 2],
                   fall = right - from[end + 1];
        for (z64s i = begin; i < end; ++i) {
            const z64f share = z64f(i - begin + 1) / z64f(end - begin + 1);
            heights[i] =
                (left + rise * z64f(i - begin + 1)) * (1 - share) + (right + fall * z64f(end - i)) * share;
            mask[i] = 1;
        }
    }
}

zResult fillGaps(const ProfileRun& run, const Chosen& chosen, ProfileRows& profiles) {
    const ProfileRows& rows = run.rows;
    const z64s length = rows.length, count = chosen.rows.size();
    profiles.count = made;
    profiles.length = length;
    profiles.step = rows.step;
    profiles.noise = rows.noise;
    profiles.isFormless = true;
    TRY(profiles.heights.allocate(made * length));
    TRY(profiles.mask.allocate(made * length));
    TRY(runInBands(run.queue, count, [&](z64s begin, z64s end) -> zResult {
        for (z64s i = begin; i < end; ++i) {
            const z64s from = chosen.rows[i] * length;
            Buffer<z16s> known;
            TRY(known.allocate(length));
            std::copy_n(&rows.mask[from], length, known.data());
            if (roughnessItem::clipsOutliers.of(run.contour))
                TRY(dropOutliers(run, &rows.primary[from], known));
            GapFiller filler(&rows.primary[from], &rows.seen[from], &rows.mask[from], known.data(), length);
            TRY(filler.prepare());
            for (z64s trial = i; trial < trials; trial += count)
                filler.fill(z64u(trial), &profiles.heights[trial * length], &profiles.mask[trial * length]);
        }
        return 1;
    }));

    const z64s typical = chosen.rows[chosen.typical] * length;
    for (const z64s profile : {pointed, whole})
        std::copy_n(&rows.primary[typical], length, &profiles.heights[profile * length]);
    std::fill_n(&profiles.mask[whole * length], length, z16s(1));
    fillWithPoints(&rows.primary[typical], &rows.seen[typical], length, &profiles.heights[pointed * length],
                   &profiles.mask[pointed * length]);
    return 1;
}

zResult addNoise(const ProfileRows& rows, const Chosen& chosen, ProfileRows& noisy) {
    const z64s length = rows.length;
    noisy.count = trials;
    noisy.length = length;
    noisy.level = rows.level;
    noisy.step = rows.step;
    noisy.noise = std::numbers::sqrt2 * rows.noise;
    TRY(noisy.heights.allocate(trials * length));
    TRY(noisy.mask.allocate(trials * length));
    const z64f range = rows.noise * std::sqrt(12.0); // of even numbers with this deviation
    for (z64s trial = 0; trial < trials; ++trial) {
        const z64s from = chosen.of(trial) * length, to = trial * length;
        for (z64s i = 0; i < length; ++i)
            noisy.heights[to + i] = rows.heights[from + i] + range * (randomAt(z64u(trial), z64u(i)) - 0.5);
        std::copy_n(&rows.mask[from], length, &noisy.mask[to]);
    }
    return 1;
}

z64f shareRestored(const ProfileRows& rows, const Chosen& chosen, const ProfileRows& profiles) {
    z64s missing = 0, filled = 0;
    for (z64s trial = 0; trial < trials; ++trial) {
        const z16s* const seen = &rows.seen[chosen.of(trial) * rows.length];
        const z16s* const mask = &profiles.mask[trial * rows.length];
        for (z64s i = 0; i < rows.length; ++i) {
            missing += !seen[i];
            filled += !seen[i] && mask[i];
        }
    }
    return missing > 0 ? z64f(filled) / z64f(missing) : 1;
}

// Of the mean over all profiles. One that has lost its value stood for the mean; one that never had any tells
// nothing.
ValueChange changeOf(z32s parameter, const Buffer<RowValues>& values,
                     const Statistic (&statistics)[profileParameterCount], const Chosen& chosen,
                     const Buffer<RowValues>& found, z64f weight = 1) {
    constexpr z64f leastFound = 0.75;
    const auto isThere = [=](const RowValues& row) { return std::isfinite(row.of[parameter]); };
    const Statistic& statistic = statistics[parameter];
    ValueChange change = {.isThere = std::ranges::any_of(found, isThere)};
    Statistic changes;
    z64s wanted = 0;
    for (z64s trial = 0; trial < trials; ++trial) {
        const RowValues& before = values[chosen.of(trial)];
        wanted += isThere(before) || isThere(found[trial]);
        change.of[trial] = found[trial].of[parameter] - (isThere(before)       ? before.of[parameter]
                                                         : statistic.count > 0 ? statistic.mean()
                                                                               : 0);
        changes.add(change.of[trial]);
    }
    change.isOpen = changes.count == 0 || changes.count < leastFound * z64f(wanted);
    if (change.isOpen) return change;
    change.mean = changes.mean();
    const z64f left = weight * std::sqrt(1 / z64f(changes.count) + 1 / z64f(chosen.counted));
    for (z64s trial = 0; trial < trials; ++trial) {
        const bool isKnown = isThere(found[trial]) || isThere(values[chosen.of(trial)]);
        change.of[trial] = change.mean + (isKnown ? left * (change.of[trial] - change.mean) : 0);
    }
    return change;
}

// Only what noise changes by more than its own size, and Rk, since plateaus are far smoother than Ra says.
// The finest textures look like noise, whose heights aren't.
ProfileSettings settingsOfNoise(ProfileSettings settings) {
    constexpr z32s coreParameters = 31; // Rk to Mr2
    for (const ProfileFamily family : {ProfileFamily_Waves, ProfileFamily_Ratio, ProfileFamily_Volumes})
        settings.families[family] = 0;
    settings.families[ProfileFamily_Core] &= coreParameters | probabilityParameters;
    if (settings.families[ProfileFamily_Motifs]) // some rest on others
        settings.families[ProfileFamily_Motifs] = INT32_MAX;
    return settings;
}

}

zResult tryNoise(const ProfileRun& run, const ProfileSettings& settings, const Buffer<RowValues>& values,
                 const Statistic (&statistics)[profileParameterCount], ValueChanges& changes) {
    const ProfileSettings wanted = settingsOfNoise(settings);
    Chosen chosen;
    TRY(chosen.find(run.rows, values));
    changes.profiles = chosen.counted;
    if (chosen.counted == 0 || run.rows.noise == 0 ||
        std::all_of(wanted.families + 1, std::end(wanted.families), [](z32s family) { return family == 0; }))
        return 1;
    ProfileRows noisy;
    TRY(addNoise(run.rows, chosen, noisy));
    Buffer<RowValues> found;
    MaterialRatio ratio;
    TRY(measureRows(run.of(noisy), wanted, found, ratio));
    for (const ProfileFamily family :
         {ProfileFamily_Slopes, ProfileFamily_Core, ProfileFamily_Elements, ProfileFamily_Motifs})
        for (z32s i = profileFamilyBegins[family]; i < profileFamilyBegins[family + 1]; ++i)
            if (wanted.families[family] >> (i - profileFamilyBegins[family]) & 1)
                changes.of[i] = changeOf(i, values, statistics, chosen, found);
    return 1;
}

zResult tryGaps(const ProfileRun& run, const ProfileSettings& settings, const Buffer<RowValues>& values,
                const Statistic (&statistics)[profileParameterCount], z32s first, z32s end,
                ValueChanges& changes) {
    constexpr z64f leastRestored = 1 / 3.0;
    constexpr z64f fewest = 0.001; // of the samples: single ones change only what counts elements
    constexpr z64f notSeen = 2;    // times as much as the trials tell: they only know what lies elsewhere
    constexpr z32s acrossGaps = profileFamilyBegins[ProfileFamily_Elements];
    const bool isAnyWanted =
        std::ranges::any_of(settings.families, [](z32s parameters) { return parameters != 0; });
    Chosen chosen;
    TRY(chosen.find(run.rows, values));
    changes.profiles = chosen.counted;
    if (!isAnyWanted || chosen.share == 0) return 1;
    changes.missing = std::max(changes.missing, chosen.share);
    const bool hasFewGaps = chosen.share < fewest && !hasWideGaps(run.rows);
    if (hasFewGaps) first = acrossGaps;
    if (first >= end || (hasFewGaps && !settings.families[ProfileFamily_Elements] &&
                         !settings.families[ProfileFamily_Motifs]))
        return 1;
    ProfileRows profiles;
    TRY(fillGaps(run, chosen, profiles));
    Buffer<RowValues> found;
    MaterialRatio ratio;
    TRY(measureRows(run.of(profiles), settings, found, ratio));
    const bool isRestored = shareRestored(run.rows, chosen, profiles) >= leastRestored;
    for (z32s i = first; i < end; ++i) {
        ValueChange& change = changes.of[i];
        change = changeOf(i, values, statistics, chosen, found, notSeen);
        change.isOpen |= !isRestored;
        if (i >= acrossGaps) continue;
        const z64f points = found[pointed].of[i] - values[chosen.rows[chosen.typical]].of[i];
        if (std::isfinite(points)) change.points = points;
    }
    return 1;
}
