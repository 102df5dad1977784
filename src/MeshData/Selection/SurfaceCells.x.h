// Where a selection lies on the part, for meshes whose facets have other numbers than the one that it was
// made on: those of the next scan, or what a cut has left.
//
// The selection is laid out in cubes, up to 256 along each axis. It lists those that its facets fill, with
// the side that they face.
#pragma once

#include "MeshData/RvoGeomBcd.x.h"
#include "Utilities/Geometry/PointBox.h"

// The facets of a mesh by where their centres lie.
class FacetPlaces {
public:
    zResult setUp(RvoGeomBcd* mesh);
    // Those within the box, and some around it.
    template <class Use> zResult near(const PointBox& box, Use&& use) const {
        z32s first[3], last[3];
        findCell(box.low, first), findCell(box.high, last);
        for (z32s z = first[2]; z <= last[2]; ++z)
            for (z32s y = first[1]; y <= last[1]; ++y)
                for (z64s i = starts_[cellOf(first[0], y, z)]; i < starts_[cellOf(last[0], y, z) + 1]; ++i)
                    TRY(use(facets_[i]));
        return 1;
    }

private:
    static constexpr z32s side = 32;
    static z32s cellOf(z32s x, z32s y, z32s z) { return (z * side + y) * side + x; }
    void findCell(zPoint3d64f p, z32s (&cell)[3]) const;

    PointBox box_; // of the mesh
    Buffer<z64s> starts_;
    Buffer<z32s> facets_; // from cell to cell
};

class SurfaceCells {
public:
    // The selection's facets. `surfaces` tells the surface of each facet of the mesh.
    zResult take(RvoGeomBcd* mesh, Items<const z32s> selected, const Buffer<z32s>& surfaces,
                 const FacetPlaces& places);
    zResult find(RvoGeomBcd* mesh, const FacetPlaces& places, Buffer<z32s>& selected) const;

    // Notes where some of the listed facets lay when the mesh was made, which is its own as a fingerprint is:
    // no other scan has the same noise.
    void takeSamples(RvoGeomBcd* mesh, Items<z32s> facets);
    // Whether the item lists the facets of this mesh, wherever it was moved, or of a scan without gaps, whose
    // facets lie in the same places.
    bool isOf(RvoGeomBcd* mesh, Items<z32s> facets) const;
    // The facets will be those that were found on another part, which may show less of the selection.
    void follow() { isFollowed_ = true; }

    // As numbers in the list of an item. `isRead` is false when there are none, or other ones.
    zResult appendTo(zArrayList* list) const;
    zResult read(Items<z32s> stored, bool& isRead);

private:
    static constexpr z32s bits = 8, side = 1 << bits, faces = 6;
    static constexpr z32s mostReach = 12; // cells

    struct Cover {
        PointBox box;
        Buffer<z64u> cells; // a bit for each code
    };
    zResult cover(Cover& cover) const;
    bool holds(const Cover& cover, zPoint3d64f centre, zPoint3d64f normal) const;
    bool place(zPoint3d64f p, z32s (&cell)[3]) const;
    static z32s codeOf(const z32s (&cell)[3], z32s face) {
        return ((face << bits | cell[2]) << bits | cell[1]) << bits | cell[0];
    }
    static z32s cellOf(z32s code, z32s axis) { return code >> axis * bits & (side - 1); }

    static constexpr z32s sampleCount = 8;
    static zPoint3d64f placeOfOne(RvoGeomBcd* mesh, Items<z32s> facets, z32s n);

    zPoint3d32f samples_[sampleCount] = {};
    zPoint3d32f origin_ = {};
    z32f size_ = 0; // of a cell
    bool isFollowed_ = false;
    Buffer<z32s> codes_;
};
