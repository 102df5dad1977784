// How much gaps can have changed the values of profiles.
//
// Profiles whose gaps are filled stand for the surface. The same gaps in other places change their values as
// much as they have changed those of the surface, whatever a value rests on: the highest peak may be hidden,
// a wave broken in two, a slope smoothed. Few of these places hide the one peak that many values rest on, so
// that some are chosen to do that.
#include "InfoManage/Items/RoughnessItem.h"
#include "ProfileGeometry/Roughness/AreaTexture.h"
#include "ProfileGeometry/Roughness/RvoProfileRoughnessItem.x.h"

namespace {

constexpr z64s trials = 12, hidings = 5;

z64s countGaps(const ProfileRows& rows, z64s row) {
    const z16s* const seen = &rows.seen[row * rows.length];
    return std::count(seen, seen + rows.length, z16s(0));
}

// The profiles that the trials are made with. Those without values are in no mean, and stay out. Places are
// hidden in one whose gaps are as large as those of most that have any.
struct Chosen {
    Buffer<z64s> rows;
    z64s typical = 0; // number of the one in which places are hidden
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

zResult takeFilled(const ProfileRows& rows, const Chosen& chosen, ProfileRows& filled) {
    filled.count = chosen.rows.size();
    filled.length = rows.length;
    TRY(filled.heights.allocate(filled.count * rows.length));
    TRY(filled.mask.allocate(filled.heights.size()));
    for (z64s row = 0; row < filled.count; ++row)
        std::copy_n(&rows.primary[chosen.rows[row] * rows.length], rows.length,
                    &filled.heights[row * rows.length]);
    std::fill(filled.mask.begin(), filled.mask.end(), z16s(1));
    return 1;
}

// The gap in whose middle half of what is missing has come.
z64s findTypicalGap(const z16s* seen, z64s length) {
    z64s left = std::count(seen, seen + length, z16s(0)) / 2, begin = 0;
    while (begin < length && (seen[begin] || left-- > 0)) ++begin;
    z64s end = begin;
    while (begin > 0 && !seen[begin - 1]) --begin;
    while (end < length && !seen[end]) ++end;
    return (begin + end) / 2;
}

// The highest, lowest and steepest places of what is evaluated, but for the ends, where moved gaps are cut in
// two.
void findPlaces(const ProfileRows& rows, z64s row, SampleRange evaluated, z64s (&places)[hidings]) {
    constexpr z64s step = 3; // samples that a slope is seen on
    const z64s end = rows.length / 50, first = std::max(evaluated.begin, end),
               last = std::max(std::min(evaluated.end, rows.length - end) - step, first);
    const z32f* const rough = &rows.rough[row * rows.length];
    const z32f* const primary = &rows.primary[row * rows.length];
    places[0] = std::max_element(rough + first, rough + last) - rough;
    places[1] = std::min_element(rough + first, rough + last) - rough;
    places[2] = std::max_element(primary + first, primary + last) - primary;
    places[3] = std::min_element(primary + first, primary + last) - primary;
    z64s steepest = first;
    const auto rise = [=](z64s i) { return std::abs(rough[i + step] - rough[i]); };
    for (z64s i = first; i < last; ++i)
        if (rise(i) > rise(steepest)) steepest = i;
    places[4] = steepest + step / 2;
}

// Moves the gaps along the profile by shares of its length that no period of theirs fits into.
zResult moveGaps(const ProfileRows& rows, const Chosen& chosen, SampleRange evaluated,
                 const ProfileRows& filled, ProfileRows& moved) {
    constexpr z64f goldenRatio = 0.6180339887;
    const z64s length = rows.length;
    moved.count = trials + hidings;
    moved.length = length;
    TRY(moved.heights.allocate(moved.count * length));
    TRY(moved.mask.allocate(moved.count * length));
    const auto move = [&](z64s trial, z64s row, z64s shift) {
        std::copy_n(&filled.heights[row * length], length, &moved.heights[trial * length]);
        const z16s* const mask = &rows.seen[chosen.rows[row] * length];
        std::rotate_copy(mask, mask + shift, mask + length, &moved.mask[trial * length]);
    };
    for (z64s trial = 0; trial < trials; ++trial)
        move(trial, trial % filled.count, z64s(std::fmod(goldenRatio * z64f(trial + 1), 1.0) * z64f(length)));
    z64s places[hidings];
    const z64s typical = chosen.rows[chosen.typical];
    findPlaces(rows, typical, evaluated, places);
    const z64s gap = findTypicalGap(&rows.seen[typical * length], length);
    for (z64s i = 0; i < hidings; ++i) move(trials + i, chosen.typical, (gap - places[i] + length) % length);
    return 1;
}

// Says which values are missing, the first ones by their names.
class Warning {
public:
    Warning(const ProfileRun& run, const ProfileSettings& settings) : run_(run), settings_(settings) {}

