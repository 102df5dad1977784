// What the general settings mean for the points that hold a drawn contour.
#pragma once

#include "InfoManage/Items/ItemField.h"

namespace drawnPoint {

inline constexpr ItemField x = ITEM_FIELD(AngleMin); // in the contour's frame, mm
inline constexpr ItemField y = ITEM_FIELD(AngleMax);
inline constexpr ItemField distance = ITEM_FIELD(StartAngle);      // to the nearest sample, mm
inline constexpr ItemField firstSample = ITEM_FIELD(Sensitivity1); // of the span that begins here
inline constexpr ItemField endSample = ITEM_FIELD(Sensitivity2);   // of the next span

}
