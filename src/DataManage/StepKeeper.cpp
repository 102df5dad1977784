#include "DataManage/StepKeeper.h"

#include "Utilities/Median.h"

#include <cmath>

namespace {

// Marks all that lies no further than `reach` from a marked one. The items are `stride` apart.
void spread(z8u* marks, z64s count, z64s stride, z64s reach) {
    for (const bool isBack : {false, true}) {
        z64s left = 0; // of the reach of the last one
        for (z64s i = 0; i < count; ++i) {
            z8u& mark = marks[(isBack ? count - 1 - i : i) * stride];
            left = mark == 1 ? reach : left - 1;
            if (mark == 0 && left >= 0) mark = 2;
        }
    }
    for (z64s i = 0; i < count; ++i) marks[i * stride] = marks[i * stride] != 0;
}

}

zResult keepSteps(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask,
                  const Buffer<z32s>& measured, zPoint3d64f scale, z64s reach) {
    constexpr z64s samples = 20000;
    constexpr z64s usual = 4;
    constexpr z64f leastStep = 12; // neighbours that differ less may do so by noise
    const z64s columns = heights.columns, count = heights.count();
    Buffer<z32s> moved;
    for (z64s i = 0; i < count; i += count / samples + 1)
        if (mask.data[i] > 0) TRY(moved.append(std::abs(heights.data[i] - measured[i])));
    if (moved.empty()) return 1;
    const z32s noise = medianOf(moved);
    const z64s most = std::max<z64s>(usual * noise, 2);
    const z64f step = std::max(std::max(scale.x, scale.y) / scale.z, leastStep * noise); // above 45 degrees

    Buffer<z8u> isNear;
    TRY(isNear.allocate(count));
    TRY(runInBands(queue, heights.rows, [&](z64s y) {
        const auto isStep = [&](z64s i, z64s next) {
            return mask.data[i] > 0 && mask.data[next] > 0 &&
                   std::abs(z64f(measured[i]) - measured[next]) > step;
        };
        for (z64s i = y * columns; i < (y + 1) * columns; ++i)
            isNear[i] = (i + 1 < (y + 1) * columns && isStep(i, i + 1)) ||
                        (y + 1 < heights.rows && isStep(i, i + columns));
        spread(&isNear[y * columns], columns, 1, reach);
    }));
    TRY(runInBands(queue, columns, [&](z64s x) { spread(&isNear[x], heights.rows, columns, reach); }));
    const auto isSpike = [&](z64s i) { // which is to be smoothed away
        constexpr z32s fewest = 3;     // at the corner of a surface
        z32s beside = 0;
        for (const z64s row : {i - columns, i, i + columns})
            for (z64s next = std::max<z64s>(row - 1, 0); next <= std::min(row + 1, count - 1); ++next)
                beside +=
                    next != i && mask.data[next] > 0 && std::abs(z64f(measured[i]) - measured[next]) <= step;
        return beside < fewest;
    };
    return runInBands(queue, count, [&](z64s i) {
        if (isNear[i] && mask.data[i] > 0 && std::abs(z64s(heights.data[i]) - measured[i]) > most &&
            !isSpike(i))
            heights.data[i] = measured[i];
    });
}