    zResult add(z32s parameter) {
        const z32s* const next =
            std::upper_bound(std::begin(profileFamilyBegins), std::end(profileFamilyBegins), parameter);
        const z64s family = next - profileFamilyBegins - 1;
        if (!(settings_.families[family] >> (parameter - profileFamilyBegins[family]) & 1)) return 1;
        if (++count_ > mostNames) return 1;
        zText32 name = "";
        writeProfileLabel(parameter, run_.reserved(roughProfileItem::kind), name, sizeof name);
        if (count_ > 1) TRY(zStrCat(names_, sizeof names_, ", "));
        return zStrCat(names_, sizeof names_, name);
    }
    zResult give() {
        if (count_ == 0) return 1;
        zText32 others = "";
        if (count_ > mostNames) TRY(zStrPrintf(others, sizeof others, " and %d more", count_ - mostNames));
        TRY(zStrCat(names_, sizeof names_, others));
        return warnOfGaps(run_.contour, names_);
    }

private:
    static constexpr z32s mostNames = 5;
    const ProfileRun& run_;
    const ProfileSettings& settings_;
    zText256 names_ = "";
    z32s count_ = 0;
};

// What the same gaps do to a value in other places.
struct GapTrials {
    Buffer<RowValues> whole, withGaps;
    z64f share;    // of the profiles that is missing
    z64s profiles; // whose mean counts
    z64s typical;  // the one in which places are hidden

    z64f change(z64s trial, z32s parameter) const {
        const z64s row = trial < trials ? trial % whole.size() : typical;
        return withGaps[trial].of[parameter] - whole[row].of[parameter];
    }
    // How far the mean over the profiles can be off. Infinite when the gaps have left too few values.
    z64f deviation(z32s parameter) const {
        Statistic changes;
        for (z64s trial = 0; trial < trials; ++trial) changes.add(change(trial, parameter));
        if (2 * changes.count < trials) return HUGE_VAL;
        // What all changes have in common stays in the mean, and the trials don't tell it exactly; the rest
        // becomes less. What was filled is smooth: only the rest shows what gaps do.
        const z64f spread = changes.deviation() * changes.deviation();
        return std::sqrt(changes.mean() * changes.mean() + spread / changes.count + spread / z64f(profiles)) /
               (1 - share);
    }
    // The same, if what it rests on is hidden in one profile. Of several, one that has lost its value drops
    // out of their mean.
    z64f loss(z32s parameter) const {
        constexpr z64f rarely = 0.005;
        z64f most = 0;
        for (z64s trial = trials; trial < trials + hidings && share > rarely; ++trial) {
            const z64f lost = std::abs(change(trial, parameter));
            if (std::isnan(lost) && profiles > 1) continue;
            most = lost <= most ? most : std::isnan(lost) ? HUGE_VAL : lost;
        }
        return most * (1 / z64f(profiles) + (profiles > 1 ? share : 0));
    }
};

}

zResult dropDoubtfulValues(const ProfileRun& run, const ProfileSettings& settings,
                           const Buffer<RowValues>& values, Statistic (&statistics)[profileParameterCount]) {
    constexpr z64f mostDeviation = 0.025; // of a value: nearly all are within twice of that
    constexpr z64f mostLost = 0.05;
    constexpr z32s skewness = 5;         // may well be 0
    constexpr z32s ratioBelowLevel = 35; // is 0 where gaps hide the few heights that reach its level
    const bool isAnyWanted =
        std::ranges::any_of(settings.families, [](z32s parameters) { return parameters != 0; });
    Chosen chosen;
    TRY(chosen.find(run.rows, values));
    if (!isAnyWanted || chosen.share == 0) return 1;
    ProfileRows filled, moved;
    TRY(takeFilled(run.rows, chosen, filled));
    TRY(moveGaps(run.rows, chosen, EvaluatedPart(settings, run.rows.length).whole(), filled, moved));
    GapTrials found = {.share = chosen.share, .profiles = chosen.counted, .typical = chosen.typical};
    MaterialRatio ratio;
    TRY(measureRows(run.of(filled), settings, found.whole, ratio));
    TRY(measureRows(run.of(moved), settings, found.withGaps, ratio));

    Warning warning(run, settings);
    for (z32s i = 0; i < profileParameterCount; ++i) {
        Statistic& statistic = statistics[i];
        if (statistic.count > 0) {
            const z64f size = std::max(std::abs(statistic.mean()), i == skewness ? 1.0 : 0.0);
            const bool isHidden = i == ratioBelowLevel && size == 0;
            if (!isHidden && found.deviation(i) <= mostDeviation * size && found.loss(i) <= mostLost * size)
                continue;
        } else if (std::ranges::none_of(found.whole,
                                        [=](const RowValues& row) { return std::isfinite(row.of[i]); })) {
            continue; // such profiles have none
        }
        statistic = {};
        TRY(warning.add(i));
    }
    return warning.give();
}
