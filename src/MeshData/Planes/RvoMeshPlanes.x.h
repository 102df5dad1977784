// The search for one plane of a mesh, for tools that bring their own settings.
#pragma once

#include "MeshData/Planes/PlanarSegments.x.h"

enum class PlaneChoice : z32s { Largest = 0, Highest = 1, Lowest = 2 };

// The side that facets have to face.
struct FacetSide {
    static constexpr z32s given = 6,
                          any = 7; // 0 to 5: the axes z, -z, x, -x, y, -y, which share out all normals
    z32s order = any;
    zPoint3d64f direction = {0, 0, 1};

    bool operator()(zPoint3d64f n) const {
        const z64f largest = std::max({std::abs(n.x), std::abs(n.y), std::abs(n.z)});
        return order == any || dot(n, direction) >= (order < given ? largest - 1e-6 : 0.8);
    }
};

// Narrows the selected facets to those of one plane. The highest one lies farthest along the side's
// direction.
zResult selectPlane(RvoGeomBcd* mesh, PlaneChoice choice, const FacetSide& side, Buffer<z8u>& facets,
                    MeshPlane& plane, bool& isFound);
