// Finds parts that lie across others.
#pragma once

#include "Filtering/MapRegion.h"
#include "SurfaceGeometry/PieceGroups.h"

// A part that lies across another one rests on it and on the table, so it slopes, and the other one doesn't:
// then what slopes is a strip that is much narrower than all. A single part slopes everywhere, or nowhere.
bool hasSlopingStrip(const Map<z32s>& heights, const Map<z16s>& labels, const PieceGroups& groups, z32s part,
                     const MapRegion& box, const zPoint3d64f& scale);
