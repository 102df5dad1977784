// Whether a part that lies on a template is the template's.
#pragma once

#include "MeshData/Matching/MeshMatch.x.h"

struct PartCheck {
    bool isLike = true;
    z64f missing = 0; // share of the template's faces that the scan should show
    z64f lacking = 0; // share of the template's length, when the part or its scan ends early
};
// `moved` maps the scan onto the template.
zResult checkPart(RvoGeomBcd* mesh, const ScanTable& table, RvoGeomBcd* templateMesh,
                  const MatchTemplate& reference, const RvoTransform3D& moved, PartCheck& check);
