// Moves points with normals onto a surface, by least squares of their distances to the facets across from
// them: iterative closest points, with distances from planes. Each round pairs the points anew.
//
// Far pairs leave the fit round by round, outliers for good. Directions in which the points can slide along
// the surface stay as they were.
#pragma once

#include "MeshData/Matching/StepEquations.x.h"
#include "MeshData/Matching/SurfaceIndex.x.h"

struct RvoJobQueue;

struct SurfacePoint {
    zPoint3d32f point, normal;
    z32s facet = -1; // the nearest one of an earlier search
};

struct SurfaceFitSettings {
    z64f size = 0;  // of the surface, mm
    z64f reach = 0; // the farthest pairs of the first round, mm
    z32s rounds = 100;
    bool leavesLoose = false;                   // directions that only a few points hold
    const StepEquations::Open* fixed = nullptr; // its loose directions stay as they are
    z64f excluded = 0; // share of the pairs that the last rounds leave out at either end of the distances
};
struct SurfaceFitResult {
    z64f deviation = 0;       // standard deviation of the pairs that count, mm
    z64f share = 0;           // of the points that lie near the surface
    StepEquations::Open open; // directions in which the points can slide or turn about this middle
    zPoint3d64f middle = {};
    bool isFitted = false;
};

// `moved` maps the points onto the surface: from where they start to where they end.
zResult fitToSurface(RvoJobQueue* queue, const SurfaceIndex& surface, Buffer<SurfacePoint>& points,
                     const SurfaceFitSettings& settings, RvoTransform3D& moved, SurfaceFitResult& result);
