// Points that are constructed from two other elements.
#pragma once

#include "InfoManage/Items/RvoElementItem.h"

// What RvoElementItem_UpdateItemCoordinate does, with places of the two references that may be in a frame of
// the caller's.
zResult constructPointAt(RvoElementItem* item, RvoElementItem* second, const RvoCoordinate& firstPlace,
                         const RvoCoordinate& otherPlace);
// Where that puts the point. False when there is none.
bool findConstructedPoint(const RvoElementItem& item, const RvoCoordinate& firstPlace,
                          const RvoCoordinate& otherPlace, zPoint3d64f* point);
// How many times as far as its two references the point is off, when these are off where they end: lines that
// are nearly parallel meet somewhere. HUGE_VAL without a point.
z64f loosenessOf(const RvoElementItem& item, const RvoCoordinate& firstPlace,
                 const RvoCoordinate& otherPlace);
