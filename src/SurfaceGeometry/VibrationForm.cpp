// The smooth surface that vibration moves up and down, and its form.
#include "SurfaceGeometry/Vibration.x.h"

#include "Filtering/MapChannel.h"
#include "Filtering/RawHeights.h"
#include "Filtering/RvoAverageMap.h"
#include "Platform/Numbers.h"
#include "Utilities/Median.h"

#include <algorithm>
#include <cmath>

zResult smoothHeights(Vibration& run) {
    TRY(zArray2_Assign(run.work, run.heightMap));
    Owned<RvoAverageMap> filter;
    TRY(RvoAverageMap_Construct(filter.out(), nullptr));
    TRY(RvoAverageMap_SetJobQueue(filter, run.queue));
    TRY(RvoAverageMap_SetRepeat(filter, 2));
    TRY(RvoAverageMap_SetFillInvalid(filter, 1));
    TRY(RvoAverageMap_SetRange(filter, z32s(run.box.x0), z32s(run.box.y0), z32s(run.box.x1),
                               z32s(run.box.y1)));
    TRY(RvoAverageMap_SetMaskMap(filter, run.maskMap, validMark));
    TRY(RvoAverageMap_Run(filter, run.work, smoothingRadius, smoothingRadius, heightMode));
    run.residual = mapOf<z32s>(run.work);
    return runInBands(run.queue, 0, run.heights.rows, [&](z64s y) {
        for (z64s i = y * run.heights.columns; i < (y + 1) * run.heights.columns; ++i) {
            run.smoothed[i] = run.residual.data[i];
            run.residual.data[i] = run.mask.data[i] >= validMark ? run.heights.data[i] - run.smoothed[i] : 0;
        }
    });
}

// ---- the form

namespace {

// The median over the valid pixels of sum(factor * smoothed height), each height as far away as its term
// says.
struct Term {
    z64s x, y;
    z64f factor;
};
template <class HeightAt>
zResult medianOf(const Vibration& run, std::initializer_list<Term> terms, HeightAt&& heightAt, z64f* median) {
    constexpr z64s enough = 1'000'000;
    const VibrationBox& box = run.box;
    const z64s step = z64s(std::sqrt(z64f((box.x1 - box.x0) * (box.y1 - box.y0) / enough))) + 1;
    Buffer<z64f> values;
    for (z64s y = box.y0; y < box.y1; y += step)
        for (z64s x = box.x0; x < box.x1; x += step) {
            z64f sum = 0;
            const bool isValid = std::all_of(terms.begin(), terms.end(), [&](const Term& term) {
                const z64s termX = x + term.x, termY = y + term.y;
                if (termX < box.x0 || termX >= box.x1 || termY < box.y0 || termY >= box.y1) return false;
                sum += term.factor * heightAt(termY, termX);
                return run.isMeasured(run.mask.at(termY, termX));
            });
            if (isValid) TRY(values.append(sum));
        }
    *median = medianOf(values);
    return 1;
}

}

// Second differences tell the bend, whatever the slope, and then first differences the slope. Vibration is
// as often up as down, and steps are rare: medians see neither.
zResult removeForm(Vibration& run, const Map<z32s>& before) {
    constexpr z64f fine = 16; // a median of whole steps would bend the form by several steps
    const VibrationBox& box = run.box;
    const z64s dx = std::max<z64s>((box.x1 - box.x0) / 8, 1), dy = std::max<z64s>((box.y1 - box.y0) / 8, 1);
    const z64f middleX = z64f(box.x0 + box.x1) / 2, middleY = z64f(box.y0 + box.y1) / 2;
    z64f xx = 0, xy = 0, yy = 0, slopeX = 0, slopeY = 0;
    const auto formAt = [&](z64s row, z64s column) {
        const z64f x = z64f(column) - middleX, y = z64f(row) - middleY;
        return (xx * x + xy * y + slopeX) * x + (yy * y + slopeY) * y;
    };
    TRY(runInBands(run.queue, run.heights.rows, [&](z64s y) {
        std::transform(before.row(y), before.row(y) + before.columns, run.heights.row(y),
                       [](z32s height) { return clampToInt32(fine * height); });
    }));
    TRY(smoothHeights(run));
    const auto smoothedAt = [&](z64s y, z64s x) { return run.smoothed[y * run.heights.columns + x] / fine; };
    z64f bendX, bendY, twist, riseX, riseY;
    TRY(medianOf(run, {{dx, 0, 1}, {0, 0, -2}, {-dx, 0, 1}}, smoothedAt, &bendX));
    TRY(medianOf(run, {{0, dy, 1}, {0, 0, -2}, {0, -dy, 1}}, smoothedAt, &bendY));
    TRY(medianOf(run, {{dx, dy, 1}, {dx, 0, -1}, {0, dy, -1}, {0, 0, 1}}, smoothedAt, &twist));
    xx = bendX / z64f(2 * dx * dx);
    yy = bendY / z64f(2 * dy * dy);
    xy = twist / z64f(dx * dy);
    const auto unbentAt = [&](z64s y, z64s x) { return smoothedAt(y, x) - formAt(y, x); };
    TRY(medianOf(run, {{dx, 0, 1}, {0, 0, -1}}, unbentAt, &riseX));
    TRY(medianOf(run, {{0, dy, 1}, {0, 0, -1}}, unbentAt, &riseY));
    slopeX = riseX / z64f(dx);
    slopeY = riseY / z64f(dy);
    return runInBands(run.queue, run.heights.rows, [&](z64s y) {
        for (z64s x = 0; x < run.heights.columns; ++x)
            run.heights.at(y, x) = lowered(before.at(y, x), roundHeight(formAt(y, x)));
    });
}
