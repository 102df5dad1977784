// What a data tree looks like inside, for the code that stores it.
#pragma once

#include "Platform/Class.h"
#include "Platform/Pool.h"
#include "Platform/zDataTree.h"

#include <string_view>

enum class ValueKind : z8u { none, signed32, unsigned32, signed64, float64, object };

struct zDataItem {
    Buffer<char> name; // with its terminator
    ValueKind kind = ValueKind::none;
    z64u bits = 0; // of a number, filled up with zeros
    Owned<zObject> object;

    z64s index = 0; // among the tree's items
    zDataItem* parent = nullptr;
    zDataItem* firstChild = nullptr;
    zDataItem* lastChild = nullptr;
    zDataItem* next = nullptr;
};

inline std::string_view nameOf(const zDataItem& item) {
    return {item.name.data(), z64u(item.name.size() - 1)};
}

struct zDataTree : zObject {
    Pool<zDataItem> items; // the root first, and parents before their children
};

// Appends a child, or makes the root for a null parent.
zResult addDataItem(zDataTree* tree, zDataItem* parent, std::string_view name, zDataItem** item);
