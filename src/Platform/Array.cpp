#include "Platform/Array.x.h"

#include "Platform/Class.h"

#include <cstring>

static constinit zType zArray1Record = builtInClass<zArray1>("zArray1");
static constinit zType zArray2Record = builtInClass<zArray2>("zArray2");
static constinit zType zArray3Record = builtInClass<zArray3>("zArray3");
zType* xxzArray1_type = &zArray1Record;
zType* xxzArray2_type = &zArray2Record;
zType* xxzArray3_type = &zArray3Record;

// ---- what arrays and lists share

zResult makeStorage(Container& container, zType* itemType, z64s count) {
    if (!itemType) return zFailure_NotStarted;
    const z64s itemSize = zType_Size(itemType);
    z64s bytes;
    if (count < 0 || __builtin_mul_overflow(count, itemSize, &bytes)) return zFailure_BadArgument;
    container.data = static_cast<char*>(allocateFrom(container.allocator, z64u(bytes)));
    if (!container.data) return zFailure_NoMemory;
    container.itemType = itemType;
    container.itemSize = itemSize;
    container.capacity = z64u(bytes);
    return 1;
}

zResult assignItems(Container& destination, const Container& source) {
    const z64u bytes = source.bytes();
    if (bytes > destination.capacity) {
        void* larger = allocateFrom(destination.allocator, bytes);
        if (!larger) return zFailure_NoMemory;
        releaseTo(destination.allocator, std::exchange(destination.data, static_cast<char*>(larger)));
        destination.capacity = bytes;
    }
    zMemCopy(destination.data, source.data, bytes);
    destination.itemType = source.itemType;
    destination.itemSize = source.itemSize;
    destination.count = source.count;
    return 1;
}

zResult zDestroyWithItems(void* container) {
    if (!container) return 1;
    const auto& all = *static_cast<const Container*>(container);
    if (zType_IsReference(all.itemType))
        for (void* object : Items<void*>{reinterpret_cast<void**>(all.data), all.count})
            xzObject_DestroyImpl(object);
    return xzObject_DestroyImpl(container);
}

// ---- arrays

namespace {

template <class T>
zResult constructArray(T** array, zType* itemType, const z64s (&lengths)[3], zAlloc* allocator) {
    z64s count = 1;
    for (z64s length : lengths)
        if (length < 0 || __builtin_mul_overflow(count, length, &count)) return zFailure_BadArgument;
    return constructBuiltIn(array, allocator, [&](T& made) {
        made.count = count;
        std::copy(std::begin(lengths), std::end(lengths), made.lengths);
        return makeStorage(made, itemType, count);
    });
}

zResult zero(Array* array) { return array ? zMemSet(array->data, 0, array->bytes()) : zFailure_BadArgument; }

zResult assign(Array* destination, const Array* source) {
    if (!destination || !source) return zFailure_BadArgument;
    TRY(assignItems(*destination, *source));
    std::copy(std::begin(source->lengths), std::end(source->lengths), destination->lengths);
    return 1;
}

const Array* arrayAt(const void* array) { return static_cast<const Array*>(array); }

}

zResult zArray1_Construct(zArray1** array, zType* itemType, z64s count, zAlloc* allocator) {
    return constructArray(array, itemType, {count, 1, 1}, allocator);
}
zResult zArray2_Construct(zArray2** array, zType* itemType, z64s rows, z64s columns, zAlloc* allocator) {
    return constructArray(array, itemType, {rows, columns, 1}, allocator);
}
zResult zArray3_Construct(zArray3** array, zType* itemType, z64s length0, z64s length1, z64s length2,
                          zAlloc* allocator) {
    return constructArray(array, itemType, {length0, length1, length2}, allocator);
}

zResult zArray1_Zero(zArray1* array) { return zero(array); }
zResult zArray2_Zero(zArray2* array) { return zero(array); }
zResult zArray3_Zero(zArray3* array) { return zero(array); }

zResult zArray1_Append(zArray1* array, z64u count) {
    if (!array) return zFailure_BadArgument;
    const z64s length = z64s(z64u(array->count) + count);
    z64s bytes;
    if (length < 0 || __builtin_mul_overflow(length, array->itemSize, &bytes)) return zFailure_BadArgument;
    const z64u used = array->bytes();
    if (z64u(bytes) > array->capacity) {
        void* larger = allocateFrom(array->allocator, z64u(bytes));
        if (!larger) return zFailure_NoMemory;
        zMemCopy(larger, array->data, used);
        releaseTo(array->allocator, std::exchange(array->data, static_cast<char*>(larger)));
        array->capacity = z64u(bytes);
    } else if (z64u(bytes) > used) {
        zMemSet(array->data + used, 0, z64u(bytes) - used);
    }
    array->count = array->lengths[0] = length;
    return 1;
}

zResult zArray1_Assign(zArray1* destination, const zArray1* source) { return assign(destination, source); }
zResult zArray2_Assign(zArray2* destination, const zArray2* source) { return assign(destination, source); }
zResult xzArray1_Assign(zArray1* destination, const zArray1* source) { return assign(destination, source); }
zResult xzArray2_Assign(zArray2* destination, const zArray2* source) { return assign(destination, source); }

zType* zArray_ItemType(const void* array) { return array ? arrayAt(array)->itemType : nullptr; }
z64s zArray_ItemSize(const void* array) { return array ? arrayAt(array)->itemSize : 0; }
z64s zArray_Count(const void* array) { return array ? arrayAt(array)->count : 0; }
z64s zArray_Length(const void* array, z32s dimension) {
    return array ? arrayAt(array)->lengths[dimension] : 0;
}
void* zArray_Data(const void* array) { return array ? arrayAt(array)->data : nullptr; }
