#include "ProfileGeometry/RvoBandContour.x.h"

#include <algorithm>
#include <cmath>

// Beside a part lies what it stands on, or a shadow that is about as long as the part is high.
PartSide lookBeside(const BandRun& run, const Map<z8u>& isPart, const MapRegion& field, zPoint64f middle,
                    zPoint64f direction) {
    constexpr z64f shadow = 2, rim = 8; // of the height; pixels that may be missing at any edge
    direction.y *= run.scale.x / run.scale.y;
    const auto placeAt = [&](z64f steps) {
        return zPoint64f{middle.x + steps * direction.x, middle.y + steps * direction.y};
    };
    const auto isInField = [&](const zPoint64f& place) {
        return place.x >= field.x0 && place.x <= field.x1 - 1 && place.y >= field.y0 &&
               place.y <= field.y1 - 1;
    };
    z64f steps = 0, beside = -1, height = 0;
    while (isInField(placeAt(steps + 1))) ++steps;
    const z64f end = steps;
    for (; steps > 0; --steps) {
        const zPoint64f place = placeAt(steps);
        const z64s column = std::lround(place.x), row = std::lround(place.y);
        if (run.mask.at(row, column) <= 0) continue;
        if (isPart.at(row, column)) {
            if (beside < 0) return end - steps > rim ? besideIsNothing : besideIsGround;
            const z64f above = (run.heights.at(row, column) - height) * run.scale.z / run.scale.x;
            return beside - steps > rim + shadow * std::max(above, 0.0) ? besideIsGap : besideIsGround;
        }
        beside = steps, height = run.heights.at(row, column);
    }
    return besideIsGround;
}
