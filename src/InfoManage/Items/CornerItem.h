// What the general settings mean for characteristic points. The pattern that was learnt lies in them, too.
#pragma once

#include "InfoManage/Items/ItemField.h"

namespace cornerItem {

inline constexpr ItemField alignsMap = ITEM_FIELD(Decision1);     // to a plane, before the search
inline constexpr ItemField windowWidth = ITEM_FIELD(FilterWidth); // mm
inline constexpr ItemField heightRange = ITEM_FIELD(StartAngle);  // of the pattern, mm
inline constexpr ItemField lowestHeight = ITEM_FIELD(AngleMin);   // mm
inline constexpr ItemField meanHeight = ITEM_FIELD(AngleMax);     // mm
inline constexpr ItemField firstMoment = ITEM_FIELD(LowThreshold);
inline constexpr ItemField lastMoment = ITEM_FIELD(HighThreshold);
// 1 when rows count as far as they are apart. Older patterns were learnt in pixels, and are compared so.
inline constexpr ItemField isToScale = ITEM_FIELD(Sensitivity4);
// The percentage of its window that the sensor has seen. 0 in older patterns.
inline constexpr ItemField seenShare = ITEM_FIELD(Sensitivity3);

}
