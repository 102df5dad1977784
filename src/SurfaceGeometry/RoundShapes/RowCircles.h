// Balls, shafts and grooves in scans whose rows are profiles of a part that passes the sensor, or turns
// before it.
//
// A plane cuts a ball in a circle, however the sensor stands: so each row is searched for arcs, and arcs that
// go on from row to row are a surface. Along a ball the square of the radius is a parabola that bends by the
// square of the way a row; along a shaft or a groove it stays the same.
//
//     Buffer<RowArc> arcs;
//     Buffer<RoundSurface> surfaces;
//     TRY(findRoundSurfaces(queue, heights, mask, scale, offset, 2, 20, arcs, surfaces));
//     for (z64s i = 0; i < surfaces.size(); ++i)
//         if (surfaces[i].isBall(10, scale.y)) markRoundSurface(arcs, i, heights, scale, offset, 7, labels);
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

#include <cmath>

struct RowArc {
    z32s row, begin, end; // its pixels, `end` excluded; gaps and strays are among them
    z32s surface;         // its index, or -1
    z64f x, z, radius;    // mm, as the sensor sees them; the radius of a hollow is below 0
    z64f deviation;       // of its pixels, root mean square, mm

    z64f distance(z64f px, z64f pz) const { return std::hypot(px - x, pz - z) - std::abs(radius); }
};

// Rows are counted from `top`: where a ball is widest, which may lie beyond the rows that were seen, or the
// middle of what is none. At row top + t the centre is x + slopeX t + bendX t^2 (z alike), and the square of
// the radius is radius^2 + bend t^2. On a turning table, a ball's (bendX, bendZ) points to the axis.
// A shaft that slants by more than some 10 degrees falls into two, side by side.
struct RoundSurface {
    z32s firstRow, lastRow, arcs;
    z64f top, x, z, radius;
    z64f bend, slopeX, slopeZ, bendX, bendZ;

    // Whether it can be a ball of that radius. `way` is how far the part moves a row, mm; 0 on a table,
    // where a ball on the axis can't be told from a shaft.
    bool isBall(z64f nominal, z64f way) const;
};

// Looks at the pixels with a mask above 0 for arcs with radii from `least` to `most`, hollow ones among them.
// `least` also tells how small an arc is looked for: balls lose the rows near their ends where the radius is
// below it. Arcs are sorted by rows, surfaces by their number of arcs, the longest first.
zResult findRoundSurfaces(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask,
                          const zPoint3d64f& scale, const zPoint3d64f& offset, z64f least, z64f most,
                          Buffer<RowArc>& arcs, Buffer<RoundSurface>& surfaces);

// Gives the pixels that lie on a surface a label; only pixels with a label above 0 get it.
void markRoundSurface(const Buffer<RowArc>& arcs, z64s surface, const Map<z32s>& heights,
                      const zPoint3d64f& scale, const zPoint3d64f& offset, z16s label,
                      const Map<z16s>& labels);
