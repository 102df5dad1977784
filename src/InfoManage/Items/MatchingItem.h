// What the general settings mean for matching a mesh with its template, and for deviation maps.
#pragma once

#include "InfoManage/Items/ItemField.h"

namespace matchingItem {

inline constexpr ItemField searches = ITEM_FIELD(Decision); // the mesh may lie anywhere
inline constexpr ItemField rounds = ITEM_FIELD(Sensitivity1);
inline constexpr ItemField stepMode = ITEM_FIELD(Sensitivity2); // 1 to 8: every 1st to 128th vertex counts
// Of strays, which take the deviation around them; 0: as many as usual.
inline constexpr ItemField filledRings = ITEM_FIELD(Sensitivity1);
// Hosts know these settings of deviation maps. The tool finds what is nearest without them.
inline constexpr ItemField walkMode = ITEM_FIELD(DetectionMode);
inline constexpr ItemField walkSteps = ITEM_FIELD(Sensitivity2);
// Percent of the deviations that don't count at either end. Up to the usual number the fit itself tells
// which.
inline constexpr ItemField outliers = ITEM_FIELD(LowThreshold);
inline constexpr z64f usualOutliers = 10; // percent

}
