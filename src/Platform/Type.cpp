#include "Platform/Type.x.h"

#include "Platform/Class.h"

#include <atomic>

using zPointer = void*;

// clang-format off
#define FOR_ITEM_TYPES(use)                                                                                  \
    use(z8s) use(z8u) use(z16s) use(z16u) use(z32s) use(z32u) use(z64s) use(z64u) use(z32f) use(z64f)        \
    use(zChar) use(zPointer) use(zPoint16s) use(zPoint32s) use(zPoint32f) use(zPoint64f)                     \
    use(zPoint3d16s) use(zPoint3d32s) use(zPoint3d32f) use(zPoint3d64f)                                      \
    use(zRgb) use(zArgb) use(zText32) use(zText64) use(zText256)
// clang-format on

#define DEFINE_ITEM_TYPE(Name)                                                                               \
    static constinit zType Name##Record{#Name, nullptr, sizeof(Name)};                                       \
    zType* xx##Name##_type = &Name##Record;
FOR_ITEM_TYPES(DEFINE_ITEM_TYPE)

zType* findItemType(const char* name) {
#define ITEM_RECORD(Name) &Name##Record,
    static constexpr zType* types[] = {FOR_ITEM_TYPES(ITEM_RECORD)};
    for (zType* type : types)
        if (zStrEquals(type->name, name)) return type;
    return nullptr;
}

namespace {

struct BytesType {
    zType type;
    BytesType* next;
};
constinit std::atomic<BytesType*> bytesTypes[64]; // by size; records are only ever added

}

zType* zBytes_GetType(z64u size) {
    std::atomic<BytesType*>& list = bytesTypes[size % std::size(bytesTypes)];
    BytesType* first = list.load(std::memory_order_acquire);
    BytesType* made = nullptr;
    for (;;) {
        for (BytesType* known = first; known; known = known->next) {
            if (known->type.size != size) continue;
            delete made;
            return &known->type;
        }
        if (!made) made = new (std::nothrow) BytesType{{"zBytes", nullptr, size}, nullptr};
        if (!made) return nullptr;
        made->next = first;
        if (list.compare_exchange_strong(first, made, std::memory_order_acq_rel)) return &made->type;
    }
}

void (*findMethod(const zType* type, z32s slot))() {
    while (type && !type->methods[slot]) type = type->base;
    return type ? reinterpret_cast<void (*)()>(type->methods[slot]) : nullptr;
}

zResult xzType_AddVMethod(zType* type, z32s slot, void (*function)(), const char*) {
    if (!type || !function || slot < 0 || slot >= methodCount) return zFailure_BadArgument;
    type->methods[slot] = reinterpret_cast<zType::Method>(function);
    return 1;
}

zBool zType_Overrides(zType* type, z32s slot) {
    return type && slot >= 0 && slot < methodCount && type->methods[slot];
}

const char* zType_Name(zType* type) { return type ? type->name : ""; }

z64s zType_Size(zType* type) {
    if (!type) return 0;
    return type->isClass ? z64s(sizeof(void*)) : z64s(type->size);
}

zBool zType_IsReference(zType* type) { return type && type->isClass; }
