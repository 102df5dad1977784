#include "Platform/Memory.x.h"

#include "Platform/Class.h"

#include <cstdlib>
#include <cstring>

#if defined(__linux__) && !defined(__SANITIZE_ADDRESS__)
#define LARGE_PAGES
#include <sys/mman.h>
#endif

namespace {

#if defined(LARGE_PAGES)

// Large blocks hold maps and images, which are filled from end to end. On large pages of their own that takes
// a fraction of the time, since the system clears and maps each page when it is first touched.
constexpr z64u largePage = 2 << 20, large = 2 * largePage;

struct Prefix {  // of each block
    z64u mapped; // bytes; 0 for a block from the heap
    z64u unused;
};
constexpr z64u prefixRoom = 64; // large blocks begin at a cache line

void* mapLargePages(z64u size) {
    const z64u length = (prefixRoom + size + largePage - 1) / largePage * largePage;
    void* found =
        mmap(nullptr, length + largePage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (found == MAP_FAILED) return nullptr;
    char* const start = static_cast<char*>(found);
    const z64u before = -reinterpret_cast<z64u>(found) % largePage;
    if (before > 0) munmap(start, before);
    munmap(start + before + length, largePage - before);
    madvise(start + before, length, MADV_HUGEPAGE);
    char* const memory = start + before + prefixRoom;
    reinterpret_cast<Prefix*>(memory)[-1].mapped = length;
    return memory;
}

// The heap gives memory back to the system beyond twice the largest block that was freed so far. After this
// one it keeps what small jobs need: touching that anew took a third of their time.
[[maybe_unused]] const bool heapKeepsScratch = [] {
    void* volatile block = std::malloc(16 << 20);
    std::free(block);
    return true;
}();

void* allocateZeroed(z64u size) {
    if (size >= large) return mapLargePages(size);
    auto* const prefix = static_cast<Prefix*>(std::calloc(1, sizeof(Prefix) + size));
    return prefix ? prefix + 1 : nullptr;
}

void release(void* memory) {
    if (!memory) return;
    Prefix* const prefix = static_cast<Prefix*>(memory) - 1;
    if (prefix->mapped)
        munmap(static_cast<char*>(memory) - prefixRoom, prefix->mapped);
    else
        std::free(prefix);
}

#else

void* allocateZeroed(z64u size) { return std::calloc(1, size); }
void release(void* memory) { std::free(memory); }

#endif

// Loops may load a whole register where the last item begins.
constexpr z64u roomBehind = 16;

thread_local z32u refusals = 0;

}

z32u lackOfMemory() { return refusals; }

void* allocateFrom(zAlloc* allocator, z64u size) {
    if (size > largestBlock) return nullptr;
    size += roomBehind;
    if (allocator) return allocator->allocate(allocator, size);
    void* const memory = allocateZeroed(size);
    if (!memory) ++refusals;
    return memory;
}

void releaseTo(zAlloc* allocator, void* memory) {
    if (!memory) return;
    if (allocator)
        allocator->release(allocator, memory);
    else
        release(memory);
}

zResult zMemAlloc(z64u size, void* pointer) {
    if (!pointer) return zFailure_BadArgument;
    void* memory = allocateFrom(nullptr, size);
    if (!memory) return zFailure_NoMemory;
    std::memcpy(pointer, &memory, sizeof memory);
    return 1;
}

zResult zMemFree(void* memory) {
    release(memory);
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
