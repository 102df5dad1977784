// Whether a part that lies on a template is the template's.
#pragma once

#include "MeshData/Matching/MeshMatch.x.h"

// `moved` maps the scan onto the template. A search may have laid the part on it upside down.
zResult isLikeTemplate(RvoGeomBcd* mesh, const ScanTable& table, RvoGeomBcd* templateMesh,
                       const MatchTemplate& reference, const RvoTransform3D& moved, bool mayBeTurnedOver,
                       bool& isLike);
