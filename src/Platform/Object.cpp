/*
 * Manages the life that objects have in common: allocation with a header, shared ownership by a
 * reference count, and release through the class's own method. An object starts with one
 * reference, sharing adds one, and destroying takes one away and frees the object with the last.
 * Type checks walk the chain of base classes, and failed casts go to a replaceable handler that
 * all threads share.
 */
#include "Platform/Class.h"
#include "Platform/Memory.x.h"
#include "Platform/Type.x.h"

#include <atomic>
#include <cstdio>
#include <cstring>

constinit zType zObjectRecord{"zObject", nullptr, sizeof(zObject), true};
zType* xxzObject_type = &zObjectRecord;

namespace {

std::atomic_ref<z32s> referencesOf(const void* object) {
    return std::atomic_ref(const_cast<zObject*>(static_cast<const zObject*>(object))->references);
}

constinit std::atomic<zCastFailHandler> castFailHandler{nullptr};

}

// ---- life

zResult xzObject_Allocate(zObject** object, zType* type, zAlloc* allocator) {
    if (!type) return zFailure_NotStarted;
    if (!object || !type->isClass) return zFailure_BadArgument;
    void* memory = allocateFrom(allocator, type->size);
    if (!memory) return zFailure_NoMemory;
    *object = new (memory) zObject{type, allocator, 1, 0};
    return 1;
}

zResult zObject_Share(void* object) {
    if (!object) return zFailure_BadArgument;
    // Relaxed order is enough: the caller must already hold a reference, so the object can't go
    // meanwhile.
    referencesOf(object).fetch_add(1, std::memory_order_relaxed);
    return 1;
}

zResult xzObject_DestroyImpl(void* object) {
    // fetch_sub gives the count from before: 2 means another owner remains, 1 that this was the
    // last. acq_rel lets the last owner see what the others wrote before they let go.
    if (!object || referencesOf(object).fetch_sub(1, std::memory_order_acq_rel) > 1) return 1;
    const auto* header = static_cast<const zObject*>(object);
    const auto release = reinterpret_cast<zResult (*)(void*)>(findMethod(header->type, zMethod_VRelease));
    const zResult status = release ? release(object) : 1;
    // The allocator is read from the header after the class's method ran, so that method must
    // leave the header intact. The memory goes back even if the method reports a failure.
    releaseTo(header->allocator, object);
    return status;
}

zResult xzObject_DestroyAndClear(void* handle) {
    if (!handle) return 1;
    void* object;
    std::memcpy(&object, handle, sizeof object);
    // Cleared first, so the handle is already null while the object is released.
    std::memset(handle, 0, sizeof object);
    return xzObject_DestroyImpl(object);
}

z32s zObject_References(const void* object) { return object ? referencesOf(object).load() : 0; }

zAlloc* zObject_Allocator(const void* object) {
    return object ? static_cast<const zObject*>(object)->allocator : nullptr;
}

z64s zObject_Size(const void* object) {
    if (!object) return 0;
    const zType* type = static_cast<const zObject*>(object)->type;
    const auto size = reinterpret_cast<z64s (*)(const void*)>(findMethod(type, zMethod_VSize));
    return size ? size(object) : z64s(type->size);
}

// ---- type checks

zBool xzCastClass_ObjectIs(const void* object, zType* type) {
    if (!object || !type) return 0;
    const zType* own = static_cast<const zObject*>(object)->type;
    while (own && own != type) own = own->base;
    return own != nullptr;
}

zCastFailHandler xzBaseLib_SetCastFailHandler(zCastFailHandler handler) {
    return castFailHandler.exchange(handler);
}

void* xzBaseLib_CastFailHandler(void* object, zType* type, const char* file, z32s line) {
    // Read once into a local, so that a handler removed by another thread can't turn null between
    // the test and the call.
    if (const zCastFailHandler handler = castFailHandler) return handler(object, file, line);
    std::fprintf(stderr, "%s:%d: the object is no %s\n", file, line, type ? type->name : "registered class");
    return type ? object : nullptr;
}
