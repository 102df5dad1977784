// The heights of the rows that are measured, as the sensor and the baseline give them.
#include "DataManage/RVOElementSurfaceData.h"
#include "InfoManage/Items/RegionItem.h"
#include "InfoManage/Items/RoughnessItem.h"
#include "Platform/Accessors.h"
#include "Platform/Numbers.h"
#include "ProfileGeometry/Roughness/RvoProfileRoughnessItem.x.h"

namespace {

// Which rows count: the middle one or one beside it, with its neighbours alone or as their mean.
struct RowChoice {
    z64s first, last, shown; // `last` is behind
    bool isMean;

    RowChoice(RvoElementItem* group, z64s rows) {
        enum : z32s { one, mean };
        z64s place = roughnessGroupItem::row.of(group), halfWidth = roughnessGroupItem::halfWidth.of(group);
        place = rows < 3 ? 0 : std::clamp(place, 1 - rows / 2, rows / 2 - 1);
        halfWidth = rows < 3 ? 0 : std::clamp<z64s>(halfWidth, 0, rows / 2 - std::abs(place));
        const z32s combination = roughnessGroupItem::combination.of(group);
        const bool isBand = combination != one && halfWidth > 0;
        shown = rows / 2 + place;
        first = isBand ? std::max<z64s>(shown - halfWidth, 0) : shown;
        last = isBand ? std::min(shown + halfWidth, rows) : shown + 1;
        isMean = isBand && combination == mean;
    }
};

struct HeightLimits {
    z64f low = -HUGE_VAL, high = HUGE_VAL;
    bool hold(z64f height) const { return height >= low && height <= high; }
};

}

zResult takeRows(const ProfileRun& run, const Map<z32s>& heights, const Map<z16s>& mask) {
    ProfileRows& rows = run.rows;
    const zPoint3d64f scale = run.tool->scale;
    z64s first = 0, last = heights.columns;
    HeightLimits limits;
    if (run.region && regionItem::isUsed.of(run.region)) {
        const RvoCoordinate& centre = run.region->block.Coordinate;
        const zPoint3d64f size = run.region->block.Dimension, offset = run.tool->offset;
        first = std::max<z64s>(roundInt32((centre.X - size.x / 2 - offset.x) / scale.x), 0);
        last = std::min<z64s>(roundInt32((centre.X + size.x / 2 - offset.x) / scale.x), heights.columns);
        if (size.z > 0)
            limits = {std::round((centre.Z - size.z / 2 - offset.z) / scale.z),
                      std::round((centre.Z + size.z / 2 - offset.z) / scale.z)};
    }
    const RowChoice choice(run.group, heights.rows);
    rows.count = choice.isMean ? 1 : choice.last - choice.first;
    rows.length = std::max<z64s>(last - first, 0);
    rows.shown = choice.isMean ? 0 : choice.shown - choice.first;
    run.tool->offset.x += z64f(first) * scale.x;
    TRY(rows.heights.allocate(rows.count * rows.length));
    TRY(rows.mask.allocate(rows.count * rows.length));
    Buffer<z32s> counts;
    TRY(counts.allocate(rows.count * rows.length));
    for (z64s y = choice.first; y < choice.last; ++y)
        for (z64s x = 0; x < rows.length; ++x) {
            const z32s height = heights.at(y, first + x);
            if (mask.at(y, first + x) <= 0 || !limits.hold(height)) continue;
            const z64s i = (choice.isMean ? 0 : y - choice.first) * rows.length + x;
            rows.heights[i] += height;
            ++counts[i];
        }
    for (z64s i = 0; i < counts.size(); ++i) {
        rows.mask[i] = counts[i] > 0;
        if (counts[i] > 1) rows.heights[i] /= counts[i];
    }
    return 1;
}

// A baseline is a line through points.
void subtractBaseline(const ProfileRun& run) {
    const Map<z64f> baseline = mapOf<z64f>(run.tool->baseline);
    if (baseline.columns < 3 || baseline.rows < 2) return;
    const zPoint3d64f scale = run.tool->scale;
    const z64f step = scale.z / run.tool->factor; // it was taught before the factor was
    z64s behind = 1;
    for (z64s x = 0; x < run.rows.length; ++x) {
        const z64f place = run.tool->offset.x + z64f(x) * scale.x;
        while (behind + 1 < baseline.rows && baseline.at(behind, 2) < place) ++behind;
        const z64f begin = baseline.at(behind - 1, 2), end = baseline.at(behind, 2);
        const z64f share = (place - begin) / (end - begin);
        constexpr z64f rounding = 0.5; // of a sample
        if (!(share >= -rounding && share <= 1 + rounding)) continue;
        const z64f height =
            baseline.at(behind - 1, 1) + (baseline.at(behind, 1) - baseline.at(behind - 1, 1)) * share;
        for (z64s y = 0; y < run.rows.count; ++y) run.rows.heights[y * run.rows.length + x] -= height / step;
    }
}

zResult dropEmptyEnds(const ProfileRun& run) {
    ProfileRows& rows = run.rows;
    const auto isMeasured = [&](z64s column) {
        for (z64s row = 0; row < rows.count; ++row)
            if (rows.mask[row * rows.length + column]) return true;
        return false;
    };
    z64s first = 0, last = rows.length;
    while (first < last && !isMeasured(first)) ++first;
    while (first < last && !isMeasured(last - 1)) --last;
    const z64s length = last - first;
    for (z64s row = 0; row < rows.count; ++row) {
        std::copy_n(&rows.heights[row * rows.length + first], length, &rows.heights[row * length]);
        std::copy_n(&rows.mask[row * rows.length + first], length, &rows.mask[row * length]);
    }
    rows.length = length;
    run.tool->offset.x += z64f(first) * run.tool->scale.x;
    TRY(rows.heights.resize(rows.count * length));
    return rows.mask.resize(rows.count * length);
}
