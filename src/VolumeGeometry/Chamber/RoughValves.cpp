// A roof may be cast, but valves are machined as the deck is, which shows what the sensor adds. Whatever
// makes them rough lies on them, and on the roof between them.
//
// Points of the scan tell that better than a map of them, in which slopes with gaps look uneven.
#include "Filtering/HeightSums.h"
#include "Utilities/Median.h"
#include "VolumeGeometry/Chamber/ForeignThings.x.h"
#include "VolumeGeometry/Chamber/RvoVolumeCheckAlign.x.h"

namespace {

constexpr z64f grain = 0.8, patch = 4; // mm: of carbon, about; half of a window

struct Bend { // of the surface, but for slopes and steady curves
    z64s cell;
    z64f size; // of noise: its deviation
};

// Calls visit(bend) for all that lie on the map.
template <class Visit>
zResult forEachBend(const RvoVolumeCheckAlign& align, Map<z8u> parts, z64f width, Visit&& visit) {
    const Map<zPoint3d32s> points = align.points();
    const Map<z8u> states = align.states();
    const z64s reach = std::max<z64s>(std::lround(grain / align.RangeScale / align.spacing), 1);
    for (z64s y = 0; y < points.rows; ++y)
        for (z64s x = 0; x + 3 * reach < points.columns; ++x) {
            const zPoint3d32s *const a = points.row(y) + x, *const b = a + reach, *const c = b + reach,
                                     *const d = c + reach;
            const z8u* const state = states.row(y) + x;
            if (!(state[0] & state[reach] & state[2 * reach] & state[3 * reach] & RvoChamberPoint_Seen))
                continue;
            const z64s column = std::lround((z64f(b->x) + c->x) / 2 / width) + parts.columns / 2,
                       row = std::lround((z64f(b->y) + c->y) / 2 / width) + parts.rows / 2;
            if (column < 0 || row < 0 || column >= parts.columns || row >= parts.rows) continue;
            TRY(visit(Bend{row * parts.columns + column,
                           std::abs(z64f(a->z) - 3. * b->z + 3. * c->z - d->z) / std::sqrt(20.)}));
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
