// Finds a part on a surface, whatever its pose.
//
// Pairs of points whose normals differ have a distance and three angles that no motion changes. Each pair of
// the part votes for the poses that lay it on a like pair of the surface; the poses with the most votes are
// fitted, and the one that leaves the fewest points beside the surface wins.
#pragma once

#include "MeshData/Matching/ScanTable.x.h"

struct FoundPose {
    RvoTransform3D moved = unitTransform; // maps the part onto the surface
    z64f share = 0;                       // of the part's points that lie on the surface
    bool isAmbiguous = false;             // another pose fits as well
};

// False in `isFound` when no pose brings half of the part onto the surface. The table doesn't belong to it.
zResult findPose(RvoJobQueue* queue, RvoGeomBcd* part, const ScanTable& table, RvoGeomBcd* surfaceMesh,
                 const SurfaceIndex& surface, FoundPose& found, bool& isFound);

// Points evenly spread over the facets.
zResult samplePoints(RvoGeomBcd* mesh, z64s count, Buffer<SurfacePoint>& points);
