// What the general settings mean for sections of meshes. The item's pose is the plane, its dimension the
// region in it.
#pragma once

#include "InfoManage/Items/ItemField.h"

namespace sectionItem {

inline constexpr ItemField usesTemplate = ITEM_FIELD(Decision1);
inline constexpr ItemField searchWidth = ITEM_FIELD(FilterWidth); // to either side of the template, mm

// A section without a template states these, the next one with a template keeps to them.
inline constexpr ItemField columns = ITEM_FIELD(Sensitivity1);
inline constexpr ItemField rows = ITEM_FIELD(Sensitivity2);
inline constexpr ItemField spacing = ITEM_FIELD(LowThreshold); // of the points and of the grid, mm

}
