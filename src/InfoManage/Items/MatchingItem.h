// What the general settings mean for matching a mesh with its template, and for deviation maps.
#pragma once

#include "InfoManage/Items/ItemField.h"

namespace matchingItem {

inline constexpr ItemField searches = ITEM_FIELD(Decision); // the mesh may lie anywhere
inline constexpr ItemField rounds = ITEM_FIELD(Sensitivity1);
inline constexpr ItemField stepMode = ITEM_FIELD(Sensitivity2); // 1 to 8: every 1st to 128th vertex counts
// Hosts know the next three settings of deviation maps, but these change nothing: the tool finds what is
// nearest without them, and vertices without a deviation stay without one.
inline constexpr ItemField filledRings = ITEM_FIELD(Sensitivity1);
inline constexpr ItemField walkMode = ITEM_FIELD(DetectionMode);
inline constexpr ItemField walkSteps = ITEM_FIELD(Sensitivity2);
// Percent of the deviations that don't count at either end. Up to the usual number the fit itself tells
// which.
inline constexpr ItemField outliers = ITEM_FIELD(LowThreshold);
inline constexpr z64f usualOutliers = 10; // percent

}
