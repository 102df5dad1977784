// How definitions get into a list.
#pragma once

#include "InfoManage/Definitions/JobSettingTables.h"
#include "Platform/Class.h"

// Leaves the definition to the list.
zResult addDefinition(zArrayList* list, Owned<RvoElemDefine>& definition);
// Those settings of a table that the job offers.
zResult addSettings(RvoElement* element, zArrayList* list, const SettingTable& table, z32s index = 0);
// What an item offers, into the list of the whole job.
zResult addItemSettings(RvoElement* element, RvoElementItem* item);
