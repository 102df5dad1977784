// Neighbouring rows see the same texture. Heights that change from row to row, and are the same all along
// each of them, are mostly the sensor's: it shakes, or the part does.
//
// Grooves along the rows look like that, too. But jolts have all frequencies, and grooves with a period few.
// Machines shake at few frequencies as well. That swings as far up as down, and knows nothing of the texture
// below, while grooves are ridges with wider valleys, or the other way round, never quite alike, or nearly
// all there is.
#include "ProfileGeometry/Roughness/RoughPlaces.h"

#include "Utilities/Median.h"

#include <cmath>
#include <complex>
#include <numbers>

namespace {

struct Row {
    z64f left = 0, middle = 0, right = 0, mean = 0; // of its thirds, and of all
    z64f squares = 0, count = 0;
};

zResult measureRows(RvoJobQueue* queue, const Map<z32f>& heights, const Map<z16s>& marks,
                    const MapRegion& part, Buffer<Row>& rows) {
    TRY(rows.allocate(part.height()));
    return runInBands(queue, rows.size(), [&](z64s i) {
        Row& row = rows[i];
        z64f all = 0;
        const auto meanOf = [&](z64s begin, z64s end) {
            z64f sum = 0, count = 0;
            for (z64s x = begin; x < end; ++x) {
                if (!marks.at(part.y0 + i, x)) continue;
                const z64f height = heights.at(part.y0 + i, x);
                sum += height, ++count;
                row.squares += height * height;
            }
            all += sum, row.count += count;
            return count > 0 ? sum / count : 0;
        };
        const z64s third = part.width() / 3;
        row.left = meanOf(part.x0, part.x0 + third);
        row.middle = meanOf(part.x0 + third, part.x1 - third);
        row.right = meanOf(part.x1 - third, part.x1);
        row.mean = row.count > 0 ? all / row.count : 0;
    });
}

// The square of what shakes each row by itself.
zResult findJolts(const Buffer<Row>& rows, z64f& square) {
    constexpr z64s frequencies = 256;
    // In the upper half of the frequencies. The rows fade out at both ends: otherwise these would have all of
    // them.
    constexpr z64f meanSquare = 3.0 / 8; // of the weights
    Buffer<z64f> powers;
    TRY(powers.allocate(frequencies));
    for (z64s k = 0; k < frequencies; ++k) {
        const z64f step = std::numbers::pi * (1 + (z64f(k) + 0.5) / frequencies) / 2;
        std::complex<z64f> left = 0, right = 0;
        for (z64s i = 0; i < rows.size(); ++i) {
            const z64f fade = std::sin(std::numbers::pi * (z64f(i) + 0.5) / z64f(rows.size()));
            const std::complex<z64f> wave = std::polar(fade * fade, step * z64f(i));
            left += rows[i].left * wave;
            right += rows[i].right * wave;
        }
        powers[k] = (left * std::conj(right)).real() / (meanSquare * z64f(rows.size()));
    }
    square = std::max(medianOf(powers) / std::numbers::ln2, 0.0); // white
    return 1;
}

// What is left of the rows without their means, in blocks of some pixels: noise is less there.
struct Rest {
    Buffer<z32f> heights;
    z64s rows = 0, columns = 0;
    z64s tall = 1; // pixels

