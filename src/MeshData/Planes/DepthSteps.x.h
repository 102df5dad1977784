// Some sensors tell depths in steps that are not much smaller than the distance between points. Slopes turn
// into terraces then, whose borders noise blurs: what is flat need not lie the way the surface does.
#pragma once

#include "MeshData/Planes/SmoothFacets.x.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

#include <cmath>

class DepthSteps {
public:
    // Finds none where depths are fine enough, and where terraces have straight borders along the mesh: these
    // are the steps of a part, as models and drawings have them.
    zResult find(const SmoothFacets& smooth);
    bool exist() const { return step > 0; }
    z64f deviation() const { return step / std::sqrt(12.); } // of the vertices, mm

    z64f step = 0;              // mm
    zPoint3d64f direction = {}; // of the depths, to the side that the facets face
    zPoint3d64f origin = {};    // lies in level 0
    Buffer<z32s> levels;        // of the vertices
    Buffer<z32f> means;         // of each vertex and those around it
    bool isBlurred = false;     // by noise

private:
    bool findDirection(const SmoothFacets& smooth);
    zResult findStep(const SmoothFacets& smooth);
    zResult findLevels(const SmoothFacets& smooth);
    z64f jaggedShare(const SmoothFacets& smooth) const;
};

// The plane, or the parabolic surface, whose heights were rounded to whole levels, by the likelihood of
// these: noise comes before rounding. Places count in any unit.
struct RoundedPoint {
    z64f x, y;
    z32s level;
};
class RoundedSurface {
public:
    static constexpr z32s plane = 3, parabolic = 6;

    z64f at(z64f x, z64f y) const;
    // Moves to the points. False when they don't determine it.
    bool fit(const Buffer<RoundedPoint>& points, z32s terms);

    z64f factors[parabolic] = {}; // levels: the height at 0, the slopes along x and y, the bends
    z64f noise = 0.3;             // levels
    z64f uncertainty = 0;         // of the slopes
};

// Places across the depths around a point of the mesh, and the levels along them.
struct LevelFrame {
    RvoTransform3D tilt;
    zPoint3d64f origin = {}; // in level 0
    z64f unit = 1, step = 1; // of places and levels, mm

    LevelFrame(const DepthSteps& steps, zPoint3d64f around, z64f size);
    RoundedPoint pointAt(zPoint3d32f vertex, z32s level) const {
        const zPoint3d64f p = vectorToInner(tilt, toDouble(vertex) - origin);
        return {p.x / unit, p.y / unit, level};
    }
    RoundedSurface surfaceOf(const MeshPlane& plane) const;
    MeshPlane planeOf(const RoundedSurface& surface, z64f x, z64f y) const; // through that place
};
