// What the general settings mean for polynomial surfaces.
#pragma once

#include "InfoManage/Items/ItemField.h"

namespace polynomialItem {

inline constexpr ItemField order = ITEM_FIELD(Sensitivity1);
inline constexpr ItemField outputMode = ITEM_FIELD(Sensitivity2);
inline constexpr ItemField step = ITEM_FIELD(Sensitivity3); // between the pixels that count
inline constexpr ItemField leavesOutFeatures = ITEM_FIELD(Decision);
inline constexpr ItemField negativeArea = ITEM_FIELD(LowThreshold);  // left out below, a share of the map
inline constexpr ItemField positiveArea = ITEM_FIELD(HighThreshold); // and above
inline constexpr ItemField repeats = ITEM_FIELD(Threshold);          // of the fit
inline constexpr ItemField inRegionOnly = ITEM_FIELD(Decision1);
inline constexpr ItemField orderX = ITEM_FIELD(Sensitivity1); // of a form with two orders
inline constexpr ItemField orderY = ITEM_FIELD(Sensitivity2);

}
