// What the general settings mean for circles and stick markers.
#pragma once

#include "InfoManage/Items/ItemField.h"

namespace circleItem {

inline constexpr ItemField isPlanar = ITEM_FIELD(Decision);
inline constexpr ItemField usesNominalRadius = ITEM_FIELD(Decision1);
inline constexpr ItemField nominalRadius = ITEM_FIELD(FilterWidth);    // mm
inline constexpr ItemField radiusTolerance = ITEM_FIELD(LowThreshold); // mm

}
