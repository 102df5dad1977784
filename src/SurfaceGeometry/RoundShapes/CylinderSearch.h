// Finds shafts and bores in a height map.
#pragma once

#include "Platform/Class.h"
#include "Utilities/Geometry/Vector.h"
#include "Utilities/RvoJobQueue.h"

enum class CylinderAxis { Any, AlongY, AlongX }; // seen from above, within 45 degrees

struct CylinderSearch {
    z64f minRadius = 0, maxRadius = 0; // mm, both excluded
    z32s most = 1;                     // cylinders wanted, those with the most pixels
    z32s shape = 0;                    // 1: only what stands out, -1: only hollows, 0: both
    CylinderAxis axis = CylinderAxis::Any;
    bool splitsAtGaps = false; // what lies behind a gap is another cylinder
    z64s fewestPixels = 50;    // a cylinder has more
    z32s step = 1;             // of the rows and columns that the last fit takes
    z64f tolerance = 0;        // deviations that its pixels lie off at most; 0: as many as noise does
};

// Lengths are mm, from the map's first pixel and from height 0.
struct FoundCylinder {
    zPoint3d64f centre = {}, axis = {}; // the axis has length 1
    z64f radius = 0, length = 0;
    bool isHollow = false;
    z64f deviation = 0; // root mean square of its pixels' distances
    z64s pixels = 0;

    // Above 0 outside of the cylinder.
    z64f distance(const zPoint3d64f& point) const { return lengthOf(cross(axis, point - centre)) - radius; }
};

// Looks at the pixels with a mask above 0. The largest cylinder comes first. Its pixels get the label 1,
// those of the next one 2; all others get 0.
zResult findCylinders(RvoJobQueue* queue, const Map<z32s>& heights, const Map<zPoint3d16s>& normals,
                      const Map<z16s>& mask, const zPoint3d64f& scale, const CylinderSearch& wanted,
                      Buffer<FoundCylinder>& cylinders, const Map<z16s>& labels);
