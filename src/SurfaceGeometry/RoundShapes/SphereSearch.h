// Finds balls, domes and bowls in a height map.
#pragma once

#include "Filtering/MapRegion.h"
#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

#include <cmath>

struct SphereSearch {
    z64f minRadius = 0, maxRadius = 0; // mm, both excluded
    z32s most = 1;                     // spheres wanted, those with the most pixels
    z32s shape = 0;                    // 1: only what stands out, -1: only hollows, 0: both
    z64f leastCoverage = 0.05;         // measured share of the whole sphere's surface
    z64s fewestPixels = 100;           // a sphere has more
    z64f tolerance = 0;                // deviations that its pixels lie off at most; 0: as many as noise does
    bool isSlanting = false;           // a sensor that leans along its way sees balls a little squeezed
};

struct FoundSphere {
    zPoint3d64f centre = {}; // mm from the map's first pixel and from height 0
    z64f radius = 0;         // mm
    bool isHollow = false;
    z64f deviation = 0; // root mean square of its pixels' distances, mm
    z64s pixels = 0;
    z64f coverage = 0; // measured share of the whole surface

    // Above 0 outside of the sphere.
    z64f distance(const zPoint3d64f& point) const {
        const z64f x = point.x - centre.x, y = point.y - centre.y, z = point.z - centre.z;
        return std::sqrt(x * x + y * y + z * z) - radius;
    }
};

// Looks at the pixels with a mask above 0. The largest sphere comes first. Its pixels get the label 1, those
// of the next one 2; all others get 0.
zResult findSpheres(RvoJobQueue* queue, zArray2* heights, const Map<z16s>& mask, const zPoint3d64f& scale,
                    const SphereSearch& wanted, Buffer<FoundSphere>& spheres, const Map<z16s>& labels);
