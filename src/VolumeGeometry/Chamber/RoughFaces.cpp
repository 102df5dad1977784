// A roof may be cast, but valves are machined as the deck is, which shows what the sensor adds. Whatever
// makes them rough lies on them, and on the roof between them.
//
// Points of the scan tell that better than a map of them, in which slopes with gaps look uneven.
#include "Filtering/HeightSums.h"
#include "Utilities/Median.h"
#include "VolumeGeometry/Chamber/ForeignThings.x.h"
#include "VolumeGeometry/Chamber/RvoVolumeCheckAlign.x.h"

#include <algorithm>

namespace {

constexpr z64f grain = 0.8, patch = 4; // mm: of carbon, about; half of a window

struct Bend { // of the surface, but for slopes and steady curves
    z64s cell;
    z64f size; // of noise: its deviation
    z64f slope;
};

// Calls visit(bend) for all that lie on the map, along rows and columns.
template <class Visit>
zResult forEachBend(const RvoVolumeCheckAlign& align, Map<z8u> parts, z64f width, Visit&& visit) {
    const Map<zPoint3d32s> points = align.points();
    const Map<z8u> states = align.states();
    const z64s reach = std::max<z64s>(std::lround(grain / align.RangeScale / align.spacing), 1);
    for (const auto& [down, right] : {std::pair<z64s, z64s>(0, reach), std::pair<z64s, z64s>(reach, 0)})
        for (z64s y = 0; y + 3 * down < points.rows; ++y)
            for (z64s x = 0; x + 3 * right < points.columns; ++x) {
                const z64s step = down * points.columns + right;
                const zPoint3d32s *const a = points.row(y) + x, *b = a + step, *c = b + step, *d = c + step;
                const z8u* const state = states.row(y) + x;
                if (!(state[0] & state[step] & state[2 * step] & state[3 * step] & RvoChamberPoint_Seen))
                    continue;
                const z64s column = std::lround((z64f(b->x) + c->x) / 2 / width) + parts.columns / 2,
                           row = std::lround((z64f(b->y) + c->y) / 2 / width) + parts.rows / 2;
                if (column < 0 || row < 0 || column >= parts.columns || row >= parts.rows) continue;
                TRY(visit(Bend{row * parts.columns + column,
                               std::abs(z64f(a->z) - 3. * b->z + 3. * c->z - d->z) / std::sqrt(20.),
                               std::abs(z64f(d->z) - a->z) / (3 * z64f(reach) * align.spacing)}));
            }
    return 1;
}

}

zResult measureRoughValves(const RvoVolumeCheckAlign& align, Map<z8u> parts, z64f width, z64f evenness,
                           z64f& share) {
    constexpr z64f clearly = 2, most = 0.6; // times the deck's median; of a place that is rough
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
    z64f all = 0, rough = 0;
    for (z64s i = 0; i < parts.count(); ++i) {
        all += parts.data[i] != besideChamber;
        if (parts.data[i] != onClosedValve) continue;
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
                   ? bends.append({row * columns + column, bend.size, bend.slope})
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
