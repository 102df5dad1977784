// Items as texts.
#pragma once

#include "InfoManage/Items/MapStore.h"

#include <string>

// "label command" of an item, then the references in use and all of them.
inline std::string tree(RvoElementItem* item) {
    std::string text = RvoElementItem_Label(item) + (" " + std::to_string(RvoElementItem_Command(item)));
    const Items<RvoElementItem*> children = references(item);
    if (!children.count) return text;
    text += " " + std::to_string(RvoElementItem_RefItemCount(item)) + "(";
    for (RvoElementItem* child : children) text += (child == children[0] ? "" : ", ") + tree(child);
    return text + ")";
}

// "slot flags" of all slots that are offered.
inline std::string slots(RvoElementItem* item) {
    std::string text;
    for (z32s slot = 0; slot < editSlotCount; ++slot)
        if (const z32s flags = RvoElementItem_EditItemValue(item, slot))
            text += (text.empty() ? "" : ", ") + std::to_string(slot) + " " + std::to_string(flags);
    return text;
}
