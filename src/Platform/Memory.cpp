#include "Platform/Memory.x.h"

#include "Platform/Class.h"

#include <cstdlib>
#include <cstring>

#if defined(__linux__)
#include <sys/mman.h>
#endif

namespace {

// Large blocks hold maps and images, which are filled from end to end. With large pages that takes a fraction
// of the time, since the system clears and maps each page when it is first touched.
void* allocateZeroed(z64u size) {
    void* memory = std::calloc(1, size);
#if defined(__linux__)
    constexpr z64u large = 4 << 20, page = 4096;
    const z64u offset = reinterpret_cast<z64u>(memory) % page;
    if (memory && size >= large) madvise(static_cast<char*>(memory) - offset, size + offset, MADV_HUGEPAGE);
#endif
    return memory;
}

}

void* allocateFrom(zAlloc* allocator, z64u size) {
    if (size > largestBlock) return nullptr;
    if (size == 0) size = 1;
    return allocator ? allocator->allocate(allocator, size) : allocateZeroed(size);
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
