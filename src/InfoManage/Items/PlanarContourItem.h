// What the general settings mean for planar contours: for the item, for the planes of its groups, and for
// their faces.
#pragma once

#include "InfoManage/Items/ItemField.h"

namespace planarContourItem {

inline constexpr ItemField fitsMotion = ITEM_FIELD(Decision); // when one sensor runs
inline constexpr ItemField fitsDistance = ITEM_FIELD(Decision1);
inline constexpr ItemField showsProfiles = ITEM_FIELD(Decision2);
inline constexpr ItemField keepsMaps = ITEM_FIELD(Decision3);
inline constexpr ItemField distance = ITEM_FIELD(FilterWidth); // of the bands from the reference line, mm
inline constexpr ItemField bandWidth = ITEM_FIELD(AngleMin);   // of a plane's faces, mm
inline constexpr ItemField weight = ITEM_FIELD(Deviation);     // of a face, when all sensors run

}
