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
