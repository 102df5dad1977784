// How much the sensor's noise has changed the values of profiles.
//
// Slopes, and what counts peaks, follow ripples that are far lower than the roughness. Where a surface has no
// plateaus with valleys, the lines of probability lie by chance. As much noise as there is is put onto the
// profiles once more: by as much as the values change, it has changed them before.
#include "ProfileGeometry/Roughness/RvoProfileRoughnessItem.x.h"
#include "ProfileGeometry/Roughness/TextureNoise.h"
#include "Utilities/SeededRandom.h"

zResult findNoisyValues(const ProfileRun& run, const ProfileSettings& settings,
                        const Buffer<RowValues>& values, bool (&areNoisy)[profileParameterCount]) {
    constexpr z64s trials = 8;
    constexpr z64f most = 0.08;       // of a value: it was a tenth smaller before the first noise came
    constexpr z64f mostSpread = 0.15; // by chance
    constexpr z32s sensitive[] = {24, 25, 26, 28,         // Rdq, Rda, Rdt, Rdr
                                  49, 50, 51,             // Rpq, Rvq, Rmq
                                  60, 61, 63, 64, 66, 67, // Rsm, Rsmx, Rc, Rcx, Rpc, Pc
                                  68, 69, 70, 73};        // R, AR, Rx, Nr
    std::fill(std::begin(areNoisy), std::end(areNoisy), false);
    if (!settings.families[ProfileFamily_Slopes] && !settings.families[ProfileFamily_Elements] &&
        !settings.families[ProfileFamily_Motifs] &&
        !(settings.families[ProfileFamily_Core] & probabilityParameters))
        return 1;
    const ProfileRows& rows = run.rows;
    Buffer<z64s> measured;
    for (z64s row = 0; row < rows.count; ++row)
        if (std::isfinite(values[row].of[0])) TRY(measured.append(row));
    if (measured.empty()) return 1;
    const auto rowOf = [&](z64s trial) {
        return measured[measured.size() < trials ? trial % measured.size()
                                                 : trial * measured.size() / trials];
    };
    ProfileRows noisy;
    noisy.count = trials;
    noisy.length = rows.length;
    noisy.level = rows.level;
    noisy.step = rows.step;
    TRY(noisy.heights.allocate(trials * rows.length));
    TRY(noisy.mask.allocate(trials * rows.length));
    for (z64s trial = 0; trial < trials; ++trial) {
        const z64s from = rowOf(trial) * rows.length, to = trial * rows.length;
        TextureNoise noise;
        TRY(noise.add(&rows.heights[from], &rows.mask[from], rows.length));
        const z64f range = noise.deviation() * std::sqrt(12.0); // of even numbers with this deviation
        for (z64s i = 0; i < rows.length; ++i)
            noisy.heights[to + i] = rows.heights[from + i] + range * (randomAt(z64u(trial), z64u(i)) - 0.5);
        std::copy_n(&rows.mask[from], rows.length, &noisy.mask[to]);
    }
    Buffer<RowValues> found;
    MaterialRatio ratio;
    TRY(measureRows(run.of(noisy), settings, found, ratio));
    for (const z32s i : sensitive) {
        Statistic before, changes;
        for (z64s trial = 0; trial < trials; ++trial) {
            const z64f value = values[rowOf(trial)].of[i];
            before.add(value);
            changes.add(found[trial].of[i] - value);
        }
        if (changes.count == 0) continue;
        const z64f size = std::abs(before.mean()),
                   spread = changes.deviation() / std::sqrt(z64f(measured.size()));
        const bool isProbability = i >= 49 && i <= 51; // noise adds no more to them than to Ra
        areNoisy[i] =
            (!isProbability && std::abs(changes.mean()) > most * size) || spread > mostSpread * size;
    }
    // All other motifs and their envelope follow from those that have this length.
    constexpr z32s length = 69, height = 71; // AR, Rt
    for (z32s i = profileFamilyBegins[ProfileFamily_Motifs]; i < profileParameterCount; ++i)
        areNoisy[i] |= areNoisy[length] && i != height;
    return 1;
}
