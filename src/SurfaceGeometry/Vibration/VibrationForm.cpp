// The form of the surface that vibration moves up and down.
#include "SurfaceGeometry/Vibration/Vibration.x.h"

#include "Filtering/RawHeights.h"
#include "Platform/Numbers.h"
#include "Utilities/Median.h"

#include <algorithm>
#include <cmath>

namespace {

// How much the heights rise over a few pixels, in most places of a part of the map, and where its middle is.
struct Rise {
    z64f perPixel = 0, x = 0, y = 0;
};
template <class HeightAt>
zResult findRise(const Vibration& run, const VibrationBox& part, z64s dx, z64s dy, HeightAt&& heightAt,
                 Rise& rise) {
    constexpr z64s enough = 300'000;
    const z64s step = z64s(std::sqrt(z64f((part.x1 - part.x0) * (part.y1 - part.y0) / enough))) + 1;
    Buffer<z64f> values, distances;
    rise = {};
    for (z64s y = part.y0; y < part.y1 - dy; y += step)
        for (z64s x = part.x0; x < part.x1 - dx; x += step) {
            if (run.mask.at(y, x) < run.lowestMark() || run.mask.at(y + dy, x + dx) < run.lowestMark())
                continue;
            TRY(values.append(heightAt(y + dy, x + dx) - heightAt(y, x)));
            rise.x += z64f(x) + z64f(dx) / 2;
            rise.y += z64f(y) + z64f(dy) / 2;
        }
    if (values.empty()) return 1;
    rise.x /= z64f(values.size());
    rise.y /= z64f(values.size());
    // A median of whole steps would bend the form by several steps: the mean of what lies near it doesn't.
    const z64f middle = medianOf(values);
    TRY(distances.allocate(values.size()));
    for (z64s i = 0; i < values.size(); ++i) distances[i] = std::abs(values[i] - middle);
    const z64f reach = 3 * medianOf(distances) + 1;
    z64f sum = 0, count = 0;
    for (const z64f value : values)
        if (std::abs(value - middle) <= reach) sum += value, ++count;
    rise.perPixel = sum / count / z64f(dx + dy);
    return 1;
}

}

// How the slope changes from one half of the map to the other tells the bend. Vibration is as often up as
// down, and edges are rare among the places.
zResult removeForm(Vibration& run, const Map<z32s>& before) {
    constexpr z64s near = 4;
    const VibrationBox& box = run.box;
    const z64s halfX = (box.x0 + box.x1) / 2, halfY = (box.y0 + box.y1) / 2;
    const VibrationBox left{box.x0, box.y0, halfX, box.y1}, right{halfX, box.y0, box.x1, box.y1},
        low{box.x0, box.y0, box.x1, halfY}, high{box.x0, halfY, box.x1, box.y1};
    z64f xx = 0, xy = 0, yy = 0, slopeX = 0, slopeY = 0;
    const auto formAt = [&](z64s row, z64s column) {
        const z64f x = z64f(column - halfX), y = z64f(row - halfY);
        return (xx * x + xy * y + slopeX) * x + (yy * y + slopeY) * y;
    };
    const auto heightAt = [&](z64s y, z64s x) { return z64f(before.at(y, x)); };
    const auto unbentAt = [&](z64s y, z64s x) { return heightAt(y, x) - formAt(y, x); };
    const auto change = [](z64f from, z64f to, z64f distance) {
        return distance > 0 ? (to - from) / distance : 0;
    };
    Rise a, b;
    TRY(findRise(run, left, near, 0, heightAt, a));
    TRY(findRise(run, right, near, 0, heightAt, b));
    const z64f bendX = change(a.perPixel, b.perPixel, b.x - a.x) / 2;
    TRY(findRise(run, low, near, 0, heightAt, a));
    TRY(findRise(run, high, near, 0, heightAt, b));
    const z64f twist = change(a.perPixel, b.perPixel, b.y - a.y);
    TRY(findRise(run, low, 0, near, heightAt, a));
    TRY(findRise(run, high, 0, near, heightAt, b));
    yy = change(a.perPixel, b.perPixel, b.y - a.y) / 2;
    xx = bendX;
    xy = twist;
    TRY(findRise(run, box, near, 0, unbentAt, a));
    TRY(findRise(run, box, 0, near, unbentAt, b));
    slopeX = a.perPixel;
    slopeY = b.perPixel;
    return runInBands(run.queue, run.heights.rows, [&](z64s y) {
        for (z64s x = 0; x < run.heights.columns; ++x) {
            run.heights.at(y, x) = lowered(before.at(y, x), roundHeight(formAt(y, x)));
        }
    });
}
