// A surface for a hole: its border is cut into triangles, ear by ear, in the plane that fits it. Edges are
// then turned to make them compact, and points added inside where the triangles are large.
#pragma once

#include "MeshData/MeshBorders.x.h"

class HolePatch {
public:
    // Corners below border.count are vertices of the border, the others are new points.
    struct Triangle {
        z32s corners[3];
        z32s neighbours[3]; // across the edge from each corner to the next; -1: the border
    };

    // False in *isFilled when the border crosses itself, or when the patch would repeat edges of the mesh.
    zResult fill(const MeshBorders& mesh, const MeshBorder& border, const RvoTransform3D& frame,
                 Items<zPoint3d32f> vertices, bool* isFilled);
    zResult refine(z64f distance);

    Buffer<zPoint3d64f> points;
    Buffer<Triangle> triangles;
    Buffer<RvoBcdFacet> sources; // new points lie in the middle of these three

private:
    struct Ear {
        z32s before, after;
        bool isCut;
    };
    bool isEar(z32s at, z64f widest) const;
    zResult cutEars(z64f widest);
    zResult link();
    void turnEdges();
    bool turnEdge(z32s triangle, z32s edge);
    void setNeighbour(z32s triangle, z32s from, z32s neighbour);
    bool hasEdge(z32s a, z32s b) const;

    const MeshBorders* mesh_ = nullptr;
    Items<const z32s> border_;
    Buffer<zPoint64f> flat_; // the border in its plane
    Buffer<Ear> ears_;
    Buffer<z32s> hollows_; // corners that may lie in others' ears
    z32s left_ = 0, start_ = 0;
};
