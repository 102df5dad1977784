#include "SurfaceGeometry/PartsOnTable/TableSearch.h"

#include "Filtering/MapRegion.h"
#include "SurfaceGeometry/HeightLevels.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr z64f accuracy = 1; // of heights, steps

// What a sample of all pixels shows of a plane.
struct Sight {
    static constexpr z32s bands = 20;

    z64s all = 0, below = 0;            // pixels
    z64s seen[4] = {}, onPlane[4] = {}; // those in the outermost bands of columns and rows

    bool isOnAllSides() const {
        return std::ranges::equal(seen, onPlane, [](z64s count, z64s part) { return 10 * part > count; });
    }
};

Sight look(const Map<z32s>& heights, const Map<z16s>& mask, const MapRegion& seen, const FittedPlane& plane,
           z64f limit) {
    constexpr z64f enough = 1e5; // pixels: up to 5000 in each outermost band
    const z64s step = z64s(std::sqrt(z64f(heights.count()) / enough)) + 1,
               across = seen.width() / Sight::bands, along = seen.height() / Sight::bands;
    Sight sight;
    for (z64s y = seen.y0; y < seen.y1; y += step)
        for (z64s x = seen.x0; x < seen.x1; x += step) {
            if (mask.at(y, x) <= 0) continue;
            const z64f height = heights.at(y, x) - plane.at(z64f(x), z64f(y));
            ++sight.all;
            sight.below += height < -limit;
            const bool isOuter[] = {x - seen.x0 < across, seen.x1 - 1 - x < across, y - seen.y0 < along,
                                    seen.y1 - 1 - y < along};
            for (z32s side = 0; side < 4; ++side) {
                sight.seen[side] += isOuter[side];
                sight.onPlane[side] += isOuter[side] && std::abs(height) <= limit;
            }
        }
    return sight;
}

}

zResult findTable(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, Table& table) {
    constexpr z32s mostLevels = 5;
    constexpr z64s fewestBelow = 20; // one in as many pixels
    const MapRegion seen = measuredPart(mask, {0, 0, z32s(mask.columns), z32s(mask.rows)});
    table = {};
    FittedPlane last;
    z64f limit = 0;
    for (z32s level = 0; level < mostLevels; ++level) { // each below the last one
        const auto pointAt = [&](z64s place, zPoint3d64f* point) {
            *point = {z64f(place % heights.columns), z64f(place / heights.columns),
                      z64f(heights.data[place])};
            return mask.data[place] > 0 && (level == 0 || point->z < last.at(point->x, point->y) - limit);
        };
        MainPlane main;
        bool isFound = false;
        TRY(findMainPlane(heights.count(), pointAt, &main, isFound, minority));
        if (!isFound) return 1;
        TRY(refinePlane(queue, heights, mask, 3 * accuracy, main));
        last = main.plane;
        limit = main.limit(accuracy);
        const Sight sight = look(heights, mask, seen, last, limit);
        if (fewestBelow * sight.below > sight.all) continue;
        const z64f middle = last.at(0.5 * (z64f(seen.x0) + seen.x1 - 1), 0.5 * (z64f(seen.y0) + seen.y1 - 1)),
                   reach = 0.5 * (std::abs(last.slopeX) * z64f(seen.width() - 1) +
                                  std::abs(last.slopeY) * z64f(seen.height() - 1));
        table = {sight.isOnAllSides(), last, middle - reach, middle + reach, limit};
        return 1;
    }
    return 1;
}

zResult leaveOutSides(const Map<z32s>& heights, const FittedPlane& table, const zPoint3d64f& scale,
                      z64s parts, const Map<z16s>& labels) {
    const z64f x = table.slopeX / scale.x * scale.z, y = table.slopeY / scale.y * scale.z,
               slope = std::hypot(x, y);
    if (!(slope > 0)) return 1;
    const z64s stepX = z64s(std::round(x / slope)), stepY = z64s(std::round(y / slope)); // up the slope
    // From pixel to pixel a side falls by the pitch over the slope; at its ends there is less of it.
    const z64f pitch = std::hypot(z64f(stepX) * scale.x, z64f(stepY) * scale.y);
    const z64f steepest = 0.5 * pitch / slope / scale.z;
    const auto isSide = [&](z64s row, z64s column) {
        const z64s innerRow = row - stepY, inner = column - stepX;
        return innerRow >= 0 && innerRow < labels.rows && inner >= 0 && inner < labels.columns &&
               heights.at(row, column) != 0 &&
               z64f(heights.at(innerRow, inner)) - heights.at(row, column) > steepest;
    };
    struct Count {
        z64s pixels = 0, sides = 0;
    };
    Buffer<Count> counts;
    TRY(counts.allocate(parts + 1));
    const auto forEachPixel = [&](auto&& visit) {
        for (z64s row = 0; row < labels.rows; ++row)
            for (z64s column = 0; column < labels.columns; ++column)
                if (z16s& label = labels.at(row, column); label > 0) visit(label, isSide(row, column));
    };
    forEachPixel([&](z16s label, bool side) { ++counts[label].pixels, counts[label].sides += side; });
    forEachPixel([&](z16s& label, bool side) {
        if (side && 2 * counts[label].sides < counts[label].pixels) label = 0;
    });
    return 1;
}
