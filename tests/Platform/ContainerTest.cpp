/*
 * Exercises arrays of one, two and three dimensions and a growing list, from construction to
 * release. The tests build containers in Owned handles, change them, then read the items back
 * through typed views and compare them with plain C++ values. Calls return 1 on success, and a
 * refused call must leave the container or the handle as it was. The last test turns to containers
 * of object handles, where releasing the container and releasing what it refers to are separate
 * steps.
 */
#include "Library.h"

#include <limits>
#include <string>
#include <vector>

namespace {

constexpr z64s huge = std::numeric_limits<z64s>::max();

// ---- arrays

TEST(ArrayTest, ItemsAreZeroInOneBlockOfTheGivenShape) {
    Owned<zArray1> line;
    Owned<zArray2> map;
    Owned<zArray3> cube;
    ASSERT_EQ(zArray1_Construct(line.out(), xxz8u_type, 0, nullptr), 1);
    ASSERT_EQ(zArray2_Construct(map.out(), xxzPoint3d32f_type, 700, 900, nullptr), 1);
    ASSERT_EQ(zArray3_Construct(cube.out(), xxz16s_type, 2, 3, 5, nullptr), 1);

    EXPECT_EQ(zArray_Count(line), 0);
    EXPECT_EQ(zArray_Length(map, 0), 700);
    EXPECT_EQ(zArray_Length(map, 1), 900);
    EXPECT_EQ(zArray_ItemType(map), xxzPoint3d32f_type);
    EXPECT_EQ(zArray_ItemSize(map), 12);
    EXPECT_EQ(zArray_Count(cube), 30);
    EXPECT_EQ(zArray_Length(cube, 2), 5);

    auto isZero = [&] {
        const auto* bytes = static_cast<const char*>(zArray_Data(map));
        return std::all_of(bytes, bytes + 700 * 900 * 12, [](char byte) { return byte == 0; });
    };
    EXPECT_TRUE(isZero());
    // Fresh memory is zero already, so it's dirtied first; otherwise zArray2_Zero could pass by
    // doing nothing.
    zMemSet(zArray_Data(map), 0xFF, 700 * 900 * 12);
    EXPECT_EQ(zArray2_Zero(map), 1);
    EXPECT_TRUE(isZero());
}

TEST(ArrayTest, LengthsThatCannotBeFailAndWriteNoHandle) {
    // The sizes fail for different reasons. -3 by -3 has a positive product of 9, so the signs
    // need their own check. huge / 4 items fit a 64-bit count, but at 8 bytes each they come to
    // 2^64 - 8. 2^31 by 2^31 items of 8 bytes make 2^65, which wraps to 0. 2^30 by 2^30 single
    // bytes don't overflow, yet 2^60 bytes can't be had.
    struct {
        zType* type;
        z64s rows, columns;
    } const refused[] = {{xxz8u_type, -1, 10},
                         {xxz8u_type, 10, -1},
                         {xxz8u_type, -3, -3},
                         {xxz8u_type, huge, 3},
                         {xxz64f_type, huge / 4, 1},
                         {xxz64f_type, z64s(1) << 31, z64s(1) << 31},
                         {xxz8u_type, z64s(1) << 30, z64s(1) << 30},
                         {nullptr, 1, 1}};
    Owned<zArray2> kept;
    ASSERT_EQ(makeMap<z8u>(kept, 1, 1), 1);
    for (const auto& [type, rows, columns] : refused) {
        // The handle starts out pointing at a live map, so clearing it on failure would be noticed
        // as well as overwriting it.
        zArray2* map = kept;
        EXPECT_LT(zArray2_Construct(&map, type, rows, columns, nullptr), 0) << rows << " x " << columns;
        EXPECT_EQ(map, kept) << rows << " x " << columns;
    }
}

TEST(ArrayTest, AssigningTakesTypeShapeAndItemsAndSharesNothing) {
    Owned<zArray2> from, to;
    ASSERT_EQ(makeMap<z16u>(to, 5, 1), 1);
    for (const z64s rows : {2, 50, 3}) { // growing, then shrinking
        ASSERT_EQ(makeMap<z32s>(from, rows, 4), 1);
        const Map<z32s> source = mapOf<z32s>(from);
        for (z64s i = 0; i < source.count(); ++i) source.data[i] = z32s(i + 1);

        EXPECT_EQ(zArray2_Assign(to, from), 1);
        // Item (1, 3) is number 7 of the block, counted from 0, and holds 8. The copy must still
        // hold 8 after this write.
        source.at(1, 3) = -1;
        EXPECT_EQ(zArray_ItemType(to), xxz32s_type);
        const Map<z32s> copy = mapOf<z32s>(to);
        ASSERT_EQ(copy.rows, rows);
        ASSERT_EQ(copy.columns, 4);
        for (z64s i = 0; i < copy.count(); ++i) ASSERT_EQ(copy.data[i], i + 1);
    }
    EXPECT_EQ(xzArray2_Assign(to, to), 1);
    EXPECT_EQ(mapOf<z32s>(to).at(2, 3), 12);
}

TEST(ArrayTest, AppendedItemsAreZeroAndANegativeCountShortens) {
    Owned<zArray1> array;
    ASSERT_EQ(makeArray<z32s>(array, 3), 1);
    std::fill_n(itemsOf<z32s>(array.get()).data, 3, 7);
    // The count goes from 3 to 1, 2 and 7. Items 1 and 2 held a 7 before they were cut off and
    // must come back as 0.
    for (const z64s change : {-2, 1, 5}) ASSERT_EQ(zArray1_Append(array, z64u(change)), 1);
    const Items<z32s> items = itemsOf<z32s>(array.get());
    ASSERT_EQ(items.count, 7);
    EXPECT_EQ(zArray_Length(array, 0), 7);
    for (z32s i = 0; i < 7; ++i) EXPECT_EQ(items[i], i == 0 ? 7 : 0);
    // Taking 8 from 7 would leave -1 items, and 2^62 items of 4 bytes make 2^64, which wraps to 0.
    EXPECT_NE(zArray1_Append(array, z64u(-8)), 1);
    EXPECT_NE(zArray1_Append(array, z64u(1) << 62), 1);
    EXPECT_EQ(zArray_Count(array), 7);
}

TEST(ArrayTest, ContainersOfDifferentKindAreNotOfEachOthersClass) {
    zType* const types[] = {xxzArray1_type, xxzArray2_type, xxzArray3_type, xxzArrayList_type};
    Owned<zObject> objects[4];
    zArray1_Construct(reinterpret_cast<zArray1**>(objects[0].out()), xxz8u_type, 1, nullptr);
    zArray2_Construct(reinterpret_cast<zArray2**>(objects[1].out()), xxz8u_type, 1, 1, nullptr);
    zArray3_Construct(reinterpret_cast<zArray3**>(objects[2].out()), xxz8u_type, 1, 1, 1, nullptr);
    zArrayList_Construct(reinterpret_cast<zArrayList**>(objects[3].out()), xxz8u_type, 1, nullptr);
    for (int object = 0; object < 4; ++object)
        for (int type = 0; type < 4; ++type)
            EXPECT_EQ(xzCastClass_ObjectIs(objects[object], types[type]), object == type) << object << type;
}

// ---- lists

std::vector<z32s> numbersIn(const zArrayList* list) {
    const Items<z32s> items = itemsOf<z32s>(list);
    return {items.begin(), items.end()};
}

TEST(ListTest, KeepsTheOrderThroughEveryEdit) {
    Owned<zArrayList> list;
    ASSERT_EQ(zArrayList_Construct(list.out(), xxz32s_type, -5, nullptr), 1);
    auto insert = [&](z64s index, z32s value) { return zArrayList_Insert(list, index, &value); };
    for (const z32s value : {1, 2, 3}) EXPECT_EQ(zArrayList_Add(list, &value), 1);
    EXPECT_EQ(insert(0, 10), 1);
    EXPECT_EQ(insert(2, 20), 1);
    EXPECT_EQ(insert(5, 30), 1);
    EXPECT_EQ(numbersIn(list), (std::vector<z32s>{10, 1, 20, 2, 3, 30}));

    const z32s nine = 9;
    EXPECT_EQ(zArrayList_Remove(list, 0), 1);
    EXPECT_EQ(zArrayList_Remove(list, 4), 1);
    EXPECT_EQ(zArrayList_SetItem(list, 1, &nine), 1);
    EXPECT_EQ(numbersIn(list), (std::vector<z32s>{1, 9, 2, 3}));

    // With four items left, 4 is the first index that names no item. Inserting still accepts it as
    // the end, so the refused insertion further down uses 5.
    for (const z64s outside : {-1, 4}) {
        EXPECT_LT(zArrayList_Remove(list, outside), 0);
        EXPECT_LT(zArrayList_SetItem(list, outside, &nine), 0);
        EXPECT_EQ(zArrayList_Item(list, outside), nullptr);
    }
    EXPECT_LT(insert(5, 1), 0);
    EXPECT_LT(insert(-1, 1), 0);
    EXPECT_EQ(zArrayList_Shorten(list, 7), 1);
    EXPECT_EQ(numbersIn(list).size(), 4u);
    EXPECT_EQ(zArrayList_Shorten(list, 2), 1);
    EXPECT_EQ(numbersIn(list), (std::vector<z32s>{1, 9}));
    EXPECT_EQ(zArrayList_Clear(list), 1);
    EXPECT_EQ(zArrayList_Count(list), 0);
}

TEST(ListTest, ItsOwnItemsCanBeInsertedAgainWhileItGrows) {
    Owned<zArrayList> list;
    ASSERT_EQ(makeList<z32s>(list, 1), 1);
    std::vector<z32s> expected;
    for (z32s value = 0; value < 200; ++value) {
        ASSERT_EQ(zArrayList_Add(list, &value), 1);
        expected.push_back(value);
        // The last item lies behind the place of insertion and moves on, the first one doesn't.
        for (const z64s source : {zArrayList_Count(list) - 1, z64s(0)}) {
            // Each round adds three items. In the second round the list is 0, 0, 0, 1, so the last
            // item at 3 goes in at 1, and then the first goes in at 1 too, giving 0, 0, 1, 0, 0,
            // 1.
            const z64s place = source ? source / 2 : 1;
            // The source pointer lies inside the list's own storage, so the value has to survive
            // both the growth and the shifting of items.
            ASSERT_EQ(zArrayList_Insert(list, place, zArrayList_Item(list, source)), 1);
            expected.insert(expected.begin() + place, z32s(expected[z64u(source)]));
        }
    }
    EXPECT_EQ(numbersIn(list), expected);
}

TEST(ListTest, ItsDataStaysInPlaceUpToTheRequestedCapacity) {
    Owned<zArrayList> list;
    ASSERT_EQ(makeList<z64f>(list, 1000), 1);
    // This pointer has to stay valid while the count is within the capacity asked for, and
    // clearing must not give the storage back.
    const void* data = zArrayList_Data(list);
    for (z64f value = 0; value < 1000; ++value) zArrayList_Add(list, &value);
    EXPECT_EQ(zArrayList_Data(list), data);
    zArrayList_Clear(list);
    EXPECT_EQ(zArrayList_Data(list), data);
}

TEST(ListTest, AssigningReplacesItemsAndItemType) {
    Owned<zArrayList> from, to;
    ASSERT_EQ(makeList<z32s>(from), 1);
    ASSERT_EQ(makeList<z8u>(to), 1);
    // The 8-bit list reads one byte per added value. After the assignment it has to read four,
    // which adding 50 puts to use.
    for (z32s value = 0; value < 50; ++value) zArrayList_Add(from, &value), zArrayList_Add(to, &value);
    EXPECT_EQ(zArrayList_Assign(to, from), 1);
    EXPECT_EQ(zArrayList_ItemType(to), xxz32s_type);
    EXPECT_EQ(numbersIn(to), numbersIn(from));
    const z32s more = 50;
    EXPECT_EQ(zArrayList_Add(to, &more), 1);
    EXPECT_EQ(numbersIn(to).back(), 50);
    EXPECT_EQ(zArrayList_Count(from), 50);
}

// ---- containers of objects

TEST(ListTest, OnlyDestroyingWithItemsDestroysThem) {
    Owned<zString> text;
    ASSERT_EQ(zString_Construct(text.out(), "alive", nullptr), 1);
    zObject_Share(text); // one reference for the container that ends with its items
    zString* const handles[] = {nullptr, text, nullptr};

    Owned<zArrayList> list;
    ASSERT_EQ(makeList<zString*>(list), 1);
    for (zString* const& handle : handles) zArrayList_Add(list, &handle);
    EXPECT_EQ(zArrayList_Remove(list, 0), 1);
    Owned<zArray1> array;
    ASSERT_EQ(makeArray<zString*>(array, 3), 1);
    // Slots 0 and 1 stay null from construction, so destroying with items has to pass over them to
    // reach the text.
    itemsOf<zString*>(array)[2] = text;

    // The list still held the text, but a plain release leaves its items alone, so the count stays
    // at 2.
    list.reset();
    EXPECT_EQ(zObject_References(text), 2);
    EXPECT_EQ(zDestroyWithItems(array.release()), 1);
    EXPECT_EQ(zObject_References(text), 1);
    EXPECT_STREQ(zString_Text(text), "alive");
}

}
