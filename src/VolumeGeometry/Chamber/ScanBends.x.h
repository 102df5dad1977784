// How a scan's surface bends from point to point: what the sensor adds, and the grain of castings and carbon.
#pragma once

#include "VolumeGeometry/Chamber/RvoVolumeCheckAlign.x.h"

#include <algorithm>
#include <cmath>

constexpr z64f grain = 0.8; // mm: of carbon, about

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
                               std::abs(z64f(d->z) - a->z) /
                                   std::max(std::hypot(z64f(d->x) - a->x, z64f(d->y) - a->y), 1.0)}));
            }
    return 1;
}
