// What the general settings mean for the volumes of bowls.
#pragma once

#include "InfoManage/Items/ItemField.h"

namespace volumeItem {

inline constexpr ItemField fillsGaps = ITEM_FIELD(Decision);
inline constexpr ItemField lowestArea = ITEM_FIELD(LowThreshold); // % of the rim's
inline constexpr ItemField firstSlice = ITEM_FIELD(AngleMin);     // mm3
inline constexpr ItemField sliceStep = ITEM_FIELD(AngleMax);      // mm3

}
