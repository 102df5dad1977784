// Parts around an axis, whose radius is any function of angle and height, and sensors that look at them from
// the side.
#pragma once

#include "ElementTree/Job.h"
#include "SimulatedScan.h"

// Stands around the z axis of its frame.
struct TurnedPart {
    std::function<z64f(z64f angle, z64f height)> radius;
    z64f low = -10, high = 10;
    z64f largest = 21; // no radius is larger
    z64f slope = 0.5;  // how much closer the surface comes, at most, than it lies away

    z64f top(zPoint3d64f from, zPoint3d64f up) const {
        LinePart part;
        part.clip(from.z - (low + high) / 2, up.z, (high - low) / 2);
        part.clipRound(up.x * up.x + up.y * up.y, from.x * up.x + from.y * up.y,
                       from.x * from.x + from.y * from.y - largest * largest);
        if (part.t0 > part.t1) return missed;
        const auto outside = [&](z64f t) {
            const z64f x = from.x + t * up.x, y = from.y + t * up.y;
            return std::hypot(x, y) - radius(std::atan2(y, x), from.z + t * up.z);
        };
        z64f above = part.t1;
        for (z64f t = part.t1; t > part.t0;) {
            const z64f way = outside(t);
            if (way <= 0) { // between the last two places
                z64f below = t;
                for (z32s i = 0; i < 40 && above - below > 1e-9; ++i)
                    (outside((above + below) / 2) > 0 ? above : below) = (above + below) / 2;
                return below;
            }
            above = t;
            t -= std::max(slope * way, 0.01);
        }
        return missed;
    }
};

// Looks at the z axis from the direction `angle`, with its rows along the axis.
inline RvoCoordinate besideAxis(z64f angle) { return {.A = 90, .B = angle, .C = angle + 90}; }

using Outline = std::function<z64f(z64f angle)>; // radii

// Its long axis tells how a part lies, and its lobes which side is which.
inline z64f lobedOval(z64f a) {
    const z64f oval = 20 * 16 / std::hypot(16 * std::cos(a), 20 * std::sin(a));
    return oval + 0.1 * std::cos(3 * a) + 0.05 * std::sin(5 * a);
}

// The outline of a part about the origin, when the radii `own` count about (x, y) and from the angle `turn`
// on.
inline Outline outlineAt(const Outline& own, z64f x, z64f y, z64f turn) {
    constexpr z64s count = 1 << 14;
    constexpr z64f step = 2 * std::numbers::pi / count;
    const auto radii = std::make_shared<std::vector<z64f>>(z64u(count) + 1);
    for (z64s i = 0; i <= count; ++i) {
        const z64f c = std::cos(z64f(i) * step), s = std::sin(z64f(i) * step);
        z64f inside = 0, outside = 1000;
        while (outside - inside > 1e-10) {
            const z64f r = (inside + outside) / 2, px = r * c - x, py = r * s - y;
            (std::hypot(px, py) < own(std::atan2(py, px) - turn) ? inside : outside) = r;
        }
        (*radii)[z64u(i)] = inside;
    }
    return [radii](z64f angle) {
        const z64f place = (angle / step) - std::floor(angle / step / count) * count;
        const z64s i = std::min(z64s(place), count - 1);
        return std::lerp((*radii)[z64u(i)], (*radii)[z64u(i) + 1], place - z64f(i));
    };
}
