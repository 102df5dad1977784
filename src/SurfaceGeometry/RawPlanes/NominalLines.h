// How far the sides of a housing lie from where they should: their planes cut at one height are lines, and a
// motion takes the nominal ones to those of the reference.
#pragma once

#include "SurfaceGeometry/RawPlanes/PaneItems.h"

struct NominalLines {
    bool isFound = false;
    z64f x = 0, y = 0, angle = 0; // radians
    z64f deviation = 0;           // mm, of what the motion leaves
    z64f reliability = 1;

    // `height` is that of the reference over the nominal planes.
    void find(RvoElementItem* item, z64f height);
    zResult write(RvoElementItem* item, PaneValues& values) const;
};
