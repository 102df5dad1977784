// What users are to know of an area or a profile. The texts go on behind the item's name.
#pragma once

#include "InfoManage/Items/RvoElementItem.h"

zResult refuseItem(RvoElementItem* item, const char* reason); // why it wasn't measured
zResult remarkOn(RvoElementItem* item, const char* remark);   // of one that was

// Says when heights lie so few steps off their mean that the steps decide: rounded ones lie a quarter off.
zResult tellOfSteps(RvoElementItem* item, z64f steps);
