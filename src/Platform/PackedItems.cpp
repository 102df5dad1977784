/*
 * Compresses arrays of fixed-size items and restores them. Before compression the items are
 * regrouped block by block, so that their first bytes lie together, then their second ones, as
 * similar bytes in a row compress better. Unpacking undoes this with the same blocks, so the block
 * size and the choice of which sizes are sorted belong to the packed format: changing them would
 * scramble data packed before.
 */
#include "Platform/PackedItems.h"

#include "Platform/Class.h"

#include <algorithm>

namespace {

constexpr z64s blockSize = 64 << 10; // stays in the cache while it's sorted
constexpr z64s largestSorted = 64;   // larger items have nothing in common by their bytes

// Moves byte k of item i to place k * count + i.
template <z64s knownSize> void sortBytes(const z8u* items, z8u* sorted, z64s count, z64s itemSize) {
    // A constant size helps the compiler optimise the loops, and 0 stands for a size known only at
    // run time. Two items a0 a1 and b0 b1 become a0 b0 a1 b1: byte 1 of item 0 goes to place 1 * 2
    // + 0 = 2.
    const z64s size = knownSize ? knownSize : itemSize;
    for (z64s k = 0; k < size; ++k)
        for (z64s i = 0; i < count; ++i) sorted[k * count + i] = items[i * size + k];
}

template <z64s knownSize> void restoreBytes(const z8u* sorted, z8u* items, z64s count, z64s itemSize) {
    const z64s size = knownSize ? knownSize : itemSize;
    for (z64s k = 0; k < size; ++k)
        for (z64s i = 0; i < count; ++i) items[i * size + k] = sorted[k * count + i];
}

using Move = void (*)(const z8u* from, z8u* to, z64s count, z64s itemSize);

// The same with constants for the sizes of heights and masks.
#define FOR_SIZE(move, size) ((size) == 2 ? move<2> : (size) == 4 ? move<4> : (size) == 8 ? move<8> : move<0>)

// Single bytes have nothing to regroup. The upper limit leaves at least 1024 items in a full
// block.
bool isSorted(z64s itemSize) { return itemSize > 1 && itemSize <= largestSorted; }

// Calls `use(first byte, number of items)` for each block.
template <class Use> zResult forBlocks(z8u* items, z64s count, z64s itemSize, Use&& use) {
    // The division rounds down, so no item is split between blocks. 70000 items of 2 bytes give
    // blocks of 32768, 32768 and 4464 items.
    const z64s most = blockSize / itemSize;
    for (z64s done = 0; done < count; done += most)
        TRY(use(items + done * itemSize, std::min(most, count - done)));
    return 1;
}

}

zResult packItems(Packer& packer, const void* items, z64s count, z64s itemSize) {
    TRY(packer.begin());
    if (isSorted(itemSize)) {
        Buffer<z8u> sorted;
        TRY(sorted.allocate(blockSize));
        const Move sort = FOR_SIZE(sortBytes, itemSize);
        z8u* bytes = const_cast<z8u*>(static_cast<const z8u*>(items));
        TRY(forBlocks(bytes, count, itemSize, [&](const z8u* block, z64s blockCount) {
            sort(block, sorted.data(), blockCount, itemSize);
            return packer.add(sorted.data(), blockCount * itemSize);
        }));
    } else {
        TRY(packer.add(items, count * itemSize));
    }
    return packer.finish();
}

zResult unpackItems(ByteReader& packed, void* items, z64s count, z64s itemSize) {
    TRY(unpack(packed, Wrapping::Zlib, items, count * itemSize));
    if (!isSorted(itemSize)) return 1;
    Buffer<z8u> sorted;
    TRY(sorted.allocate(blockSize));
    const Move restore = FOR_SIZE(restoreBytes, itemSize);
    return forBlocks(static_cast<z8u*>(items), count, itemSize, [&](z8u* block, z64s blockCount) {
        // Restoring in place would overwrite bytes that are still to be read, so the block is
        // copied aside first.
        zMemCopy(sorted.data(), block, z64u(blockCount * itemSize));
        restore(sorted.data(), block, blockCount, itemSize);
        return 1;
    });
}
