// What the general settings mean for drilled holes.
#pragma once

#include "InfoManage/Items/ItemField.h"

namespace holeItem {

inline constexpr ItemField output = ITEM_FIELD(Sensitivity1);
inline constexpr ItemField isUpright = ITEM_FIELD(Decision1); // the axis is the normal of the plane around

}