    zResult make(const Map<z32f>& from, const Map<z16s>& marks, const MapRegion& part, zPoint3d64f cutOff,
                 const Buffer<Row>& means) {
        constexpr z64f blocks = 16; // in a cut-off
        const z64s wide = std::max(z64s(cutOff.x / blocks), z64s(1));
        tall = std::max(z64s(cutOff.y / blocks), z64s(1));
        rows = part.height() / tall, columns = part.width() / wide;
        TRY(heights.allocate(rows * columns));
        for (z64s block = 0; block < heights.size(); ++block) {
            const z64s top = block / columns * tall, left = block % columns * wide;
            z64f sum = 0, count = 0;
            for (z64s y = top; y < top + tall; ++y)
                for (z64s x = part.x0 + left; x < part.x0 + left + wide; ++x)
                    if (marks.at(part.y0 + y, x)) sum += from.at(part.y0 + y, x) - means[y].mean, ++count;
            heights[block] = count > 0 ? z32f(sum / count) : 0;
        }
        return 1;
    }
    // Grooves along the rows change far more across them.
    bool runsAlongRows() const {
        constexpr z64f less = 0.5;
        z64f along = 0, across = 0;
        const auto square = [&](z64s a, z64s b) { return std::pow(z64f(heights[a]) - heights[b], 2); };
        for (z64s i = columns; i < heights.size(); ++i) {
            across += square(i, i - columns);
            if (i % columns > 0) along += square(i, i - 1);
        }
        return !(along > less * across);
    }
    // How much of a signal along y the columns have.
    zResult findShare(const Buffer<z64f>& signal, z64f& share) const {
        Buffer<z64f> sums;
        TRY(sums.allocate(columns));
        z64f size = 0, squares = 0;
        for (z64s y = 0; y < rows; ++y) {
            for (z64s x = 0; x < columns; ++x) sums[x] += signal[y] * heights[y * columns + x];
            size += signal[y] * signal[y];
        }
        for (const z64f sum : sums) squares += sum * sum;
        share = size > 0 ? squares / size : 0;
        return 1;
    }
    // Columns of dimples or grooves, which are never quite alike, have more of the rows' waves than of those
    // that are somewhat longer and shorter.
    zResult hasSameWaves(const Buffer<z64f>& means, bool& hasSame) const {
        constexpr z64f changes[] = {0.2, 0.3, 0.4}, phases[] = {0, std::numbers::pi / 2};
        constexpr z64f clearly = 2.5;
        z64f steps = 0, size = 0, same, others = 0;
        for (z64s i = 1; i < means.size(); ++i) {
            steps += (means[i] - means[i - 1]) * (means[i] - means[i - 1]);
            size += means[i] * means[i];
        }
        const z64f frequency = std::acos(std::clamp(1 - steps / std::max(size, 1e-9) / 2, -1.0, 1.0));
        Buffer<z64f> wave;
        TRY(wave.allocate(rows));
        for (const z64f change : changes)
            for (const z64f phase : phases) {
                for (z64s y = 0; y < rows; ++y)
                    wave[y] = means[y] * std::cos(change * frequency * z64f(y) + phase);
                z64f share;
                TRY(findShare(wave, share));
                others += share / z64f(std::size(changes) * std::size(phases));
            }
        TRY(findShare(means, same));
        hasSame = same > clearly * others;
        return 1;
    }
};

// The square of what all rows have in common along their length, where that is no texture.
zResult findVibration(const Rest& rest, const Buffer<Row>& rows, z64f all, z64f& square) {
    constexpr z64s fewest = 8;               // blocks
    constexpr z64f mostSkewed = 0.2;         // waves of a few frequencies aren't
    constexpr z64f least = 0.05, most = 0.8; // of `all`
    square = 0;
    if (rest.rows < fewest || rest.runsAlongRows()) return 1;
    Buffer<z64f> means;
    TRY(means.allocate(rest.rows));
    z64f leftMiddle = 0, middleRight = 0, leftRight = 0, squares = 0, cubes = 0;
    for (z64s i = 0; i < rows.size(); ++i) {
        const Row& row = rows[i];
        leftMiddle += row.left * row.middle;
        middleRight += row.middle * row.right;
        leftRight += row.left * row.right;
        squares += row.mean * row.mean;
        cubes += row.mean * row.mean * row.mean;
        if (i / rest.tall < rest.rows) means[i / rest.tall] += row.mean / z64f(rest.tall);
    }
    const z64f count = z64f(rows.size()), common = std::min({leftMiddle, middleRight, leftRight}) / count;
    if (!(common > least * all) || common > most * all ||
        std::abs(cubes / count) > mostSkewed * std::pow(squares / count, 1.5))
        return 1;
    bool isTexture;
    TRY(rest.hasSameWaves(means, isTexture));
    if (!isTexture) square = common;
    return 1;
}

}

zResult findShakingRows(RvoJobQueue* queue, const Map<z32f>& heights, const Map<z16s>& marks,
                        const MapRegion& part, zPoint3d64f cutOff, DroppedParts& parts) {
    constexpr z64s fewest = 32;
    constexpr z64f least = 0.05; // of Sa
    Buffer<Row> rows;
    if (part.height() < fewest) return 1;
    TRY(measureRows(queue, heights, marks, part, rows));
    z64f squares = 0, count = 0, jolts, vibration;
    for (const Row& row : rows) squares += row.squares, count += row.count;
    if (!(squares > 0)) return 1;
    TRY(findJolts(rows, jolts));
    Rest rest;
    TRY(rest.make(heights, marks, part, cutOff, rows));
    TRY(findVibration(rest, rows, squares / count, vibration));
    parts.shaking = std::sqrt(jolts);
    const z64f share = std::max(jolts, vibration) / (squares / count);
    const z64f excess = 1 - std::sqrt(std::max(1 - share, 0.0));
    if (excess <= least || excess <= std::abs(parts.ofMean)) return 1;
    parts.doubt = "rows that shake";
    parts.ofMean = excess;
    parts.hasDoubts = true;
    return 1;
}
