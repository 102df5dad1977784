#include "ProfileGeometry/Roughness/SurfaceSteps.h"

#include "InfoManage/Job/RvoGlobalParams.h"
#include "ProfileGeometry/Roughness/StrayHeights.h"
#include "Utilities/ConnectedAreas.h"

#include <cmath>

namespace {

// Which areas are parts of the surface: the largest, and those at its level. Empty when there is nothing to
// leave out.
zResult findSurface(const ConnectedAreas& areas, const Map<z32f>& heights, z64f step,
                    Buffer<z8u>& isSurface) {
    constexpr z64s fewestPixels = 4, mostOthers = 10;
    constexpr z64f sameLevel = 0.1; // of a step: the form has taken up most of it
    Buffer<z64f> levels;
    TRY(levels.allocate(areas.count()));
    areas.forEachStretch(0, heights.rows, [&](z64s y, z64s begin, z64s end, z64s area) {
        for (z64s x = begin; x < end; ++x) levels[area] += heights.at(y, x) / z64f(areas.size(area));
    });
    z64s largest = 0, others = 0;
    for (z64s area = 1; area < areas.count(); ++area)
        if (areas.size(area) > areas.size(largest)) largest = area;
    TRY(isSurface.allocate(areas.count()));
    for (z64s area = 0; area < areas.count(); ++area) {
        isSurface[area] =
            areas.size(area) < fewestPixels || std::abs(levels[area] - levels[largest]) < sameLevel * step;
        others += !isSurface[area];
    }
    if (others == 0 || others > mostOthers) isSurface = {};
    return 1;
}

}

zResult DroppedParts::warn(RvoElementItem* item) const {
    RvoGlobalParams* const params = RvoElementItem_GlobalParams(item);
    if (!params || (dropped == 0 && !hasDoubts)) return 1;
    if (dropped == 0)
        return RvoGlobalParams_SetErrorMessage(
            params, RvoMessageKind_Warning,
            "\"%s\" has a place that stands out. If it isn't texture, the roughness is less.",
            RvoElementItem_Label(item));
    return RvoGlobalParams_SetErrorMessage(params, RvoMessageKind_Warning,
                                           "\"%s\" has steps: %.1f %% of it lie behind them and don't count.",
                                           RvoElementItem_Label(item), 100 * z64f(dropped) / z64f(all));
}

zResult dropPartsBehindSteps(RvoJobQueue* queue, const Map<z32f>& heights, zPoint64f pixel,
                             const Map<z16s>& marks, DroppedParts& parts) {
    constexpr z64f steepest = 2, mostChanges = 6; // more is no roughness
    parts = {};
    UsualChange change;
    TRY(change.find(heights, marks));
    const z64f usual = mostChanges * std::max(change.across, change.down),
               across = std::max(steepest * pixel.x, usual), down = std::max(steepest * pixel.y, usual);
    ConnectedAreas areas(Corners::Apart);
    const auto isInside = [&](z64s y, z64s x) {
        const z64f own = heights.at(y, x);
        return (x + 1 == heights.columns || std::abs(heights.at(y, x + 1) - own) <= across) &&
               (y + 1 == heights.rows || std::abs(heights.at(y + 1, x) - own) <= down);
    };
    TRY(areas.find(heights.rows, heights.columns, isInside, queue));
    if (areas.count() < 2) return 1;
    Buffer<z8u> isSurface, stays;
    TRY(findSurface(areas, heights, std::min(across, down), isSurface));
    if (isSurface.empty()) return 1;

    TRY(stays.allocate(marks.count()));
    std::fill(stays.begin(), stays.end(), z8u(1)); // also scratches, which are nothing but steps
    areas.forEachStretch(0, marks.rows, [&](z64s y, z64s begin, z64s end, z64s area) {
        if (isSurface[area]) return;
        const z64s left = std::max<z64s>(begin - 1, 0), right = std::min(end + 1, marks.columns);
        for (z64s row = std::max<z64s>(y - 1, 0); row < std::min(y + 2, marks.rows); ++row)
            std::fill_n(&stays[row * marks.columns + left], right - left, z8u(0));
    });
    for (z64s i = 0; i < marks.count(); ++i) {
        parts.all += marks.data[i];
        parts.dropped += marks.data[i] && !stays[i];
        marks.data[i] = marks.data[i] && stays[i];
    }
    return 1;
}
