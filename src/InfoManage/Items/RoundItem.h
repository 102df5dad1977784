// What the general settings mean for spheres and cylinders, and for groups of them.
#pragma once

#include "InfoManage/Items/ItemField.h"

namespace roundItem {

inline constexpr ItemField usesNominalRadius = ITEM_FIELD(Decision);
inline constexpr ItemField nominalRadius = ITEM_FIELD(LowThreshold); // mm
inline constexpr ItemField leastCoverage = ITEM_FIELD(StartAngle);   // of a sphere, percent
inline constexpr ItemField convexity = ITEM_FIELD(Sensitivity1);     // 1: balls and domes, -1: bowls, 0: both
inline constexpr ItemField samplingStep = ITEM_FIELD(Sensitivity3);  // as a power of 2

}
