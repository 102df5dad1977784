// How much the sensor's noise has changed the values of profiles.
//
// As much noise as there is is put onto the profiles once more: by as much as the values change, it has
// changed them before. Slopes grow by it, and are given without that. Others jump, such as those of motifs:
// noise that moves one peak over a threshold changes all that follows.
#include "InfoManage/Items/RoughnessItem.h"
#include "ProfileGeometry/Roughness/RvoProfileRoughnessItem.x.h"
#include "Utilities/SeededRandom.h"

#include <numbers>

namespace {

constexpr z64s trials = 12;
constexpr z32s steepest = 26,      // Rdt
    slopes[] = {24, 25, steepest}, // Rdq, Rda and Rdt; their squares grow by those of the noise
    lengths[] = {27, 28};          // Rdl and Rdr, which grow by its squares

constexpr z32s plateaus[] = {49, 50, 51}; // Rpq, Rvq and Rmq: a surface where they come by chance has none

// Only what noise changes by more than its own size. The finest textures look like noise, whose heights
// aren't.
ProfileSettings settingsOfTrials(ProfileSettings settings) {
    for (const ProfileFamily family : {ProfileFamily_Waves, ProfileFamily_Ratio, ProfileFamily_Volumes})
        settings.families[family] = 0;
    settings.families[ProfileFamily_Core] &= probabilityParameters;
    return settings;
}

zResult addNoise(const ProfileRows& rows, const Buffer<z64s>& chosen, ProfileRows& noisy) {
    noisy.count = trials;
    noisy.length = rows.length;
    noisy.level = rows.level;
    noisy.step = rows.step;
    noisy.noise = std::numbers::sqrt2 * rows.noise;
    TRY(noisy.heights.allocate(trials * rows.length));
    TRY(noisy.mask.allocate(trials * rows.length));
    const z64f range = rows.noise * std::sqrt(12.0); // of even numbers with this deviation
    for (z64s trial = 0; trial < trials; ++trial) {
        const z64s from = chosen[trial] * rows.length, to = trial * rows.length;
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
    // That only `few` trials exceed, of the mean over `profiles`. What was taken away has changed by
    // anything.
    z64f largestBut(z64s few, z64f profiles) const {
        z64f sizes[trials] = {};
        for (z64s i = 0; i < of.size(); ++i) sizes[i] = std::abs(mean + (of[i] - mean) / std::sqrt(profiles));
        if (profiles <= 1) std::fill_n(sizes + of.size(), lost, HUGE_VAL);
        std::sort(sizes, sizes + trials, std::greater());
        return sizes[few];
    }
};

// A slope or a length, by how much as much noise again changes it.
z64f withoutNoise(z32s value, z64f now, z64f change) {
    if (std::ranges::count(lengths, value) > 0) return now - change;
    const z64f more = now + change, less = std::sqrt(std::max(2 * now * now - more * more, 0.0));
    if (value != steepest) return less;
    // Where many slopes are as steep, all of the noise is added to one of them.
    return (less + std::max(now - change / (std::numbers::sqrt2 - 1), 0.0)) / 2;
}

}

zResult takeNoiseOff(const ProfileRun& run, const ProfileSettings& settings, const Buffer<RowValues>& values,
                     Statistic (&statistics)[profileParameterCount], NoiseDoubts& doubts) {
    constexpr z64f little = 0.2, much = 0.3, half = 0.5, mostTakenOff = 0.4; // of a value
    constexpr z64f loud = 0.12;                                              // of Rq
    constexpr z32s square = 2, firstCounted = 67, heightOfProfile = 71;      // Rq; Pc; Rt, among the motifs
    constexpr z32s waviness = 1;
    constexpr z64s fewJumps = trials / 6, mostJumps = trials / 2;
    auto& areNoisy = doubts.areNoisy;
    const ProfileSettings wanted = settingsOfTrials(settings);
    Buffer<z64s> measured;
    for (z64s row = 0; row < run.rows.count; ++row)
        if (std::isfinite(values[row].of[0])) TRY(measured.append(row));
    const z64s profiles = measured.size();
    if (profiles == 0 || run.rows.noise == 0 ||
        std::all_of(wanted.families + 1, std::end(wanted.families), [](z32s family) { return family == 0; }))
        return 1;
    Buffer<z64s> chosen;
    for (z64s trial = 0; trial < trials; ++trial)
        TRY(chosen.append(measured[profiles < trials ? trial % profiles : trial * profiles / trials]));
    ProfileRows noisy;
    TRY(addNoise(run.rows, chosen, noisy));
    Buffer<RowValues> found;
    MaterialRatio ratio;
    TRY(measureRows(run.of(noisy), wanted, found, ratio));

    // Much noise has peaks of its own, to which more noise adds few. Waviness has no part in them.
    const bool isLoud = run.reserved(roughProfileItem::kind) != waviness &&
                        run.rows.noise * run.tool->scale.z > loud * statistics[square].mean();
    for (z32s i = 0; i < profileParameterCount; ++i) {
        Statistic& statistic = statistics[i];
        const bool isPlateau = std::ranges::count(plateaus, i) > 0,
                   isSlope = std::ranges::count(slopes, i) > 0, isLength = std::ranges::count(lengths, i) > 0;
        if (statistic.count == 0 ||
            !(isPlateau || isSlope || isLength || i >= profileFamilyBegins[ProfileFamily_Elements]))
            continue;
        Changes changes;
        TRY(changes.find(i, values, chosen, found));
        const z64f size = sizeOf(i, statistics);
        if (isPlateau) {
            // The mean would be that of those profiles which have them by chance.
            const bool isInMost = 5 * statistic.count >= 4 * profiles;
            if (!isInMost || changes.largestBut(fewJumps, z64f(profiles)) > little * size) statistic = {};
        } else if (isSlope || isLength) {
            const z64f now = statistic.mean(), without = withoutNoise(i, now, changes.mean);
            areNoisy[i] = std::abs(without - now) > (i == steepest ? little : mostTakenOff) * size;
            statistic.shift(without - now);
        } else {
            // One peak more or less changes all motifs: in most profiles that is their nature.
            const z32s motif = i - profileFamilyBegins[ProfileFamily_Motifs];
            const z64f change = changes.largestBut(motif >= 0 ? fewJumps : mostJumps, z64f(profiles)) / size;
            areNoisy[i] =
                (isLoud && i >= firstCounted && i != heightOfProfile) || change > (motif >= 0 ? half : much);
            if (!areNoisy[i] && motif >= 0 && change > little &&
                settings.families[ProfileFamily_Motifs] >> motif & 1)
                doubts.ofMotifs = std::max(doubts.ofMotifs, change);
        }
    }
    return 1;
}
