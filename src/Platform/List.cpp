/*
 * Keeps items of one size in a single block and moves them as raw bytes. Adding and clearing are
 * built on inserting and shortening, and the count changes only after the bytes are in place.
 * Insertion enlarges the block when it is full, while removal and shortening keep it as it is.
 */
#include "Platform/Array.x.h"

#include "Platform/Class.h"

#include <cstring>

static constinit zType zArrayListRecord = builtInClass<zArrayList>("zArrayList");
zType* xxzArrayList_type = &zArrayListRecord;

namespace {

bool isItem(const zArrayList* list, z64s index) { return list && index >= 0 && index < list->count; }

char* itemAt(const zArrayList* list, z64s index) { return list->data + index * list->itemSize; }

// Moves the items to larger storage. The old one is left to the caller.
zResult grow(zArrayList* list) {
    // At least doubles the block and starts with room for 8 items: with items of 4 bytes it goes
    // from 0 to 32 to 64 bytes. One call is therefore enough for one more item.
    const z64u capacity = std::max(list->capacity * 2, z64u(list->itemSize) * 8);
    void* larger = allocateFrom(list->allocator, capacity);
    if (!larger) return zFailure_NoMemory;
    std::memcpy(larger, list->data, list->bytes());
    list->data = static_cast<char*>(larger);
    list->capacity = capacity;
    return 1;
}

}

zResult zArrayList_Construct(zArrayList** list, zType* itemType, z64s capacity, zAlloc* allocator) {
    return constructBuiltIn(list, allocator, [&](zArrayList& empty) {
        return makeStorage(empty, itemType, std::max<z64s>(capacity, 0));
    });
}

zResult zArrayList_Insert(zArrayList* list, z64s index, const void* item) {
    if (!list || !item || index < 0 || index > list->count) return zFailure_BadArgument;
    const z64u size = z64u(list->itemSize);
    const auto* source = static_cast<const char*>(item); // may be an item of this list
    char* outgrown = nullptr;
    if (list->bytes() + size > list->capacity) {
        outgrown = list->data;
        TRY(grow(list));
    }
    char* place = itemAt(list, index);
    char* end = itemAt(list, list->count);
    std::memmove(place + size, place, z64u(end - place));
    // The tail has moved up to make a gap, and an item taken from it went along. With 4-byte
    // items, inserting item 2 at index 1 finds it at byte 12 instead of 8. After growth, an item
    // of this list is still read from the old block, where nothing moved.
    if (source >= place && source < end) source += size;
    std::memcpy(place, source, size);
    // Only now, since the source may lie in the old block. The address is null when the list
    // didn't grow.
    releaseTo(list->allocator, outgrown);
    ++list->count;
    return 1;
}

zResult zArrayList_Add(zArrayList* list, const void* item) {
    return zArrayList_Insert(list, zArrayList_Count(list), item);
}

zResult zArrayList_Remove(zArrayList* list, z64s index) {
    if (!isItem(list, index)) return zFailure_BadArgument;
    char* place = itemAt(list, index);
    char* next = place + list->itemSize;
    std::memmove(place, next, z64u(itemAt(list, list->count) - next));
    --list->count;
    return 1;
}

zResult zArrayList_SetItem(zArrayList* list, z64s index, const void* item) {
    if (!isItem(list, index) || !item) return zFailure_BadArgument;
    // The item may be the one already at this place, so the ranges may overlap.
    std::memmove(itemAt(list, index), item, z64u(list->itemSize));
    return 1;
}

zResult zArrayList_Assign(zArrayList* destination, const zArrayList* source) {
    if (!destination || !source) return zFailure_BadArgument;
    return assignItems(*destination, *source);
}

zResult zArrayList_Clear(zArrayList* list) { return zArrayList_Shorten(list, 0); }

zResult zArrayList_Shorten(zArrayList* list, z64s count) {
    if (!list || count < 0) return zFailure_BadArgument;
    // Never lengthens: 10 on a list of 3 items leaves 3. The storage is kept for later items.
    list->count = std::min(list->count, count);
    return 1;
}

zType* zArrayList_ItemType(const zArrayList* list) { return list ? list->itemType : nullptr; }
z64s zArrayList_Count(const zArrayList* list) { return list ? list->count : 0; }
void* zArrayList_Data(const zArrayList* list) { return list ? list->data : nullptr; }
// The address holds only until the list grows, and after an insertion or removal it may show
// another item.
void* zArrayList_Item(const zArrayList* list, z64s index) {
    return isItem(list, index) ? itemAt(list, index) : nullptr;
}
