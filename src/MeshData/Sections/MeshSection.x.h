// Where a mesh meets a plane: the exact lines.
#pragma once

#include "MeshData/RvoGeomBcd.x.h"

// The points [first, first + count) of a section. A closed line ends where it begins.
struct SectionLine {
    z64s first, count;
    bool isClosed;
};
struct MeshSection {
    Buffer<zPoint3d64f> points; // in the frame of the plane
    Buffer<SectionLine> lines;
};

// Cuts the mesh with the plane z = 0 of the frame, and what it finds with the rectangle from -half to half.
// Seen from above, the lines have the outside of the surface on their right. Closed ones begin at their
// lowest point. Facets that lie in the plane or nearly so give none, but those beside them do.
zResult cutByPlane(RvoGeomBcd* mesh, const RvoTransform3D& frame, zPoint64f half, MeshSection& section);
