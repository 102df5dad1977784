// Where a scan shows what the part would hide if it were like its template: it has a hole there, or a piece
// of it is gone.
#pragma once

#include "MeshData/Matching/OtherThings.x.h"

struct MissingPiece {
    bool isFound = false;
    zPoint3d64f place; // in its middle, on the template

    // The largest one, in a scan that lies on its template and was seen from `view`. What isn't the part has
    // no facet `across` from it.
    zResult find(RvoGeomBcd* mesh, RvoGeomBcd* templateMesh, const MatchTemplate& reference, zPoint3d64f view,
                 const Buffer<z32s>& across);
};
