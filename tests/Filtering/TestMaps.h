// Maps for the tests of the filters.
#pragma once

#include "Maps.h"

#include "Utilities/RvoJobQueue.h"

#include <random>

template <class T> std::vector<T> valuesOf(const zArray2* array) {
    const Items<T> items = itemsOf<T>(array);
    return {items.begin(), items.end()};
}

// The same numbers in every run.
class Random {
public:
    z32s operator()(z64s low, z64s high) { return z32s(low + z64s(engine_()) % (high - low + 1)); }

private:
    std::mt19937 engine_{7};
};

// Null for no threads.
inline Owned<RvoJobQueue> makeQueue(z64u threads) {
    Owned<RvoJobQueue> queue;
    EXPECT_EQ(threads ? RvoJobQueue_Construct(queue.out(), threads, nullptr) : 1, 1);
    return queue;
}
