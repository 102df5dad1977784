// Where a selection lies on the part, for meshes whose facets have other numbers than the one that it was
// made on: those of the next scan, or what a cut has left.
//
// The selection is laid out in cubes, up to 256 along each axis. It lists those that its facets fill, with
// the side that they face.
#pragma once

#include "MeshData/RvoGeomBcd.x.h"

class SurfaceCells {
public:
    // Tells meshes apart whose facets have other numbers.
    static zResult findKey(RvoGeomBcd* mesh, z32s& key);

    // The selection's facets. `surfaces` tells the surface of each facet of the mesh.
    zResult take(RvoGeomBcd* mesh, Items<const z32s> selected, const Buffer<z32s>& surfaces);
    zResult find(RvoGeomBcd* mesh, Buffer<bool>& isSelected) const;

    // As numbers in the list of an item. False when there are none, or other ones.
    zResult appendTo(zArrayList* list) const;
    bool read(Items<z32s> stored);

    z32s key = 0; // of the mesh whose facets the item lists

private:
    static constexpr z32s bits = 8, side = 1 << bits, faces = 6;
    static constexpr z32s mostReach = 12; // cells

    z32s reach() const;
    bool place(zPoint3d64f p, z32s (&cell)[3]) const;
    static z32s codeOf(const z32s (&cell)[3], z32s face) {
        return ((face << bits | cell[2]) << bits | cell[1]) << bits | cell[0];
    }
    static z32s cellOf(z32s code, z32s axis) { return code >> axis * bits & (side - 1); }

    zPoint3d32f origin_ = {};
    z32f size_ = 0; // of a cell
    Buffer<z32s> codes_;
};
