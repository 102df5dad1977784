// The surfaces of bodies, each in its own frame. All but rectangles and discs are closed: every edge has a
// facet on either side. Facets are counter-clockwise seen from outside. Lengths are millimetres.
#pragma once

#include "MeshData/RvoGeomBcd.h"
#include "Platform/Class.h"

#include <span>

class BodyMesh {
public:
    Buffer<zPoint3d64f> vertices;
    Buffer<RvoBcdFacet> facets;

    zResult addFacets(std::span<const RvoBcdFacet> more);

    // Bodies of revolution about the z axis are rings of 6 * sixths vertices, each joined to the one before:
    // from the middle of the bottom outwards, up, and inwards to the middle of the top. 0 sixths are a single
    // vertex.
    zResult addRing(z32s sixths, z64f radius, z64f height);
    // Rings that fill a disc, from its middle to the rim, or from the rim to the middle.
    zResult addDiscOutwards(z32s sixths, z64f radius, z64f height);
    zResult addDiscInwards(z32s sixths, z64f radius, z64f height);

    // ---- repairs
    void joinEqualVertices();     // few ones: each is compared with all
    zResult splitAtVertices();    // facets with another one's vertex on an edge; of few, likewise
    zResult dropRepeatedFacets(); // one of two that face the same way, and both when they oppose each other
    zResult closeHoles();         // with triangles between the vertices around them; fails for large ones

    z64f volume() const;
    // Between inscribed and circumscribed: takes half of the volume that flat facets lack on a round body.
    void scaleToVolume(z64f volume);

private:
    struct Ring {
        z32s first = 0, count = 0;
        z32s at(z32s index) const { return first + index % count; }
    };
    zResult join(Ring lower, Ring upper);

    Ring last_;
    Buffer<zPoint64f> directions_; // of the last ring that wasn't a single vertex
};

// The vertices of a grid along one side, which has a middle one. The ends are exact.
struct GridSide {
    GridSide(z64f size, z64f density);
    z64f at(z32s index) const { return half * (2 * z64f(index) / (count - 1) - 1); }
    z64f step() const { return 2 * half / (count - 1); }
    z64f half;
    z32s count;
};

zResult makeRectangle(BodyMesh& body, const GridSide& x, const GridSide& y); // faces +z
zResult makeBox(BodyMesh& body, const GridSide& x, const GridSide& y, const GridSide& z);
// Rings with equal distances, at least the rims of both ends.
zResult makeFrustum(BodyMesh& body, z64f bottomRadius, z64f topRadius, z64f height, z32s sixths, z32s rings);
zResult makeCone(BodyMesh& body, z64f radius, z64f height, z32s sixths);
zResult makeSphere(BodyMesh& body, z64f radius, z32s levels); // see DirectionSphere
zResult makeBowl(BodyMesh& body, z64f radius, z32s levels);   // the lower half of a sphere, seen from inside
zResult makeTetrahedron(BodyMesh& body, z64f edge, z32s levels);
zResult makePrism(BodyMesh& body, z32s corners, z64f radius, z64f height); // +x is normal to a side
zResult makeFrame(BodyMesh& body, zPoint3d64f size, z64f openingX, z64f openingY);
zResult makePyramid(BodyMesh& body, z64f bottomWidth, z64f topWidth, z64f height); // stands on z = 0
// A cube with a frustum on each of its sides.
zResult makeSixPyramids(BodyMesh& body, z64f bottomWidth, z64f topWidth, z64f height);
