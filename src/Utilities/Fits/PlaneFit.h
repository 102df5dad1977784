// The least-squares plane through points, as heights over x and y.
#pragma once

#include "Utilities/Geometry/Vector.h"

#include <cmath>

struct FittedPlane {
    zPoint3d64f centre = {}; // of the points; the plane goes through it
    z64f slopeX = 0, slopeY = 0;

    z64f at(z64f x, z64f y) const { return centre.z + slopeX * (x - centre.x) + slopeY * (y - centre.y); }
    zPoint3d64f normal() const { return normalized({-slopeX, -slopeY, 1}); }
};

// Sums over the points: of their coordinates and of the products of two.
template <class T> struct MomentSums {
    T count = 0;
    T x = 0, y = 0, z = 0;
    T xx = 0, xy = 0, yy = 0, xz = 0, yz = 0;

    void operator+=(const MomentSums& other) {
        count += other.count;
        x += other.x;
        y += other.y;
        z += other.z;
        xx += other.xx;
        xy += other.xy;
        yy += other.yy;
        xz += other.xz;
        yz += other.yz;
    }
};

// The coordinates count from a place near the points: far from zero, sums lose digits.
struct PlaneSums : MomentSums<z64f> {
    void add(const zPoint3d64f& p) {
        count += 1;
        x += p.x;
        y += p.y;
        z += p.z;
        xx += p.x * p.x;
        xy += p.x * p.y;
        yy += p.y * p.y;
        xz += p.x * p.z;
        yz += p.y * p.z;
    }

    // False when all points lie on a line, or when one of them is no number.
    bool solve(const zPoint3d64f& origin, FittedPlane* plane) const {
        const z64f meanX = x / count, meanY = y / count, meanZ = z / count;
        const z64f varianceX = xx / count - meanX * meanX, varianceY = yy / count - meanY * meanY;
        const z64f covariance = xy / count - meanX * meanY;
        const z64f alongX = xz / count - meanX * meanZ, alongY = yz / count - meanY * meanZ;
        const z64f determinant = varianceX * varianceY - covariance * covariance;
        if (!(determinant > 1e-12 * varianceX * varianceY)) return false;
        const z64f slopeX = (alongX * varianceY - alongY * covariance) / determinant;
        const z64f slopeY = (alongY * varianceX - alongX * covariance) / determinant;
        if (!std::isfinite(meanZ + slopeX + slopeY)) return false;
        *plane = {{origin.x + meanX, origin.y + meanY, origin.z + meanZ}, slopeX, slopeY};
        return true;
    }
};
