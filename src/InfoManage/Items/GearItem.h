// What the general settings mean for groups of teeth.
#pragma once

#include "InfoManage/Items/ItemField.h"

namespace gearItem {

inline constexpr ItemField usesGroup = ITEM_FIELD(Decision);      // the teeth go by the group's pose and size
inline constexpr ItemField toothShape = ITEM_FIELD(Sensitivity1); // 0: free form, 1: template, 2: circular

}
