// Items for tests.
#pragma once

#include "Library.h"

#include "InfoManage/Items/RvoElementItem.h"

inline Owned<RvoElementItem> makeItem(z32s type = RvoItemType_None, z32s id = 0xFFFF) {
    Owned<RvoElementItem> item;
    EXPECT_EQ(RvoElementItem_Construct(item.out(), nullptr), 1);
    RvoElementItem_SetType(item, type);
    RvoElementItem_SetID(item, id);
    return item;
}

template <class T> zArrayList* newList(std::initializer_list<T> values) {
    Owned<zArrayList> list;
    EXPECT_EQ(makeList<T>(list), 1);
    for (const T& value : values) EXPECT_EQ(zArrayList_Add(list, &value), 1);
    return list.release();
}
