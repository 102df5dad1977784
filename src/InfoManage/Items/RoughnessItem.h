// What the general settings mean for the roughness of surfaces.
#pragma once

#include "InfoManage/Items/ItemField.h"

namespace roughnessItem {

inline constexpr ItemField parameters = ITEM_FIELD(Sensitivity4); // a bit for each family that is reported

}

namespace roughnessGroupItem {

inline constexpr ItemField area = ITEM_FIELD(Sensitivity1);        // that the host sees
inline constexpr ItemField workingMode = ITEM_FIELD(Sensitivity2); // 0: measures
inline constexpr ItemField mirrorCount = ITEM_FIELD(Sensitivity3); // of runs that were averaged
inline constexpr ItemField roughnessCount = ITEM_FIELD(Sensitivity4);
inline constexpr ItemField meanBackground = ITEM_FIELD(LowThreshold);    // micrometres
inline constexpr ItemField squareBackground = ITEM_FIELD(HighThreshold); // micrometres
inline constexpr ItemField scaling = ITEM_FIELD(FilterWidth);

}
