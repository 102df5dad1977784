#include "Platform/Memory.x.h"

#include <cstdlib>
#include <cstring>

void* allocateFrom(zAlloc* allocator, z64u size) {
    if (size > largestBlock) return nullptr;
    if (size == 0) size = 1;
    return allocator ? allocator->allocate(allocator, size) : std::calloc(1, size);
}

void releaseTo(zAlloc* allocator, void* memory) {
    if (!memory) return;
    if (allocator)
        allocator->release(allocator, memory);
    else
        std::free(memory);
}

zResult zMemAlloc(z64u size, void* pointer) {
    if (!pointer) return zFailure_BadArgument;
    void* memory = allocateFrom(nullptr, size);
    if (!memory) return zFailure_NoMemory;
    std::memcpy(pointer, &memory, sizeof memory);
    return 1;
}

zResult zMemFree(void* memory) {
    std::free(memory);
    return 1;
}

zResult zMemCopy(void* destination, const void* source, z64u size) {
    if (size == 0) return 1;
    if (!destination || !source) return zFailure_BadArgument;
    std::memmove(destination, source, size);
    return 1;
}

zResult zMemSet(void* destination, z32s byte, z64u size) {
    if (size == 0) return 1;
    if (!destination) return zFailure_BadArgument;
    std::memset(destination, byte, size);
    return 1;
}
