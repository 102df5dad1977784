// Points that are constructed from two other elements.
#pragma once

#include "InfoManage/Items/RvoElementItem.h"

// What RvoElementItem_UpdateItemCoordinate does, with places of the two references that may be in a frame of
// the caller's.
zResult constructPointAt(RvoElementItem* item, RvoElementItem* second, const RvoCoordinate& firstPlace,
                         const RvoCoordinate& otherPlace);
