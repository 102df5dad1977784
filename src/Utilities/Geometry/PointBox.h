// The smallest upright box around points.
#pragma once

#include "Utilities/Geometry/RvoGeomTransform.h"
#include "Utilities/Geometry/Vector.h"

#include <algorithm>
#include <limits>

struct PointBox {
    static constexpr z64f far = std::numeric_limits<z64f>::max();
    // The limits start the wrong way round, so that the first point replaces both: after (2, 3, 4)
    // alone, low and high are both (2, 3, 4).
    zPoint3d64f low = {far, far, far}, high = {-far, -far, -far};

    // One axis is enough, as include moves all three together. A single point isn't empty: its
    // limits are equal.
    bool isEmpty() const { return high.x < low.x; }
    zPoint3d64f size() const { return high - low; }
    zPoint3d64f middle() const { return 0.5 * (low + high); }

    void include(zPoint3d64f p) {
        low = {std::min(low.x, p.x), std::min(low.y, p.y), std::min(low.z, p.z)};
        high = {std::max(high.x, p.x), std::max(high.y, p.y), std::max(high.z, p.z)};
    }
    // The corners of a box of another frame.
    void include(const PointBox& box, const RvoTransform3D& fromItsFrame) {
        // The reversed limits of an empty box would otherwise count as huge corners.
        if (box.isEmpty()) return;
        // Once turned, any of the eight corners may be the outermost.
        for (const z64f x : {box.low.x, box.high.x})
            for (const z64f y : {box.low.y, box.high.y})
                for (const z64f z : {box.low.z, box.high.z}) include(pointToOuter(fromItsFrame, {x, y, z}));
    }
    void operator+=(const PointBox& other) {
        if (!other.isEmpty()) include(other.low), include(other.high);
    }
};
