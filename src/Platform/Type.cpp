#include "Platform/Type.x.h"

#include "Platform/Class.h"

#include <atomic>

#define ITEM_TYPE(Name, size)                                                                                \
    static constinit zType Name##Record{#Name, nullptr, size};                                               \
    zType* xx##Name##_type = &Name##Record

ITEM_TYPE(z8s, 1);
ITEM_TYPE(z8u, 1);
ITEM_TYPE(z16s, 2);
ITEM_TYPE(z16u, 2);
ITEM_TYPE(z32s, 4);
ITEM_TYPE(z32u, 4);
ITEM_TYPE(z64s, 8);
ITEM_TYPE(z64u, 8);
ITEM_TYPE(z32f, 4);
ITEM_TYPE(z64f, 8);
ITEM_TYPE(zChar, 1);
ITEM_TYPE(zPointer, 8);
ITEM_TYPE(zPoint16s, sizeof(zPoint16s));
ITEM_TYPE(zPoint32s, sizeof(zPoint32s));
ITEM_TYPE(zPoint32f, sizeof(zPoint32f));
ITEM_TYPE(zPoint64f, sizeof(zPoint64f));
ITEM_TYPE(zPoint3d16s, sizeof(zPoint3d16s));
ITEM_TYPE(zPoint3d32s, sizeof(zPoint3d32s));
ITEM_TYPE(zPoint3d32f, sizeof(zPoint3d32f));
ITEM_TYPE(zPoint3d64f, sizeof(zPoint3d64f));
ITEM_TYPE(zRgb, sizeof(zRgb));
ITEM_TYPE(zArgb, sizeof(zArgb));
ITEM_TYPE(zText32, sizeof(zText32));
ITEM_TYPE(zText64, sizeof(zText64));
ITEM_TYPE(zText256, sizeof(zText256));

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
