// Copies of lists and of the objects that data trees and files can hold: arrays and images of plain items,
// and strings.
#pragma once

#include "Platform/Class.h"
#include "Platform/zImage.h"

// The object behind a handle of any class.
template <class T> zObject* asObject(T* handle) { return reinterpret_cast<zObject*>(handle); }

// 1 to 3 for arrays, 0 for other objects.
z32s rankOf(const void* object);
// An array of zeroed items. Lengths beyond the rank aren't used.
zResult makeArray(zObject** array, z32s rank, zType* itemType, const z64s (&lengths)[3], zAlloc* allocator);

// Whether it is an object of these classes and holds no handles or addresses.
bool isPlainData(const void* object);
zResult copyObject(zObject** copy, const void* object, zAlloc* allocator);

// Puts a copy of the list in the place of the target's. Without a source the target keeps its own.
zResult copyList(Owned<zArrayList>& target, const zArrayList* source);
