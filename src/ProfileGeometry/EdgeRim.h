// How high the upper side of a step lies along its edge.
#pragma once

#include "ProfileGeometry/EdgeLines.h"

#include <algorithm>
#include <cmath>

struct EdgeMaps {
    Map<z32s> heights;
    Map<z16s> mask;
    z64f rowPitch; // in columns

    // From a pixel to the next one along a direction on the surface.
    zPoint64f pixelStep(zPoint64f direction) const {
        const z64f rows = direction.y / rowPitch, longer = std::max(std::abs(direction.x), std::abs(rows));
        return {direction.x / longer, rows / longer};
    }
};

struct RimHeight {
    z64f middle = 0, rise = 0; // steps; for each column along x or y
};

// The edge of a step is its upper rim: half way down a wall, it would be farther from what lies on the
// surface beside it. That surface may slant up to the line, and end or rise a few pixels behind it. Leaves
// the height as it is where nothing is seen. The first `pointCount` points are those of the line; `upwards`
// is -1 where they point away from the upper side.
zResult findRimHeight(const EdgeMaps& maps, const EdgeLine& line, const Buffer<EdgePoint>& points,
                      z64s pointCount, z32s upwards, RimHeight* rim);

// Moves the line of a border up to the rim of the surface: where the part leans, its wall is seen, too, over
// many pixels in the fine maps of meshes. `inwards` is 1 or -1, `steep` what walls rise within a column, in
// steps.
zResult leaveWall(const EdgeMaps& maps, const Buffer<EdgePoint>& points, z64s pointCount, z32s inwards,
                  z64f steep, EdgeLine& line);

// How a ridge or a valley rises along its line. On both sides together, flanks don't show how far the line is
// turned.
zResult findCrestRise(const EdgeMaps& maps, const EdgeLine& line, const Buffer<EdgePoint>& points,
                      z64s pointCount, z64f* rise);

// Whether the flanks of a ridge or a valley are straight so many pixels away from its line. A round one, and
// what is none, needs a wider view.
zResult checkCrest(const EdgeMaps& maps, const EdgeLine& line, const Buffer<EdgePoint>& points,
                   z64s pointCount, z64s away, z64f noise, bool& isSharp);

// Turns the line of a ridge or a valley until its flanks are as high on both sides all along it. Pixels alone
// hardly tell how it runs. The flanks are looked at so many pixels away. Leaves the line as it is where there
// aren't two. `noise`: of the heights.
zResult turnAlongCrest(const EdgeMaps& maps, const Buffer<EdgePoint>& points, z64s pointCount, z64s away,
                       z64f noise, EdgeLine& line);
