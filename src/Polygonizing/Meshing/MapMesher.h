// Triangles from height maps. Every pixel becomes a vertex, and neighbours are joined.
//
// Maps that show the same surface become one: each piece of it comes from the sensor that sees it best, and
// the gaps between the pieces are closed with triangles from border to border. So no surface is there twice,
// and it doesn't matter in which order the sensors come.
//
//     TRY(choosePixels(queue, maps, masks, bestQuality));     // what each sensor contributes
//     for (MeshedMap& map : maps) TRY(addMap(queue, mesh, map, maps));
//     TRY(closeSeams(queue, mesh, maps));
#pragma once

#include "MeshData/RvoGeomBcd.x.h"

struct MeshedMap {
    Map<z32s> heights;
    Map<z16s> mask;                         // the pixels that count, above 0
    const z16s* given = nullptr;            // the mask before pixels were chosen
    Map<z8u> intensities;                   // or none
    RvoTransform3D toWorld = unitTransform; // column, row and height step to millimetres
    RvoTransform3D toGrid = unitTransform;  // and back
    zPoint3d64f up = {0, 0, 1};             // towards the sensor
    zPoint3d64f pitch = {1, 1, 1};          // of columns, rows and height steps
    z32s maxStep = 0;                       // facets have smaller height steps between their corners
    z32s tolerance = 0;                     // maps this many steps apart show the same surface
    z64f mismatch = 0;                      // mm, to other maps of the same surface; choosePixels finds it
    z32s firstVertex = 0, endVertex = 0;    // in the mesh; addMap sets them

    // Higher steps between neighbours aren't seen as a slope, but as the end of a surface.
    z64f jump() const { return 3 * std::max(pitch.x, pitch.y) / pitch.z; }
};

// For maps whose columns and rows aren't at right angles: where they aren't corrected yet, the mesher takes
// the sensors' affine matrices into account, so that the mesh has the pixels themselves.
void useAffineMatrices(struct RvoQbPolygonizing* tool);

// The mesh has room for the pixels. Its backup of vertices gets their columns, rows and heights. Facets
// across a step are left out where one of the other maps shows that there is nothing.
zResult addMap(RvoJobQueue* queue, RvoGeomBcd* mesh, MeshedMap& map, Items<MeshedMap> others = {});

// Whether a sensor looked through this place onto something behind it.
bool isSeenThrough(Items<MeshedMap> maps, zPoint3d64f place);

// Makes masks of the pixels that show what no other map shows better, and gives them to the maps. Values up
// to `bestQuality` in the given masks tell how good a pixel is.
zResult choosePixels(RvoJobQueue* queue, Items<MeshedMap> maps, Buffer<z16s>& masks, z16s bestQuality);

// Joins the borders of neighbouring maps in a mesh that has nothing else.
zResult closeSeams(RvoJobQueue* queue, RvoGeomBcd* mesh, Items<MeshedMap> maps);
