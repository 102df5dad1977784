// Sensors smear edges over a few pixels: nobody has seen the points in the midst of such a jump. For a viewer
// who looks as the sensor does they lie within the edge. For others they lie beside it, in the air above what
// the edge hides.
//
//     const SmearFinder smears(input, toView); // toView: from the sensor's own frame to the viewer's
//     if (smears.canFind()) smears.forEach(row, 0, input.columns, [&](z64s column) { ... });
#pragma once

#include "DataManage/SensorPoints.h"

class SmearFinder {
public:
    SmearFinder(const SensorPoints& input, const RvoTransform3D& toView)
        : input_(input),
          toView_(toView * input.toMillimetres()),
          pitch_(std::max(std::abs(input.scale.x), std::abs(input.scale.y))),
          least_(std::max(
              1, clampToInt32((widest - 1) * std::min(std::abs(input.scale.x), std::abs(input.scale.y)) /
                              std::hypot(toView_.r02, toView_.r12)))) {}

    bool canFind() const { return least_ < std::numeric_limits<z16s>::max(); }
    // Calls visit(column) for the smeared points of a row.
    template <class Visit> void forEach(z64s row, z64s begin, z64s end, Visit&& visit) const {
        constexpr z64s blockSize = 64;
        const z64s first = (input_.firstRow + row) * input_.stride + input_.firstColumn;
        const z64s below = row + 1 < input_.rows ? input_.stride : 0;
        const auto visitIfSmeared = [&](z64s column) {
            const zPoint3d32s point = input_.pointAt(row, column);
            if (SensorPoints::isValid(point) && isSmeared(row, column, point)) visit(column);
        };
        const auto visitFor = [&](auto&& heightAt) {
            for (z64s x = begin; x < end;) {
                if (x == 0 || x == input_.columns - 1) {
                    visitIfSmeared(x++);
                    continue;
                }
                // Most points have no jump beside them: all of a block at once, vectorised.
                const z64s blockEnd = std::min({x + blockSize, end, input_.columns - 1});
                z8u isJump[blockSize];
                z8u isAny = 0;
                for (z64s i = 0; i < blockEnd - x; ++i) {
                    const z64s pixel = first + x + i;
                    const z32u own = heightAt(pixel) + z32u(least_ - 1), flat = 2 * z32u(least_ - 1);
                    isJump[i] = (own - heightAt(pixel + 1) > flat) | (own - heightAt(pixel + below) > flat) |
                                (own - heightAt(pixel + below + 1) > flat) |
                                (own - heightAt(pixel + below - 1) > flat);
                    isAny |= isJump[i];
                }
                for (z64s i = 0; isAny && i < blockEnd - x; ++i)
                    if (isJump[i]) visitIfSmeared(x + i);
                x = blockEnd;
            }
        };
        if (input_.points) return visitFor([&](z64s i) { return z32u(input_.points[i].z); });
        if (input_.heights) return visitFor([&](z64s i) { return z32u(input_.heights[i]); });
        visitFor([&](z64s i) { return z32u(input_.workingHeights[i]); });
    }

private:
    static constexpr z64f widest = 2; // pixels between neighbours on a surface, as the viewer sees them

    struct Way {
        z64s rows, columns;
    };
    bool isSmeared(z64s row, z64s column, zPoint3d32s point) const {
        for (const Way way : {Way{0, 1}, {1, 0}, {1, 1}, {1, -1}})
            if (isSmeared(row, column, point, way)) return true;
        return false;
    }
    bool isSmeared(z64s row, z64s column, zPoint3d32s point, Way way) const {
        constexpr z64s longest = 4; // pixels; longer ones are sides of the part
        const auto at = [&](z64s i) {
            const z64s y = row + i * way.rows, x = column + i * way.columns;
            const bool isInside = y >= 0 && y < input_.rows && x >= 0 && x < input_.columns;
            return isInside ? input_.pointAt(y, x) : zPoint3d32s{0, 0, SensorPoints::missing};
        };
        const z32s rise = at(1).z - point.z;
        if (std::abs(rise) < least_) return false;
        const auto isJump = [&](zPoint3d32s a, zPoint3d32s b) {
            const zPoint3d64f step = {z64f(b.x - a.x), z64f(b.y - a.y), z64f(b.z - a.z)};
            if (!SensorPoints::isValid(a) || !SensorPoints::isValid(b) || !(step.z * rise > 0)) return false;
            const zPoint3d64f seen = vectorToOuter(toView_, step);
            const z64f apart = std::hypot(step.x * input_.scale.x, step.y * input_.scale.y);
            return std::hypot(seen.x, seen.y) > widest * std::max(pitch_, apart);
        };
        if (!isJump(point, at(1)) || !isJump(at(-1), point)) return false;
        z64s begin = -1, end = 1;
        while (end - begin <= longest && isJump(at(end), at(end + 1))) ++end;
        while (end - begin <= longest && isJump(at(begin - 1), at(begin))) --begin;
        // The sides of round parts fall off more and more, and end in nothing.
        return end - begin <= longest && SensorPoints::isValid(at(end + 1)) &&
               SensorPoints::isValid(at(begin - 1));
    }

    const SensorPoints& input_;
    RvoTransform3D toView_;
    z64f pitch_;
    z32s least_; // in raw z, of a jump
};
