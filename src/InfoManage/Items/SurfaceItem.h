// What the general settings mean for surfaces: selected facets of a mesh, and height maps that are kept.
#pragma once

#include "InfoManage/Items/ItemField.h"

namespace surfaceItem {

inline constexpr ItemField borderCount =
    ITEM_FIELD(Sensitivity1); // of the listed facets, which begin with the border
inline constexpr ItemField facetCount = ITEM_FIELD(Sensitivity2);   // of all that are listed
inline constexpr ItemField isPlaceDue = ITEM_FIELD(Decision2);      // no run has used it since it was marked
inline constexpr ItemField segmentLevel = ITEM_FIELD(Sensitivity1); // of a segmentation and of its group
inline constexpr ItemField angleTolerance =
    ITEM_FIELD(LowThreshold); // of a surface that grows from a point, degrees
inline constexpr ItemField dropsIsolated = ITEM_FIELD(Decision); // parts of the mesh, when it is cut

}

namespace keptMapItem {

inline constexpr ItemField columns = ITEM_FIELD(Sensitivity1);
inline constexpr ItemField rows = ITEM_FIELD(Sensitivity2);
inline constexpr ItemField timeStamp = ITEM_FIELD(Sensitivity3);
inline constexpr ItemField packing = ITEM_FIELD(Sensitivity4); // the level of RvoSurfaceOmc

}
