#include "ProfileGeometry/RvoGeomEllipse.h"

#include "Filtering/RoundAreas.h"
#include "Platform/Accessors.h"
#include "SurfaceGeometry/HeightLevels.h"
#include "SurfaceGeometry/RegionMaps.x.h"

#include <algorithm>
#include <cmath>
#include <numbers>

struct RvoGeomEllipse : zObject {
    RvoGeomEllipse& all() { return *this; } // for accessors

    z32s gapsFillingMaxRepeat = -1;
    z32s meanShiftWidth = 21;
};
DEFINE_CLASS(RvoGeomEllipse)

namespace {

enum Mode : z32s { hole = 3, stud = 4, ringInside = 5, ringOutside = 6, ringMean = 7 };

struct CircleRun {
    RegionMaps maps;
    HeightLevels levels;
    Mode mode;

    bool isRing() const { return mode >= ringInside; }
};

void sampleRow(const void* scene, z64s y, z16s level, z8s* row) {
    const CircleRun& run = *static_cast<const CircleRun*>(scene);
    const Map<z32s> heights = run.maps.heights();
    const z16s* const mask = run.maps.mask().row(y);
    const zPoint32s range = run.levels.ranges[level - 1];
    const z32s end = run.isRing() ? range.y : std::numeric_limits<z32s>::max();
    const HeightLevels::Row plane = run.levels.row(y);
    const z32s* const height = heights.row(y);
    for (z32s x = 0; x < heights.columns; ++x) {
        const z32s levelled = plane.levelled(x, height[x]);
        const z32s isInside = (levelled >= range.x) & (levelled < end);
        row[x] = z8s((2 * isInside - 1) * (mask[x] > 0));
    }
}

RoundSearch searchFor(const CircleRun& run) {
    const zPoint3d64f& scale = run.maps.scale;
    const FittedPlane& plane = run.levels.plane;
    RoundSearch search = {.labels = mapOf<z16s>(run.levels.labels), .sampleRow = sampleRow, .scene = &run};
    search.kind = run.isRing() ? RoundKind::Ring : run.mode == hole ? RoundKind::Hole : RoundKind::Stud;
    search.rowPitch = run.maps.rowPitch();
    search.slopeX = plane.slopeX * scale.z / scale.x;
    search.slopeY = plane.slopeY * scale.z / scale.y;
    return search;
}

// The height in the centre of the surface that the circle lies on, in steps: that of the ring around a hole,
// inside a stud, or of the ring itself.
zResult heightAt(const CircleRun& run, const RoundArea& circle, z64f* height) {
    const Map<z32s> heights = run.maps.heights();
    const Map<z16s> mask = run.maps.mask();
    const FittedConic& e = circle.outline;
    const z64f pitch = run.maps.rowPitch(), c = std::cos(e.angle), s = std::sin(e.angle);
    const z64f inner = run.mode == hole   ? 1 + 1 / e.minor
                       : run.mode == stud ? 0.85 - 1 / e.minor
                                          : (circle.inner.major + circle.inner.minor) / (e.major + e.minor);
    const z64f outer = run.mode == hole ? std::max(1.2, 1 + 3 / e.minor) : 1 - 1 / e.minor;
    const z64s reach = z64s(outer * e.major) + 1, middleX = z64s(e.centreX), middleY = z64s(e.centreY),
               reachY = z64s(outer * e.major / pitch) + 1;
    Buffer<z64f> found;
    for (z64s y = std::max<z64s>(middleY - reachY, 0); y < std::min(middleY + reachY + 1, heights.rows); ++y)
        for (z64s x = std::max<z64s>(middleX - reach, 0); x < std::min(middleX + reach + 1, heights.columns);
             ++x) {
            const z64f u = z64f(x) - e.centreX, v = (z64f(y) - e.centreY) * pitch;
            const z64f place = std::hypot((c * u + s * v) / e.major, (c * v - s * u) / e.minor);
            if (mask.at(y, x) <= 0 || place < inner || place >= outer) continue;
            TRY(found.append(heights.at(y, x) - run.levels.plane.at(z64f(x), z64f(y))));
        }
    *height = run.levels.plane.at(e.centreX, e.centreY);
    if (found.empty()) return 1;
    z64f* const median = found.begin() + found.size() / 2;
    std::nth_element(found.begin(), median, found.end());
    *height += *median;
    return 1;
}

// What a circle fitted to all pixels of a ring reads: a quadratic mean of the radii, which rejecting the
// farthest pixels a few times moves outwards. Stored jobs compare with this value.
z64f meanRadius(z64f inner, z64f outer) {
    z64f from = inner, to = outer, radius = 0;
    for (z32s pass = 0; pass < 4; ++pass) {
        const z64f square = (from * from + to * to) / 2;
        const z64f mean = 2 * (to * to + to * from + from * from) / (3 * (to + from));
        radius = std::sqrt(square);
        const z64f limit = 1.8 * std::sqrt(std::max(2 * square - 2 * radius * mean, 0.0));
        from = std::max(from, radius - limit);
        to = std::min(to, radius + limit);
    }
    return radius;
}

zResult writeCircle(const CircleRun& run, const RoundArea& circle, RvoElementItem* item) {
    constexpr z8u asContour = 6;
    const FittedConic& e = run.mode == ringInside ? circle.inner : circle.outline;
    const z64f width = run.maps.scale.x;
    z64f height = 0, radius = (e.major + e.minor) / 2 * width;
    if (run.mode == ringMean)
        radius = meanRadius((circle.inner.major + circle.inner.minor) / 2 * width, radius);
    TRY(heightAt(run, circle, &height));

    RvoElementItemParams& block = item->block;
    const zPoint3d64f centre = run.maps.toMillimetres({e.centreX, e.centreY, height});
    block.Coordinate.X = centre.x;
    block.Coordinate.Y = centre.y;
    block.Coordinate.Z = centre.z;
    if (run.isRing()) {
        block.Coordinate.A = block.Coordinate.B = block.Coordinate.C = 0;
        block.Dimension = {2 * radius, 2 * radius, 0};
    } else {
        const z64f angle = e.angle * 180 / std::numbers::pi;
        block.Coordinate.C = angle < 0 ? angle + 180 : angle;
        block.Dimension = {2 * radius, 2 * e.major * width, 2 * e.minor * width};
    }
    TRY(RvoElementItem_SetOutputUsed(item, 1));
    block.DisplayMode = asContour;
    TRY(RvoElementItem_CreateCircleContour(item, radius, 1));
    TRY(RvoElementItem_SetMeasureStatus(item, 1));
    return block.MatchingOption == createsTemplate ? RvoElementItem_SetParametersAsReference(item) : 1;
}

}

