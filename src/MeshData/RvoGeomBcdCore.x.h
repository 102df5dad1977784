/*
 * Lays out the core's fields; an array may be null while its allocated count is already set.
 */
#pragma once

#include "MeshData/RvoGeomBcdCore.h"
#include "Platform/Class.h"

struct RvoGeomBcdCore : zObject {
    RvoGeomBcdCore& all() { return *this; }

    Owned<zArray1> Facet, FacetNormal;
    Owned<zArray1> Vertex, VertexNormal, VertexTexture, VertexCurvature;
    z64u VertexCount = 0, FacetCount = 0;
    z64u AllocVertexCount = 0, AllocFacetCount = 0;
    zPoint3d64f Offset = {}, Range = {};
    RvoTransform3D TransformMatrix = unitTransform;
};

/* Looks at the counts in use and at the arrays themselves, and makes none. */
inline bool hasData(const RvoGeomBcdCore& core) {
    return core.VertexCount >= 3 && core.FacetCount >= 1 && core.Vertex && core.Facet;
}
