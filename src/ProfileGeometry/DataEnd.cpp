#include "ProfileGeometry/DataEnd.h"

#include "DataManage/RVOElementSurfaceData.x.h"

#include <cmath>
#include <numbers>

namespace {

// Mean over all directions, mm. 0 for the sensor's own points, and for maps that come from elsewhere.
z64f growthOf(RVOElementSurfaceData* surface, const zPoint3d64f& scale) {
    constexpr z64f most = 5; // pixels that grids of one field differ by
    const RvoSurfaceDataSensor& sensor = surface->sensor();
    const RvoSurfaceDataFrame& frame = surface->frame();
    if (!sensor.InputHeight) return 0;
    const auto growthAlong = [](z32s count, z64f pitch, z32s inputCount, z64f input) {
        const bool isSameField = std::abs(count * pitch - inputCount * input) < most * pitch;
        return isSameField && count != inputCount ? input : 0;
    };
    return (growthAlong(frame.ImageSizeX, scale.x, sensor.InputSizeX, sensor.InputScale.x) +
            growthAlong(frame.ImageSizeY, scale.y, sensor.InputSizeY, sensor.InputScale.y)) /
           std::numbers::pi;
}

}

void moveToDataEnd(const RegionMaps& maps, RVOElementSurfaceData* surface, bool isInside,
                   FittedConic& outline) {
    constexpr z32s places = 64;
    constexpr z64f beyond = 2; // columns
    const z64f growth = growthOf(surface, maps.scale) / maps.scale.x,
               radius = (outline.major + outline.minor) / 2,
               away = isInside ? radius + beyond : std::max(radius - beyond, radius / 2);
    if (!(growth > 0) || !(outline.minor > 2 * growth)) return;
    const Map<z16s> mask = maps.mask();
    z32s missing = 0;
    for (z32s i = 0; i < places; ++i) {
        const z64f turn = 2 * std::numbers::pi * i / places;
        const z64s x = std::lround(outline.centreX + away * std::cos(turn)),
                   y = std::lround(outline.centreY + away * std::sin(turn) / maps.rowPitch());
        missing += x < 0 || y < 0 || x >= mask.columns || y >= mask.rows || mask.at(y, x) <= 0;
    }
    if (4 * missing < 3 * places) return;
    for (z64f* const axis : {&outline.major, &outline.minor}) *axis += isInside ? -growth : growth;
}
