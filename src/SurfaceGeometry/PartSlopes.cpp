#include "SurfaceGeometry/PartSlopes.h"

#include <algorithm>
#include <cmath>

namespace {

struct Moments { // of places that count `weight` each
    z64f weight = 0, x = 0, y = 0, xx = 0, xy = 0, yy = 0;

    void add(z64f by, z64f u, z64f v) {
        weight += by, x += by * u, y += by * v;
        xx += by * u * u, xy += by * u * v, yy += by * v * v;
    }
    void add(z64f by, const Moments& more) {
        weight += by * more.weight, x += by * more.x, y += by * more.y;
        xx += by * more.xx, xy += by * more.xy, yy += by * more.yy;
    }
    // How far they spread in a direction, squared.
    z64f spread(z64f u, z64f v) const {
        const z64f mean = (u * x + v * y) / weight;
        return (u * u * xx + 2 * u * v * xy + v * v * yy) / weight - mean * mean;
    }
};

}

bool hasSlopingStrip(const Map<z32s>& heights, const Map<z16s>& labels, const PieceGroups& groups, z32s part,
                     const MapRegion& box, const zPoint3d64f& scale) {
    constexpr z64f enough = 200'000, fewest = 100; // places
    constexpr z64f steepest = 0.5, least = 0.02, widest = 0.5;
    const z64f size = std::sqrt(z64f(box.width() * box.height()));
    const z64s reach = std::max<z64s>(2, std::lround(0.007 * size)),
               step = z64s(size / std::sqrt(2 * enough)) + 1;
    const auto isOn = [&](z64s y, z64s x) {
        return y >= 0 && x >= 0 && y < labels.rows && x < labels.columns &&
               groups.hostOf(labels.at(y, x)) == part;
    };
    Moments all, alongX, alongY; // those of the slopes
    for (z64s y = box.y0; y < box.y1; y += step)
        for (z64s x = box.x0; x < box.x1; x += step) {
            if (!isOn(y, x) || !isOn(y, x - reach) || !isOn(y, x + reach) || !isOn(y - reach, x) ||
                !isOn(y + reach, x))
                continue;
            const z64f width = 2 * z64f(reach) / scale.z,
                       u = (z64f(heights.at(y, x + reach)) - heights.at(y, x - reach)) / (width * scale.x),
                       v = (z64f(heights.at(y + reach, x)) - heights.at(y - reach, x)) / (width * scale.y);
            if (std::hypot(u, v) > steepest) continue; // steps and flanks
            const z64f placeX = z64f(x - box.x0) * scale.x, placeY = z64f(y - box.y0) * scale.y;
            all.add(1, placeX, placeY);
            alongX.add(u, placeX, placeY);
            alongY.add(v, placeX, placeY);
        }
    const z64f slope = std::hypot(alongX.weight, alongY.weight);
    if (all.weight < fewest || slope < least * all.weight) return false;
    const z64f u = alongX.weight / slope, v = alongY.weight / slope;
    Moments sloping;
    sloping.add(u, alongX);
    sloping.add(v, alongY);
    return sloping.spread(-v, u) < widest * all.spread(-v, u);
}
