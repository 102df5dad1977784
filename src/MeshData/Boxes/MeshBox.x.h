// Measures the smallest box around a mesh or the part of it that a surface item selects, for the tools that
// do so.
#pragma once

#include "MeshData/RvoGeomBcd.x.h"

struct MeshBoxRun {
    RvoGeomBcd* mesh;
    RvoElementItem* item;    // a region; null: a new element of the mesh
    RvoElementItem* surface; // null: the one that the item refers to, if it is for a selection
    RvoJobQueue* queue;
    bool isReference; // writes the item's reference values
    // Boxes corners of facets only, and in a given order its axes point towards where most of the surface is.
    // Otherwise all vertices, and the axes point like those of the mesh.
    bool followsSurface;
};
zResult runMeshBox(const MeshBoxRun& run);
