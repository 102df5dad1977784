// How much gaps can have changed the values of profiles.
//
// Profiles whose gaps are filled stand for the surface. The same gaps in other places change their values as
// much as they have changed those of the surface, whatever a value rests on: the highest peak may be hidden,
// a wave broken in two, a slope smoothed.
#include "InfoManage/Items/RoughnessItem.h"
#include "ProfileGeometry/Roughness/AreaTexture.h"
#include "ProfileGeometry/Roughness/RvoProfileRoughnessItem.x.h"

namespace {

constexpr z64s trials = 12;

// Of many profiles, some from all over the surface; fewer than trials take turns.
z64s chosenRow(const ProfileRows& rows, z64s trial) {
    return rows.count > trials ? trial * rows.count / trials : trial % rows.count;
}

zResult takeFilled(const ProfileRows& rows, ProfileRows& filled) {
    filled.count = std::min(rows.count, trials);
    filled.length = rows.length;
    TRY(filled.heights.allocate(filled.count * rows.length));
    TRY(filled.mask.allocate(filled.heights.size()));
    for (z64s row = 0; row < filled.count; ++row)
        std::copy_n(&rows.primary[chosenRow(rows, row) * rows.length], rows.length,
                    &filled.heights[row * rows.length]);
    std::fill(filled.mask.begin(), filled.mask.end(), z16s(1));
    return 1;
}

// Moves the gaps along the profile by shares of its length that no period of theirs fits into.
zResult moveGaps(const ProfileRows& rows, const ProfileRows& filled, ProfileRows& moved) {
    constexpr z64f goldenRatio = 0.6180339887;
    const z64s length = rows.length;
    moved.count = trials;
    moved.length = length;
    TRY(moved.heights.allocate(trials * length));
    TRY(moved.mask.allocate(trials * length));
    for (z64s trial = 0; trial < trials; ++trial) {
        const z64s shift = z64s(std::fmod(goldenRatio * z64f(trial + 1), 1.0) * z64f(length));
        std::copy_n(&filled.heights[trial % filled.count * length], length, &moved.heights[trial * length]);
        const z16s* const mask = &rows.seen[chosenRow(rows, trial) * length];
        std::rotate_copy(mask, mask + shift, mask + length, &moved.mask[trial * length]);
    }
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

// How far the mean over the profiles can be off. Infinite when the gaps have left too few values.
z64f deviationOf(const Buffer<RowValues>& whole, const Buffer<RowValues>& withGaps, z32s parameter,
                 z64s profiles) {
    Statistic changes;
    for (z64s trial = 0; trial < trials; ++trial)
        changes.add(withGaps[trial].of[parameter] - whole[trial % whole.size()].of[parameter]);
    if (2 * changes.count < trials) return HUGE_VAL;
    // What all changes have in common stays in the mean, and the trials don't tell it exactly; the rest
    // becomes less.
    const z64f spread = changes.deviation() * changes.deviation();
    return std::sqrt(changes.mean() * changes.mean() + spread / changes.count + spread / z64f(profiles));
}

}

zResult dropDoubtfulValues(const ProfileRun& run, const ProfileSettings& settings,
                           Statistic (&statistics)[profileParameterCount]) {
    constexpr z64f mostDeviation = 0.025; // of a value: nearly all are within twice of that
    constexpr z32s skewness = 5;          // may well be 0
    const bool isAnyWanted =
        std::ranges::any_of(settings.families, [](z32s parameters) { return parameters != 0; });
    const z64f gaps = z64f(std::ranges::count(run.rows.seen, z16s(0)));
    if (!isAnyWanted || gaps == 0) return 1;
    ProfileRows filled, moved;
    TRY(takeFilled(run.rows, filled));
    TRY(moveGaps(run.rows, filled, moved));
    Buffer<RowValues> whole, withGaps;
    MaterialRatio ratio;
    TRY(measureRows(run.of(filled), settings, whole, ratio));
    TRY(measureRows(run.of(moved), settings, withGaps, ratio));

    // What was filled is smooth: only the rest shows what gaps do.
    const z64f share = 1 - gaps / z64f(run.rows.seen.size());
    Warning warning(run, settings);
    for (z32s i = 0; i < profileParameterCount; ++i) {
        Statistic& statistic = statistics[i];
        if (statistic.count > 0) {
            const z64f size = std::max(std::abs(statistic.mean()), i == skewness ? 1.0 : 0.0);
            if (deviationOf(whole, withGaps, i, run.rows.count) <= share * mostDeviation * size) continue;
        } else if (std::ranges::none_of(whole,
                                        [=](const RowValues& row) { return std::isfinite(row.of[i]); })) {
            continue; // such profiles have none
        }
        statistic = {};
        TRY(warning.add(i));
    }
    return warning.give();
}
