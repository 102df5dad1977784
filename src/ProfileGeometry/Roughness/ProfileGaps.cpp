// How much gaps can have changed the values of profiles.
//
// Nobody knows what was in a gap, but much like it lies elsewhere in the profile. Pieces of that are put into
// all gaps, and the values are found again: by as much as they change, the gaps may have changed them.
//
// Some things can't be found in this way, as they are nowhere else: narrow gaps also get the points that a
// texture has whose period they share.
#include "InfoManage/Items/RoughnessItem.h"
#include "ProfileGeometry/Roughness/AreaTexture.h"
#include "ProfileGeometry/Roughness/RvoProfileRoughnessItem.x.h"
#include "Utilities/RvoGeomUnits.h"
#include "Utilities/SeededRandom.h"

namespace {

// The profiles that are made, by their numbers: the trials, one with points in its gaps, and one as it was
// filled, without gaps.
constexpr z64s trials = 24, pointed = trials, whole = pointed + 1, made = whole + 1;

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

zResult makeProfiles(const ProfileRun& run, const Chosen& chosen, ProfileRows& profiles) {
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

// Says which values are missing or may be off, the first ones by their names.
class NamedValues {
public:
    NamedValues(const ProfileRun& run, const ProfileSettings& settings) : run_(run), settings_(settings) {}

    // With how far it may be off, unless that is 0.
    zResult add(z32s parameter, z64f change = 0) {
        const z32s* const next =
            std::upper_bound(std::begin(profileFamilyBegins), std::end(profileFamilyBegins), parameter);
        const z64s family = next - profileFamilyBegins - 1;
        if (!(settings_.families[family] >> (parameter - profileFamilyBegins[family]) & 1)) return 1;
        if (++count_ > mostNames) return 1;
        zText32 name = "";
        writeProfileLabel(parameter, run_.reserved(roughProfileItem::kind), name, sizeof name);
        if (count_ > 1) TRY(zStrCat(names_, sizeof names_, ", "));
        TRY(zStrCat(names_, sizeof names_, name));
        if (change == 0) return 1;
        zText32 amount = "";
        TRY(zStrPrintf(amount, sizeof amount, " by %.2g",
                       RvoGeomCommon_FeatureUnitConversion(change, z32u(profileLabel(parameter).unit))));
        return zStrCat(names_, sizeof names_, amount);
    }
    zResult drop(z32s parameter, Statistic& statistic) {
        if (statistic.count == 0) return 1;
        statistic = {};
        return add(parameter);
    }
    zResult tell(const char* reason, ItemRemarks& remarks) {
        if (count_ == 0) return 1;
        zText32 others = "";
        if (count_ > mostNames) TRY(zStrPrintf(others, sizeof others, " and %d more", count_ - mostNames));
        TRY(zStrCat(names_, sizeof names_, others));
        const z64s length = zStrLength(reason) + zStrLength(names_) + z64s(sizeof "has  .");
        if (count_ > 1 && !remarks.hasRoomFor(length))
            TRY(zStrPrintf(names_, sizeof names_, "%d values", count_));
        return remarks.add("has %s %s.", reason, names_);
    }

private:
    static constexpr z32s mostNames = 5;
    const ProfileRun& run_;
    const ProfileSettings& settings_;
    zText256 names_ = "";
    z32s count_ = 0;
};

// What gaps may have done to the values, by the profiles that were made.
struct GapTrials {
    const Buffer<RowValues>& values;
    const Chosen& chosen;
    Buffer<RowValues> found;
    z64f restored = 0; // share of the gaps that pieces were found for

    void countRestored(const ProfileRows& rows, const ProfileRows& profiles) {
        z64s missing = 0, filled = 0;
        for (z64s trial = 0; trial < trials; ++trial) {
            const z16s* const seen = &rows.seen[chosen.rows[trial % chosen.rows.size()] * rows.length];
            const z16s* const mask = &profiles.mask[trial * rows.length];
            for (z64s i = 0; i < rows.length; ++i) {
                missing += !seen[i];
                filled += !seen[i] && mask[i];
            }
        }
        restored = missing > 0 ? z64f(filled) / z64f(missing) : 1;
    }
    // How far the mean over the profiles may be off. Infinite when the trials tell too little. A profile that
    // has lost its value stood for the mean.
    z64f deviation(z32s parameter, z64f mean) const {
        constexpr z64f nearlyAll = 3, leastRestored = 1 / 3.0;
        Statistic changes;
        for (z64s i = 0; i < trials; ++i) {
            const z64f value = values[chosen.rows[i % chosen.rows.size()]].of[parameter];
            changes.add(found[i].of[parameter] - (std::isfinite(value) ? value : mean));
        }
        if (2 * changes.count < trials || restored < leastRestored) return HUGE_VAL;
        // What all changes have in common stays in the mean, and the trials don't tell it exactly; the rest
        // becomes less.
        return std::abs(changes.mean()) + nearlyAll * changes.deviation() *
                                              std::sqrt(1 / z64f(changes.count) + 1 / z64f(chosen.counted));
    }
    // By how much points in the gaps would change it, in all profiles alike.
    z64f bluntness(z32s parameter) const {
        const z64f change = found[pointed].of[parameter] - values[chosen.rows[chosen.typical]].of[parameter];
        return std::isnan(change) ? 0 : std::abs(change);
    }
};

struct GapReport {
    NamedValues missing, doubtful;
};

constexpr z32s acrossGaps = profileFamilyBegins[ProfileFamily_Elements];

// Only values from `first` up to `end`.
zResult dropByTrials(const ProfileRun& run, const ProfileSettings& settings, const Buffer<RowValues>& values,
                     Statistic (&statistics)[profileParameterCount], GapReport& report, z32s first,
                     z32s end) {
    constexpr z64f most = 0.2, little = 0.08; // of a value
    constexpr z64f fewest = 0.001;            // of the samples: single ones change only what counts elements
    constexpr z32s ratioBelowLevel = 35;      // is 0 where gaps hide the few heights that reach its level
    constexpr z64f leastHiding = 0.005; // of the profiles: single lost samples hardly ever lie just there
    constexpr z32s byChance[] = {49, 50, 51}; // Rpq, Rvq and Rmq
    const bool isAnyWanted =
        std::ranges::any_of(settings.families, [](z32s parameters) { return parameters != 0; });
    Chosen chosen;
    TRY(chosen.find(run.rows, values));
    if (!isAnyWanted || chosen.share == 0) return 1;
    const bool hasFewGaps = chosen.share < fewest && !hasWideGaps(run.rows);
    if (hasFewGaps) first = acrossGaps;
    if (first >= end || (hasFewGaps && !settings.families[ProfileFamily_Elements] &&
                         !settings.families[ProfileFamily_Motifs]))
        return 1;
    ProfileRows profiles;
    TRY(makeProfiles(run, chosen, profiles));
    GapTrials gaps = {.values = values, .chosen = chosen};
    MaterialRatio ratio;
    TRY(measureRows(run.of(profiles), settings, gaps.found, ratio));
    gaps.countRestored(run.rows, profiles);

    z64f sizes[profileParameterCount];
    for (z32s i = 0; i < profileParameterCount; ++i) sizes[i] = sizeOf(i, statistics);
    for (z32s i = first; i < end; ++i) {
        Statistic& statistic = statistics[i];
        const auto isThere = [=](const RowValues& row) { return std::isfinite(row.of[i]); };
        if (statistic.count > 0) {
            const bool isHidden = i == ratioBelowLevel && statistic.mean() == 0 && chosen.share > leastHiding;
            const z64f doubt = std::max(gaps.deviation(i, statistic.mean()), gaps.bluntness(i));
            if (!isHidden && doubt <= most * sizes[i]) {
                if (doubt > little * sizes[i]) TRY(report.doubtful.add(i, doubt));
                continue;
            }
        } else if (std::ranges::count(byChance, i) > 0 || std::ranges::any_of(values, isThere) ||
                   std::ranges::none_of(gaps.found, isThere)) {
            continue; // noise has taken it, or such profiles have none
        }
        statistic = {};
        TRY(report.missing.add(i));
    }
    return 1;
}

// Elements and motifs go across what doesn't count: to them that is a gap, too.
zResult dropHiddenValues(const ProfileRun& run, const ProfileSettings& settings,
                         const Buffer<RowValues>& values, Statistic (&statistics)[profileParameterCount],
                         GapReport& report) {
    ProfileRows& rows = run.rows;
    if (std::ranges::equal(rows.seen, rows.mask))
        return dropByTrials(run, settings, values, statistics, report, 0, profileParameterCount);
    ProfileSettings others = settings, elements = settings;
    std::fill(others.families + ProfileFamily_Elements, std::end(others.families), 0);
    std::fill_n(elements.families, ProfileFamily_Elements, 0);
    TRY(dropByTrials(run, others, values, statistics, report, 0, acrossGaps));
    std::copy_n(rows.mask.data(), rows.mask.size(), rows.seen.data());
    return dropByTrials(run, elements, values, statistics, report, acrossGaps, profileParameterCount);
}

// Those that grow with the length of the profile, and its waves, which are few.
zResult dropShortTotals(const ProfileRun& run, const ProfileSettings& settings,
                        Statistic (&statistics)[profileParameterCount], NamedValues& missing) {
    constexpr z64f leastShare = 0.95;
    constexpr z32s totals[] = {27, 73, 76, 77, 78, 79, 80, 81, 82, 83}; // Rdl, Nr, W to SAW
    const auto lengthOf = [&](z64s samples) {
        const EvaluatedPart part(settings, samples);
        return part.count > 0 ? z64f(part.whole().end - part.whole().begin) : 0;
    };
    if (lengthOf(run.rows.length) >= leastShare * lengthOf(run.rows.wanted)) return 1;
    for (const z32s i : totals) TRY(missing.drop(i, statistics[i]));
    return 1;
}

bool isWaviness(const ProfileRun& run) { return run.reserved(roughProfileItem::kind) == 1; }

// Slopes that are mostly those of the sensor's height steps.
zResult dropSlopesOfSteps(const ProfileRun& run, Statistic (&statistics)[profileParameterCount],
                          NamedValues& missing) {
    constexpr z32s slopes[] = {24, 25, 26, 28}; // Rdq, Rda, Rdt, Rdr
    const z64f noise = isWaviness(run) ? roughnessItem::cutOff.of(run.contour)
                       : roughnessItem::removesNoise.of(run.contour)
                           ? roughnessItem::noiseCutOff.of(run.contour)
                           : 0;
    const zPoint3d64f scale = run.tool->scale;
    const z64f least = leastSlope(scale.z * run.rows.step, scale.x, noise);
    if (!(std::tan(statistics[slopes[0]].mean() / degreesPerRadian) < least)) return 1;
    for (const z32s i : slopes) TRY(missing.drop(i, statistics[i]));
    return 1;
}

zResult dropNoisyValues(const ProfileRun& run, const ProfileSettings& settings,
                        const Buffer<RowValues>& values, Statistic (&statistics)[profileParameterCount],
                        NamedValues& missing, z64f& doubtOfMotifs) {
    NoiseDoubts doubts;
    TRY(takeNoiseOff(run, settings, values, statistics, doubts));
    for (z32s i = 0; i < profileParameterCount; ++i)
        if (doubts.areNoisy[i]) TRY(missing.drop(i, statistics[i]));
    doubtOfMotifs = doubts.ofMotifs;
    return 1;
}

}

z64f sizeOf(z32s parameter, const Statistic (&statistics)[profileParameterCount]) {
    constexpr struct {
        z32s value, of;
    } spreads[] = {{62, 60}, {65, 63}, {74, 68},
                   {75, 69}, {82, 76}, {83, 77}},           // and what they are spreads of
        areas[] = {{41, 37}, {42, 38}, {45, 38}, {48, 38}}; // A1 to Rvk/Rk, and their heights
    constexpr z32s percentages[] = {29, 32, 33, 35, 39, 40, 51, 84}, skewness = 5, height = 1,
                   counts[] = {73, 81};
    constexpr z64f ofHeight = 0.125, ofHundred = 20, fewest = 5;
    const auto absolute = [&](z32s i) {
        return statistics[i].count > 0 ? std::abs(statistics[i].mean()) : 0;
    };
    const z64f own = absolute(parameter);
    for (const auto& [value, mean] : spreads)
        if (parameter == value) return std::max(own, absolute(mean));
    for (const auto& [value, side] : areas)
        if (parameter == value)
            return absolute(side) > 0 ? own * sizeOf(side, statistics) / absolute(side) : HUGE_VAL;
    if (std::ranges::count(percentages, parameter) > 0) return std::max(own, ofHundred);
    if (std::ranges::count(counts, parameter) > 0) return std::max(own, fewest);
    if (parameter == skewness) return std::max(own, 1.0);
    return profileLabel(parameter).unit == RvoUnit_Micrometre ? std::max(own, ofHeight * absolute(height))
                                                              : own;
}

zResult dropDoubtfulValues(const ProfileRun& run, const ProfileSettings& settings,
                           const Buffer<RowValues>& values, Statistic (&statistics)[profileParameterCount],
                           ItemRemarks& remarks) {
    NamedValues coarse(run, settings), noisy(run, settings);
    GapReport gaps = {{run, settings}, {run, settings}};
    const bool isSmooth = statistics[0].mean() < fewestSteps * run.tool->scale.z * run.rows.step;
    TRY(dropSlopesOfSteps(run, statistics, coarse));
    z64f doubtOfMotifs = 0;
    TRY(dropNoisyValues(run, settings, values, statistics, noisy, doubtOfMotifs));
    TRY(dropHiddenValues(run, settings, values, statistics, gaps));
    TRY(dropShortTotals(run, settings, statistics, gaps.missing));
    const bool hasFewSteps = isSmooth && !isWaviness(run); // whose filter smooths the steps
    // First what is doubtful: there may be no room for all, and missing values are seen.
    if (hasFewSteps) TRY(remarks.add(fewSteps));
    if (doubtOfMotifs > 0)
        TRY(remarks.add("has motifs that noise may change by %.0f %%.", 100 * doubtOfMotifs));
    TRY(gaps.doubtful.tell("gaps that may change", remarks));
    TRY(gaps.missing.tell("too many gaps for", remarks));
    TRY(noisy.tell("too much noise for", remarks));
    return hasFewSteps ? 1 : coarse.tell("too coarse height steps for", remarks);
}
