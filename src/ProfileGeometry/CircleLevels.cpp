#include "Filtering/LabelGrowth.h"
#include "ProfileGeometry/CircleRun.x.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

// Whether the surface slants against the main plane there. Those of levels don't, but for noise.
bool isSlanting(const CircleRun& run, z64s y, z64s x) {
    constexpr z64f steepest = 0.25;
    const Map<z32s> heights = run.maps.heights();
    const Map<z16s> mask = run.maps.mask();
    const zPoint3d64f& scale = run.maps.scale;
    const auto isValid = [&](z64s v, z64s u) {
        return v >= 0 && u >= 0 && v < heights.rows && u < heights.columns && mask.at(v, u) > 0;
    };
    // On both sides: pixels at the edge of a level have a wall on one.
    const auto rises = [&](z64s dy, z64s dx, z64f pitch) {
        const auto heightAt = [&](z64s steps) {
            const z64s v = y + steps * dy, u = x + steps * dx;
            return z64f(run.levels.row(v).levelled(z32s(u), heights.at(v, u)));
        };
        const z64f least = steepest * pitch / scale.z;
        z64f sum = 0;
        for (const z64s side : {-1, 1}) {
            if (!isValid(y + side * dy, x + side * dx)) continue;
            const z64f rise = z64f(side) * (heightAt(side) - heightAt(0));
            if (std::abs(rise) < least) return false;
            sum += rise;
        }
        return std::abs(sum) >= least;
    };
    return rises(0, 1, scale.x) || rises(1, 0, scale.y);
}

struct LevelSize {
    z64f pixels = 0, heights = 0;
    z64s tested = 0, slanting = 0;
};

// The heights half way between levels.
zResult findHalfWays(CircleRun& run, const Buffer<LevelSize>& sizes, const Buffer<z8u>& isSlope) {
    const z64s count = sizes.size();
    TRY(run.halfWay.allocate(count));
    constexpr z64f deepest = 5; // pixels that an edge may fall
    z64f last = -1e9; // none
    z64s lower = 0;
    for (z64s i = 1; i < count; ++i) {
        if (isSlope[i] || !(sizes[i].pixels > 0)) continue;
        const z64f mean = sizes[i].heights / sizes[i].pixels;
        run.halfWay[i] = toInt32((mean + last) / 2);
        if (lower == 0 && run.mode == RvoCircleKind_Hole) // nothing else is seen below but the wall
            run.halfWay[i] = toInt32(mean - deepest * run.maps.scale.x / run.maps.scale.z);
        lower = i, last = mean;
    }
    return 1;
}

// Walls that the sensor sees or smears, and chamfers, slant: these are no levels.
zResult dropSlopes(CircleRun& run) {
    constexpr z64s enough = 4'000'000, enoughTests = 200'000; // pixels
    const Map<z16s> labels = mapOf<z16s>(run.levels.labels), mask = run.maps.mask();
    const z64s count = run.levels.count + 1, testStep = labels.count() / enoughTests + 1;
    Buffer<LevelSize> sizes;
    Buffer<z8u> isSlope;
    TRY(sizes.allocate(count));
    TRY(isSlope.allocate(count));
    for (z64s y = 0; y < labels.rows; y += labels.count() / enough + 1) {
        const HeightLevels::Row plane = run.levels.row(y);
        for (z64s x = 0; x < labels.columns; ++x) {
            if (mask.at(y, x) <= 0) continue; // such pixels may have the label of their neighbours
            LevelSize& size = sizes[labels.at(y, x)];
            size.pixels += 1, size.heights += plane.levelled(z32s(x), run.maps.heights().at(y, x));
            if ((x + 7 * y) % testStep == 0) ++size.tested, size.slanting += isSlanting(run, y, x);
        }
    }
    for (z64s i = 1; i < count; ++i) isSlope[i] = 2 * sizes[i].slanting > sizes[i].tested;
    TRY(runInBands(run.maps.queue, labels.count(), [&](z64s i) {
        if (isSlope[labels.data[i]]) labels.data[i] = 0;
    }));
    return findHalfWays(run, sizes, isSlope);
}

// Chamfers and rounded edges belong to the level above them.
zResult findSlopes(CircleRun& run) {
    constexpr z64f steepest = 2, deviations = 4;
    constexpr z32s widest = 60; // pixels
    const HeightLevels& levels = run.levels;
    const Map<z16s> labels = mapOf<z16s>(levels.labels), mask = run.maps.mask();
    const Map<z32s> heights = run.maps.heights();
    TRY(makeMap<z16s>(run.slopes, labels.rows, labels.columns));
    const Map<z16s> slopes = mapOf<z16s>(run.slopes);
    TRY(runInBands(run.maps.queue, slopes.rows, [&](z64s y) {
        for (z64s x = 0; x < slopes.columns; ++x)
            slopes.at(y, x) = mask.at(y, x) > 0 ? labels.at(y, x) : z16s(-1);
    }));
    const zPoint3d64f& scale = run.maps.scale;
    const z64f slack = deviations * std::max(levels.deviation, 1.0);
    const auto levelled = [&](z64s i) {
        return z64f(levels.row(i / heights.columns).levelled(z32s(i % heights.columns), heights.data[i]));
    };
    // On the gentler side, and on the steeper one.
    const auto slopesAt = [&](z64s i, z64s step, z64f pitch) {
        zPoint64f slope = {1e30, 0};
        for (const z64s other : {i - step, i + step}) {
            if (other < 0 || other >= heights.count() || mask.data[other] <= 0) continue;
            const z64f own = std::max(std::abs(levelled(other) - levelled(i)) - slack, 0.0) * scale.z / pitch;
            slope = {std::min(slope.x, own), std::max(slope.y, own)};
        }
        return slope.x < 1e30 ? slope : zPoint64f{};
    };
    const auto isOn = [&](z16s own, z16s near, z64s to, z64s from) {
        if (own != 0 || near <= 0) return false;
        const z64f height = levelled(to);
        return height < levels.ranges[near - 1].x && levelled(from) - height > -slack;
    };
    LabelGrowth growth{.passes = widest};
    TRY(growLabels(run.maps.queue, slopes, growth, [&](z16s own, z16s near, z64s to, z64s from) {
        return isOn(own, near, to, from) &&
               std::hypot(slopesAt(to, 1, scale.x).y, slopesAt(to, heights.columns, scale.y).y) < steepest;
    }));
    return runInBands(run.maps.queue, slopes.rows, [&](z64s y) {
        for (z64s x = 0; x < slopes.columns; ++x)
            if (labels.at(y, x) > 0) slopes.at(y, x) = 0;
    });
}

}

zResult sortLevels(CircleRun& run) {
    TRY(dropSlopes(run));
    TRY(findSlopes(run));
    const Map<z16s> slopes = mapOf<z16s>(run.slopes);
    return runInBands(run.maps.queue, slopes.rows, [&](z64s y) { // only down to half the way
        const HeightLevels::Row plane = run.levels.row(y);
        for (z64s x = 0; x < slopes.columns; ++x) {
            z16s& slope = slopes.at(y, x);
            if (slope > 0 && plane.levelled(z32s(x), run.maps.heights().at(y, x)) < run.halfWay[slope])
                slope = 0;
        }
    });
}
