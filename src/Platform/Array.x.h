// What arrays and lists look like inside, for code that changes their size in place.
#pragma once

#include "Platform/Class.h"
#include "Platform/Memory.x.h"
#include "Platform/Type.x.h"

struct Container : zObject {
    zType* itemType = nullptr;
    z64s itemSize = 0;
    z64s count = 0;
    char* data = nullptr;
    z64u capacity = 0; // of the data, in bytes

    ~Container() { releaseTo(allocator, data); } // the items stay alive
    z64u bytes() const { return z64u(count) * z64u(itemSize); }
};

struct Array : Container {
    z64s lengths[3] = {}; // those beyond its dimensions are 1
};
struct zArray1 : Array {};
struct zArray2 : Array {};
struct zArray3 : Array {};
struct zArrayList : Container {};

// Sets the item type of a new container and gives it zeroed storage for `count` items.
zResult makeStorage(Container& container, zType* itemType, z64s count);

// Takes the item type and the items of another container. On failure it stays as it was.
zResult assignItems(Container& destination, const Container& source);
