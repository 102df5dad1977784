// The faces of a model: of a mesh from CAD, which may have points on its edges only. Flat faces are exactly
// flat there, and round ones are strips.
#pragma once

#include "MeshData/RvoGeomBcd.x.h"

struct ModelFace {
    zPoint3d64f centre = {}, normal = {};
    z64f area = 0;
    z32s facetCount = 0;
    bool isRound = false; // a strip of a round surface
};

class ModelFaces {
public:
    // Finds none in other meshes. Leaves out the marked facets.
    zResult find(Items<zPoint3d32f> vertices, Items<RvoBcdFacet> facets, const Buffer<z8u>& isLeftOut);

    Buffer<ModelFace> faces;
    Buffer<z32s> faceOf; // of each facet, or -1

private:
    struct Joint { // of two facets
        z32s a, b;
        z64f bend;    // degrees; positive where the surface bulges
        bool isExact; // both lie in one plane, as far as coordinates tell
    };
    static bool isFlat(const Joint& joint) { return std::abs(joint.bend) < 0.06; }
    zResult findJoints(z64f step);
    zResult joinFacets();
    bool isClosed() const;
    zResult lookAtFacets(bool& areCompact, bool& areEven) const; // even: and alike in size
    zResult isModel(bool& result) const;
    zResult markRound();

    Items<zPoint3d32f> vertices_;
    Items<RvoBcdFacet> facets_;
    Buffer<zPoint3d64f> areas_; // of the facets, along their normals
    Buffer<Joint> joints_;
};
