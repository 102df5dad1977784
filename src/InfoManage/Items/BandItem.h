// What the general settings mean for contours with bands across them.
#pragma once

#include "InfoManage/Items/ItemField.h"

namespace bandItem {

inline constexpr ItemField width = ITEM_FIELD(FilterWidth);   // mm
inline constexpr ItemField height = ITEM_FIELD(LowThreshold); // mm above the plane
inline constexpr ItemField count = ITEM_FIELD(Sensitivity1);
inline constexpr ItemField shape = ITEM_FIELD(Sensitivity2);
inline constexpr ItemField shortestWave = ITEM_FIELD(AngleMin); // mm
inline constexpr ItemField longestWave = ITEM_FIELD(AngleMax);  // mm

}
