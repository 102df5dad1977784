// A part that turns about an axis, scanned by a line sensor that stands still: rows are angles. A vertex
// passes the laser plane at two angles.
#pragma once

#include "Utilities/Geometry/RvoGeomTransform.h"

#include <cmath>
#include <limits>

class LaserCrossings {
public:
    // From the part to the frame of the axis, which is its z axis, and from there to the sensor, whose y axis
    // stands on the laser plane. Angles are degrees.
    LaserCrossings(const RvoTransform3D& toAxis, const RvoTransform3D& toSensor, zPoint3d64f start,
                   zPoint3d64f pitch)
        : toAxis_(toAxis), toSensor_(toSensor), start_(start), pitch_(pitch), turn_(360 / pitch.y) {}

    z64f turn() const { return turn_; } // rows

    // Column, row and height of a vertex. False when it never passes.
    bool place(zPoint3d64f vertex, bool isSecond, zPoint3d64f& at) const {
        const zPoint3d64f p = pointToOuter(toAxis_, vertex);
        const RvoTransform3D& s = toSensor_;
        const z64f u = s.r10 * p.x + s.r11 * p.y, w = s.r11 * p.x - s.r10 * p.y, d = s.r12 * p.z + s.ty;
        const z64f radius = std::hypot(u, w);
        if (radius < std::abs(d) || radius < std::numeric_limits<z32f>::min()) return false;
        const z64f half = std::acos(-d / radius);
        const z64f angle = std::atan2(w, u) + (isSecond ? -half : half);
        const z64f c = std::cos(angle), sn = std::sin(angle);
        const zPoint3d64f turned = {c * p.x - sn * p.y, sn * p.x + c * p.y, p.z};
        const zPoint3d64f seen = pointToOuter(s, turned);
        const z64f row = (angle * degreesPerRadian - start_.y) / pitch_.y;
        at = {(seen.x - start_.x) / pitch_.x, row - turn_ * std::floor(row / turn_),
              (seen.z - start_.z) / pitch_.z};
        return true;
    }

    // Whether the second angles are those where the vertices lie higher, as the sensor sees them. It is the
    // same side of the axis for all of them.
    bool isSecondHigher() const { return toSensor_.r21 * toSensor_.r10 < toSensor_.r20 * toSensor_.r11; }

private:
    RvoTransform3D toAxis_, toSensor_;
    zPoint3d64f start_, pitch_;
    z64f turn_;
};
