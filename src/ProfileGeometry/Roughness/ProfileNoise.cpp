// How much the sensor's noise has changed the values of profiles.
//
// Slopes, and what counts peaks, follow ripples that are far lower than the roughness. Noise is what jumps
// from sample to sample, as no surface does that the samples are close enough for. As much of it is put onto
// the profiles once more: by as much as the values change, it has changed them before.
#include "ProfileGeometry/Roughness/RvoProfileRoughnessItem.x.h"
#include "Utilities/Median.h"
#include "Utilities/SeededRandom.h"

namespace {

// The deviation of noise, by samples side by side. Their weights leave nothing of smooth surfaces, nor of
// waves that are two samples long, which slopes don't see either.
zResult findNoise(const z64f* heights, const z16s* mask, z64s length, z64f& noise) {
    constexpr z64s weights[] = {1, -4, 4, 4, -10, 4, 4, -4, 1}, width = std::size(weights);
    constexpr z64f squares = 198; // their sum
    Buffer<z64f> sizes;
    for (z64s i = 0, measured = 0; i < length; ++i) {
        measured = mask[i] ? measured + 1 : 0;
        if (measured < width) continue;
        z64f sum = 0;
        for (z64s k = 0; k < width; ++k) sum += z64f(weights[k]) * heights[i - k];
        TRY(sizes.append(std::abs(sum)));
    }
    noise = sizes.empty() ? 0 : medianOf(sizes) * deviationFromMedian / std::sqrt(squares);
    return 1;
}

}

zResult findNoisyValues(const ProfileRun& run, const ProfileSettings& settings,
                        const Buffer<RowValues>& values, bool (&areNoisy)[profileParameterCount]) {
    constexpr z64s trials = 8;
    constexpr z64f most = 0.08;       // of a value: it was a tenth smaller before the first noise came
    constexpr z64f mostSpread = 0.15; // by chance
    constexpr z32s sensitive[] = {24, 25, 26, 28,         // Rdq, Rda, Rdt, Rdr
                                  60, 61, 63, 64, 66, 67, // Rsm, Rsmx, Rc, Rcx, Rpc, Pc
                                  68, 69, 70, 73};        // R, AR, Rx, Nr
    std::fill(std::begin(areNoisy), std::end(areNoisy), false);
    if (!settings.families[ProfileFamily_Slopes] && !settings.families[ProfileFamily_Elements] &&
        !settings.families[ProfileFamily_Motifs])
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
        z64f noise;
        TRY(findNoise(&rows.heights[from], &rows.mask[from], rows.length, noise));
        const z64f range = noise * std::sqrt(12.0); // of even numbers with this deviation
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
        areNoisy[i] = std::abs(changes.mean()) > most * size || spread > mostSpread * size;
    }
    return 1;
}
