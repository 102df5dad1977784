// A roof may be cast, but valves are machined as the deck is, which shows what the sensor adds. Whatever
// makes them rough lies on them, and on the roof between them.
//
// Points of the scan tell that better than a map of them, in which slopes with gaps look uneven.
#include "Filtering/HeightSums.h"
#include "Utilities/Median.h"
#include "VolumeGeometry/Chamber/ForeignThings.x.h"
#include "VolumeGeometry/Chamber/ScanBends.x.h"

#include <algorithm>

namespace {

constexpr z64f patch = 4; // mm, half of a window

}

zResult measureRoughValves(const RvoVolumeCheckAlign& align, Map<z8u> parts, z64f width, z64f evenness,
                           z64f& share) {
    constexpr z64f clearly = 2, most = 0.6; // times the deck's median; of a place that is rough
    constexpr z64f edge = 2.5;              // mm: what was taken for a valve may end with its seat
    Buffer<z64f> onDeck;
    Buffer<Bend> onValves;
    TRY(forEachBend(align, parts, width, [&](const Bend& bend) -> zResult {
        const z8u part = parts.data[bend.cell];
        if (part == besideChamber) return onDeck.append(bend.size);
        return part == onClosedValve ? onValves.append(bend) : 1;
    }));
    const z64f limit = std::max(evenness, clearly * medianOf(onDeck));
    Buffer<z32s> isRough;
    Buffer<z16s> isSeen;
    TRY(isRough.allocate(parts.count()));
    TRY(isSeen.allocate(parts.count()));
    for (const Bend& bend : onValves) isSeen[bend.cell] = 1, isRough[bend.cell] = bend.size > limit;
    HeightSums sums;
    TRY(sums.build(nullptr, {isRough.data(), isSeen.data(), parts.columns, parts.columns, parts.rows, 1}));
    const z64s window = toInt64(patch / align.RangeScale / width);
    const z64s toEdge = toInt64(edge / align.RangeScale / width);
    const auto isInside = [&](z64s y, z64s x) {
        return y >= toEdge && x >= toEdge && y + toEdge < parts.rows && x + toEdge < parts.columns &&
               parts.at(y - toEdge, x) == onClosedValve && parts.at(y + toEdge, x) == onClosedValve &&
               parts.at(y, x - toEdge) == onClosedValve && parts.at(y, x + toEdge) == onClosedValve;
    };
    z64f all = 0, rough = 0;
    for (z64s i = 0; i < parts.count(); ++i) {
        all += parts.data[i] != besideChamber;
        if (parts.data[i] != onClosedValve || !isInside(i / parts.columns, i % parts.columns)) continue;
        const WindowSum around = sums.around(i / parts.columns, i % parts.columns, window);
        rough += z64f(around.sum) > most * z64f(around.count);
    }
    share = rough / std::max(all, 1.0);
    return 1;
}

// Walls are as rough in one place as in another, carbon is thicker here than there.
zResult measureCrust(const RvoVolumeCheckAlign& align, Map<z8u> parts, z64f width, z64f& crust) {
    constexpr z64f place = 8, smooth = 0.008;    // mm: width of a place; roughness of clean ones
    constexpr z64f leastSeen = 0.15, edge = 3.6; // of a place's points; of its median, what a tenth exceeds
    constexpr z64f mostUneven = 3;               // edges of valves that weren't found are more so
    constexpr z64f steepest = 1;                 // slope. Steeper walls show the sensor's pixels.
    // Slopes show more noise: that along them, too.
    const z64f size = place / align.RangeScale;
    const z64s columns = toInt64(z64f(parts.columns) * width / size) + 1;
    Buffer<z64f> onDeck, places;
    Buffer<Bend> bends;
    TRY(forEachBend(align, parts, width, [&](const Bend& bend) -> zResult {
        const z8u part = parts.data[bend.cell];
        if (part == besideChamber) return onDeck.append(bend.size);
        const z64s row = toInt64(z64f(bend.cell / parts.columns) * width / size),
                   column = toInt64(z64f(bend.cell % parts.columns) * width / size);
        return part == inChamber && bend.slope < steepest
                   ? bends.append({row * columns + column, bend.size / (1 + bend.slope), bend.slope})
                   : 1;
    }));
    std::sort(bends.begin(), bends.end(), [](const Bend& a, const Bend& b) {
        return a.cell != b.cell ? a.cell < b.cell : a.size < b.size;
    });
    const z64f noise = medianOf(onDeck), fewest = leastSeen * 2 * std::pow(size / align.spacing, 2);
    for (const Bend *begin = bends.begin(), *end = begin; begin != bends.end(); begin = end) {
        while (end != bends.end() && end->cell == begin->cell) ++end;
        const z64s count = end - begin;
        const z64f median = begin[count / 2].size;
        if (z64f(count) > fewest && begin[count * 9 / 10].size < edge * median)
            TRY(places.append(std::sqrt(std::max(median * median - noise * noise, 0.0))));
    }
    crust = 0;
    std::sort(places.begin(), places.end());
    const z64f* const rough = std::lower_bound(places.begin(), places.end(), smooth / align.RangeScale);
    const z64s count = places.end() - rough; // pockets are machined
    if (count < 5) return 1;
    const auto share = [&](z64s tenths) { return rough[(count - 1) * tenths / 10] * align.RangeScale; };
    const z64f unevenness = std::min(share(8) / share(2), mostUneven);
    crust = share(5) * unevenness * unevenness;
    return 1;
}
