// Fits of whole arrays, and polynomials drawn into them.
#include "Filtering/RvoPolynomMap.x.h"

#include "Platform/Class.h"

namespace {

// Pixels that aren't valid take part when `floor` is above 0, which is also the lowest weight.
zResult fitValid(RvoPolynomMap* map, zArray2* array, const Map<z16s>& mask, RvoPolynomial* polynomial,
                 z32f floor, z32s code) {
    return fitComponent(map, sampled(offsetGrid(map, array), map->step), array, code, polynomial,
                        [&](const auto& values, z64s item) {
                            const z16s mark = mask.data[item];
                            // The mark itself is the weight, so a pixel marked 200 pulls twice as
                            // hard as one marked 100. With a floor of 0, a mark that isValid turns
                            // down gives weight 0.
                            const z32f weight = map->isValid(mark) ? std::max(floor, z32f(mark)) : floor;
                            return Sample{values.read(item) * map->scale.z, weight};
                        });
}

// Moves the gaps of an array toward the polynomial: its part is `share`.
zResult drawIntoGaps(RvoPolynomMap* map, zArray2* array, const Map<z16s>& mask, RvoPolynomial* polynomial,
                     z32f keptShare, z32f share, z32s code) {
    return onPixels(map, offsetGrid(map, array), array, code, polynomial,
                    [&](const auto& values, z64s item, z64f p) {
                        // A gap is a mark of exactly 0. A nonzero mark outside firstValid to
                        // endValid keeps its value here, although fitValid gives it just the
                        // floor.
                        if (mask.data[item] != 0) return;
                        // With a kept share of 0 the old value isn't read at all: 0 times a NaN
                        // would still be NaN and would reach the next fit.
                        const z64f kept = keptShare > 0 ? keptShare * z64f(values.read(item)) : 0;
                        values.write(item, z32f(kept + share * p));
                    });
}

zResult draw(RvoPolynomMap* map, const PixelGrid& grid, zArray2* array, RvoPolynomial* polynomial,
             z32s code) {
    return onPixels(map, grid, array, code, polynomial,
                    [](const auto& values, z64s item, z64f p) { values.write(item, z32f(p)); });
}

z32f fourthPower(z32f value) { return value * value * value * value; }

}

zResult RvoPolynomMap_PolynMap(RvoPolynomMap* map, zArray2* array, RvoPolynomial* polynomial, z32s code) {
    CHECK(map, array);
    return fitComponent(map, sampled(withinRange(map, offsetGrid(map, array)), map->step), array, code,
                        polynomial, [&](const auto& values, z64s item) {
                            return Sample{values.read(item) * map->scale.z, 1};
                        });
}

zResult RvoPolynomMap_ValidPolynMap(RvoPolynomMap* map, zArray2* array, zArray2* mask,
                                    RvoPolynomial* polynomial, z32s code) {
    CHECK(map, array);
    const Map<z16s> marks = mapOf<z16s>(mask);
    if (!hasSizeOf(marks, array)) return zFailure_BadArgument;
    return fitValid(map, array, marks, polynomial, 0, code);
}

// With repeats above 1 the array is rewritten as well as fitted. With 1 or less a single fit is
// done, firstOrder isn't used and the array stays as it is. The scale and the order set here stay
// on the map after the call.
zResult RvoPolynomMap_RobustValidPolynMap(RvoPolynomMap* map, zArray2* array, zArray2* mask,
                                          RvoPolynomial* polynomial, const zPoint3d64f* scale,
                                          z32s firstOrder, z32s order, z32s repeats, z32s code) {
    CHECK(map, array);
    const Map<z16s> marks = mapOf<z16s>(mask);
    if (!scale || !hasSizeOf(marks, array)) return zFailure_BadArgument;
    map->scale = *scale;
    if (repeats <= 1) {
        TRY(RvoPolynomMap_SetOrder(map, order));
        return fitValid(map, array, marks, polynomial, 0, code);
    }

    map->step = 1;
    TRY(RvoPolynomMap_SetOrder(map, firstOrder));
    // The floor of 0 keeps the gaps out of this fit. They have to be filled from its result before
    // the rounds below give them weight.
    TRY(fitValid(map, array, marks, polynomial, 0, code));
    TRY(drawIntoGaps(map, array, marks, polynomial, 0, 1, code));
    TRY(RvoPolynomMap_SetOrder(map, order));
    for (z32s round = 1; round <= repeats; ++round) {
        const z32f part = z32f(round), whole = z32f(repeats + 1);
        // The floor is 0.02 times the square of round / (repeats + 1), so filled gaps gain
        // influence slowly. With 4 repeats it grows from 0.02 / 25 = 0.0008 in round 1 to 0.02 *
        // 16 / 25 = 0.0128 in round 4.
        TRY(fitValid(map, array, marks, polynomial, part * 0.02f * part / whole / whole, code));
        if (round == repeats) break;
        // The shares add up to 1 and shift from the old filling to the new fit. With 4 repeats,
        // round 1 sets 81 against 1, round 2 sets 16 against 16, which is halfway, and round 3
        // sets 1 against 81.
        const z32f kept = fourthPower(z32f(repeats - round)), drawn = fourthPower(z32f(round));
        TRY(drawIntoGaps(map, array, marks, polynomial, kept / (kept + drawn), drawn / (kept + drawn), code));
    }
    // This replaces valid pixels too, which is why the last round can skip filling the gaps.
    return draw(map, offsetGrid(map, array), array, polynomial, code);
}

