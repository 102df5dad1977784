// Maps for the tests of the filters.
#pragma once

#include "Library.h"

#include "Utilities/RvoJobQueue.h"

#include <random>
#include <vector>

// A map whose pixels are value(y, x).
template <class T, class Value> Owned<zArray2> mapFrom(z64s rows, z64s columns, Value&& value) {
    Owned<zArray2> array;
    EXPECT_EQ(makeMap<T>(array, rows, columns), 1);
    const Map<T> map = mapOf<T>(array);
    for (z64s y = 0; y < rows; ++y)
        for (z64s x = 0; x < columns; ++x) map.at(y, x) = value(y, x);
    return array;
}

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
