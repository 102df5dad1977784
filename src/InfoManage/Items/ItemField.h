// General settings of items under the names that they have for one kind of tool. An item has a fixed set of
// fields, which every kind uses as it likes: each kind has a header here that says how, such as PlaneItem.h.
// The builders of items, the tool and its tests go by those names.
//
// A tool's new setting needs a name there. If jobs set it, it also needs a line in the tool's parameter set
// (InfoManage/ToolParams) and a COPY_TO where its items are made (ElementTree); if users see it, a row among
// the labels of its field (InfoManage/Definitions/RvoElemDefineNumbers.cpp, ...Choices.cpp or
// ...Switches.cpp).
#pragma once

#include "InfoManage/Items/RvoElementItem.x.h"

template <class T> struct ItemField {
    T RvoElementItemParams::*field;
    z32s editSlot; // offers it to the host

    T& in(RvoElementItemParams& block) const { return block.*field; }
    const T& in(const RvoElementItemParams& block) const { return block.*field; }
    T of(const RvoElementItem* item) const { return item->block.*field; }
    // What the item states, or else its group.
    T of(const RvoElementItem* item, const RvoElementItem* group) const {
        return of(item) > 0 ? of(item) : of(group);
    }
    // The value, and that the host sees it.
    zResult offer(RvoElementItem* item, T value, z8u slotFlags = offeredAndShown) const {
        TRY(RvoElementItem_SetEditItemValue(item, editSlot, slotFlags));
        in(item->block) = value;
        return 1;
    }
};

// constexpr ItemField tolerance = ITEM_FIELD(StartAngle);
#define ITEM_FIELD(field)                                                                                    \
    { &RvoElementItemParams::field, editSlot##field }

// Keeps the features of the item's pose in use, for items of any kind.
inline constexpr ItemField usesPoseFeatures = ITEM_FIELD(Decision4);