zResult RvoPolynomMap_DrawPolynomial(RvoPolynomMap* map, zArray2* array, RvoPolynomial* polynomial,
                                     z32s code) {
    CHECK(map, array, polynomial);
    return draw(map, sampled(centredGrid(map, array), map->step), array, polynomial, code);
}

namespace {

struct Deviations {
    z64f above = 0, below = 0; // sums of squares
    z64s countAbove = 0, countBelow = 0;

    void add(z64f residual) {
        (residual > 0 ? above : below) += residual * residual;
        ++(residual > 0 ? countAbove : countBelow);
    }
    void operator+=(const Deviations& other) {
        above += other.above;
        below += other.below;
        countAbove += other.countAbove;
        countBelow += other.countBelow;
    }
    z64s count() const { return countAbove + countBelow; }
    // Root mean square about 0, not about the mean: residuals 3 and -4 give sqrt(25 / 2), about
    // 3.54. Check count() first, since without residuals this is 0 / 0.
    z64f deviation() const { return std::sqrt((above + below) / z64f(count())); }
};

}

zResult RvoPolynomMap_StandardDeviation(RvoPolynomMap* map, zArray2* array, zArray2* mask,
                                        RvoPolynomial* polynomial, z64f* deviation, z32s* count,
                                        z32s readCode, z32s writeCode, z32s factor) {
    CHECK(map, array, polynomial);
    const Map<z8u> marks = mapOf<z8u>(mask);
    if (!deviation || !count || !hasSizeOf(marks, array)) return zFailure_BadArgument;
    *deviation = 0;
    *count = 0;

    const PixelGrid grid = sampled(squareGrid(map, array), map->step);
    Buffer<z32f> residuals;
    Buffer<Deviations> rows; // added up in order: the result doesn't depend on the workers
    TRY(residuals.allocate(marks.count()));
    TRY(rows.allocate(marks.rows));
    TRY(onPixels(map, grid, array, readCode, polynomial, [&](const auto& values, z64s item, z64f p) {
        const z64f residual = values.read(item) - p;
        residuals[item] = z32f(residual);
        // Bands consist of whole rows, so no two workers add to the same entry. Unmarked pixels
        // get a residual but don't count here.
        if (marks.data[item]) rows[item / marks.columns].add(residual);
    }));
    Deviations all;
    for (const Deviations& row : rows) all += row;
    const auto onValues = [&](auto&& work) {
        return withComponent(array, writeCode, [&](const auto& values) {
            for (z64s y = 0; y < marks.rows; y += map->step)
                for (z64s x = 0; x < marks.columns; x += map->step) work(values, y * marks.columns + x);
        });
    };
    // The residuals are written before the count is checked, so the array has changed even when
    // the function then returns 0.
    TRY(onValues([&](const auto& values, z64s item) { values.write(item, residuals[item]); }));
    if (all.count() == 0) return 0;

    const z64f sigma = all.deviation();
    z64f low = -5 * sigma, high = 5 * sigma;
    if (factor != 0) {
        if (all.countAbove < 1 || all.countBelow < 1) return 0;
        const z64f above = std::sqrt(all.above / z64f(all.countAbove));
        const z64f below = std::sqrt(all.below / z64f(all.countBelow));
        // When both sides scatter alike, above and below equal sigma, the mean is 2.001 / 1.5 =
        // 1.334 sigma and the limits lie at about 0.75 * factor * sigma on either side.
        const z64f mean = (above + below + 0.001 * sigma) / 1.5;
        low = -sigma * above / mean * factor;
        high = sigma * below / mean * factor;
    }
    *deviation = factor == 0 ? high : sigma;
    *count = z32s(all.count());
    return onValues([&](const auto& values, z64s item) {
        const z64f value = values.read(item);
        // Pixels beyond a limit are pinned to it and unmarked. Those inside end up with a mark of
        // at least 2, even if they had 0 before.
        z8u& mark = marks.data[item];
        if (value < low || value > high) {
            mark = 0;
            values.write(item, z32f(value > high ? high : low));
        } else
            mark = std::max<z8u>(mark, 2);
    });
}
