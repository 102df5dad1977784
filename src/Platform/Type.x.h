// The records behind type handles.
#pragma once

#include "Platform/Class.h"

constexpr z32s methodCount = 8;

struct zType {
    using Method = zResult (*)(void* object); // called through its true type

    const char* name = "";
    zType* base = nullptr;
    z64u size = 0;        // of an instance, or of an item
    bool isClass = false; // items are handles to its objects
    Method methods[methodCount] = {};
};

extern zType zObjectRecord;
zType* findItemType(const char* name); // "z16s" and the like, or null

// The record of a class that the layer itself brings. It needs no registration:
//     static constinit zType zFileRecord = builtInClass<zFile>("zFile");
//     zType* xxzFile_type = &zFileRecord;
template <class T> constexpr zType builtInClass(const char* name, zType* base = &zObjectRecord) {
    zType type{name, base, sizeof(T), true};
    type.methods[zMethod_VRelease] = [](void* object) { return releaseFields(static_cast<T*>(object)); };
    return type;
}

// Like construct, but a failure leaves the handle as it was: that is how the layer's own constructors do it.
template <class T, class Init> zResult constructBuiltIn(T** handle, zAlloc* allocator, Init&& init) {
    if (!handle) return zFailure_BadArgument;
    T* made;
    TRY(construct(&made, allocator, init));
    *handle = made;
    return 1;
}
template <class T> zResult constructBuiltIn(T** handle, zAlloc* allocator) {
    return constructBuiltIn(handle, allocator, [](T&) -> zResult { return 1; });
}

// For the layer's functions that report a status: 0 would read as "not found", so a null object is a failure.
#define CHECK_BUILT_IN(object)                                                                               \
    if (!isObject(object, __FILE__, __LINE__)) return zFailure_BadArgument

// The class's own method or an inherited one; null when there is neither.
void (*findMethod(const zType* type, z32s slot))();
