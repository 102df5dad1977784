// How much the sensor's noise has changed the values of profiles.
//
// As much noise as there is is put onto the profiles once more: by as much as the values change, it has
// changed them before. Slopes grow by it, and are given without that. Motifs, and the lines of plateaus and
// valleys, are told by thresholds: noise that moves one peak over one of them changes all that follows.
#include "ProfileGeometry/Roughness/RvoProfileRoughnessItem.x.h"
#include "ProfileGeometry/Roughness/TextureNoise.h"
#include "Utilities/SeededRandom.h"

namespace {

constexpr z64s trials = 12;
constexpr z32s slopes[] = {24, 25, 26, 28}; // Rdq, Rda, Rdt, Rdr

// A value that may jump, and those that do so with it, up to `end`.
constexpr struct {
    z32s value, begin, end;
} jumping[] = {
    {49, 49, 50},                    // Rpq
    {50, 50, 51},                    // Rvq
    {51, 51, 52},                    // Rmq
    {61, 61, 62},                    // Rsmx
    {67, 67, 68},                    // Pc
    {68, 68, profileParameterCount}, // R: the envelope follows from its motifs
    {69, 68, profileParameterCount}, // AR
    {76, 76, 84},                    // W to SAW
    {77, 76, 84},                    // AW
};
constexpr z32s lastOfPlateaus = 51;  // a surface where they come by chance has none
constexpr z32s heightOfProfile = 71; // Rt, among those of the motifs

// Only what the trials are about.
ProfileSettings settingsOfTrials(ProfileSettings settings) {
    for (const ProfileFamily family : {ProfileFamily_Waves, ProfileFamily_Ratio, ProfileFamily_Volumes})
        settings.families[family] = 0;
    settings.families[ProfileFamily_Core] &= probabilityParameters;
    settings.families[ProfileFamily_Elements] &= 1 << 1 | 1 << 7; // Rsmx and Pc
    return settings;
}

zResult addNoise(const ProfileRows& rows, const Buffer<z64s>& chosen, ProfileRows& noisy) {
    noisy.count = trials;
    noisy.length = rows.length;
    noisy.level = rows.level;
    noisy.step = rows.step;
    TRY(noisy.heights.allocate(trials * rows.length));
    TRY(noisy.mask.allocate(trials * rows.length));
    for (z64s trial = 0; trial < trials; ++trial) {
        const z64s from = chosen[trial] * rows.length, to = trial * rows.length;
        TextureNoise noise;
        TRY(noise.add(&rows.heights[from], &rows.mask[from], rows.length));
        const z64f range = noise.deviation() * std::sqrt(12.0); // of even numbers with this deviation
        for (z64s i = 0; i < rows.length; ++i)
            noisy.heights[to + i] = rows.heights[from + i] + range * (randomAt(z64u(trial), z64u(i)) - 0.5);
        std::copy_n(&rows.mask[from], rows.length, &noisy.mask[to]);
    }
    return 1;
}

// How a value has changed in the trials. Over several profiles, the mean has less of what changes by chance.
struct Changes {
    Buffer<z64f> of;
    z64f mean = 0;
    z64s lost = 0; // values that weren't there any more

    zResult find(z32s value, const Buffer<RowValues>& before, const Buffer<z64s>& chosen,
                 const Buffer<RowValues>& found) {
        for (z64s trial = 0; trial < trials; ++trial) {
            const z64f old = before[chosen[trial]].of[value], change = found[trial].of[value] - old;
            lost += std::isfinite(old) && !std::isfinite(change);
            if (!std::isfinite(change)) continue;
            mean += change;
            TRY(of.append(change));
        }
        mean /= z64f(std::max<z64s>(of.size(), 1));
        return 1;
    }
    // Those that would change the mean over `profiles` by more than `size`, or take it away.
    z64s countJumps(z64f size, z64f profiles, bool isAnyShift) const {
        const z64s jumps = std::count_if(of.begin(), of.end(), [&](z64f change) {
            return std::abs((isAnyShift ? mean : 0) + (change - mean) / std::sqrt(profiles)) > size;
        });
        return jumps + (profiles > 1 ? 0 : lost);
    }
};

}

zResult takeNoiseOff(const ProfileRun& run, const ProfileSettings& settings, const Buffer<RowValues>& values,
                     Statistic (&statistics)[profileParameterCount],
                     bool (&areNoisy)[profileParameterCount]) {
    constexpr z64f most = 0.2; // of a value
    constexpr z64s mostJumps = trials / 6;
    std::fill(std::begin(areNoisy), std::end(areNoisy), false);
    const ProfileSettings wanted = settingsOfTrials(settings);
    Buffer<z64s> measured;
    for (z64s row = 0; row < run.rows.count; ++row)
        if (std::isfinite(values[row].of[0])) TRY(measured.append(row));
    const z64s profiles = measured.size();
    if (profiles == 0 || std::all_of(wanted.families + 1, std::end(wanted.families),
                                     [](z32s parameters) { return parameters == 0; }))
        return 1;
    Buffer<z64s> chosen;
    for (z64s trial = 0; trial < trials; ++trial)
        TRY(chosen.append(measured[profiles < trials ? trial % profiles : trial * profiles / trials]));
    ProfileRows noisy;
    TRY(addNoise(run.rows, chosen, noisy));
    Buffer<RowValues> found;
    MaterialRatio ratio;
    TRY(measureRows(run.of(noisy), wanted, found, ratio));

    for (const z32s i : slopes) {
        Changes changes;
        TRY(changes.find(i, values, chosen, found));
        if (statistics[i].count == 0) continue;
        areNoisy[i] = std::abs(changes.mean) > most * std::abs(statistics[i].mean());
        statistics[i].shift(-changes.mean);
    }
    for (const auto& [value, begin, end] : jumping) {
        Changes changes;
        TRY(changes.find(value, values, chosen, found));
        if (statistics[value].count == 0) continue;
        const bool arePlateaus = value <= lastOfPlateaus;
        const z64f size = most * std::abs(statistics[value].mean());
        // The mean would be that of those profiles which have them by chance.
        const bool isInMost = !arePlateaus || 5 * statistics[value].count >= 4 * profiles;
        if (isInMost && changes.countJumps(size, z64f(profiles), !arePlateaus) <= mostJumps) continue;
        for (z32s i = begin; i < end; ++i) {
            if (arePlateaus) statistics[i] = {};
            areNoisy[i] = i != heightOfProfile;
        }
    }
    return 1;
}