zResult RvoGeomEllipse_Construct(RvoGeomEllipse** tool, zAlloc* allocator) {
    return construct(tool, allocator);
}

DEFINE_PUT_AS(RvoGeomEllipse, all(), z32s, gapsFillingMaxRepeat, gapsFillingMaxRepeat)
DEFINE_PUT_AS(RvoGeomEllipse, all(), z32s, MeanShiftWidth, meanShiftWidth)

zResult RvoGeomEllipse_RunRegionCircle(RvoGeomEllipse* tool, RvoElementItem* item) {
    CHECK(tool);
    CHECK(item);
    const RvoElementItemParams& block = item->block;
    CircleRun run{.mode = Mode(block.DetectionMode)};
    bool exists = false;
    TRY(run.maps.take(item, &exists));
    if (!exists || run.mode < hole || run.mode > ringMean) return 1;
    TRY(findHeightLevels(run.maps.queue, run.maps.heights(), run.maps.mask(), run.levels,
                         std::clamp(tool->meanShiftWidth / 2, 1, 1000)));
    if (run.levels.count == 0) return 1;
    const RoundSearch search = searchFor(run);
    Buffer<RoundArea> circles;
    TRY(findRoundAreas(run.maps.queue, search, circles));
    RoundTemplate learned;
    const bool usesTemplate = findTemplate(item, {run.maps.x0, run.maps.y0}, &learned);
    const RoundArea* const circle = chooseRoundArea(circles, search, usesTemplate ? &learned : nullptr);
    return circle ? writeCircle(run, *circle, item) : 1;
}
