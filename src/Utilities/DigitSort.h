// Sorts records by a whole number, digit by digit: for many records several times as fast as comparing them.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

// keyOf(entry) is a z64u, at most `most`. Entries with equal keys keep their order. `scratch` has the size of
// the entries. The queue may be null.
template <class Entry, class KeyOf>
zResult sortByDigits(RvoJobQueue* queue, Buffer<Entry>& entries, Buffer<Entry>& scratch, z64u most,
                     KeyOf&& keyOf) {
    constexpr z32s digit = 11; // bits
    constexpr z64s values = 1 << digit;
    const z64s jobs =
        std::clamp<z64s>(entries.size() / 50000, 1, std::max<z64s>(RvoJobQueue_ThreadCount(queue), 1));
    Buffer<z64s> places; // of each job's entries with each digit
    TRY(places.allocate(jobs * values));
    for (z32s shift = 0; shift < 64 && most >> shift > 0; shift += digit) {
        const auto digitOf = [&](const Entry& entry) { return keyOf(entry) >> shift & (values - 1); };
        std::fill(places.begin(), places.end(), 0);
        TRY(runInBands(queue, jobs, 0, entries.size(), [&](z64s begin, z64s end, z64s job) -> zResult {
            z64s* const counts = &places[job * values];
            for (z64s i = begin; i < end; ++i) ++counts[digitOf(entries[i])];
            return 1;
        }));
        z64s place = 0;
        for (z64s value = 0; value < values; ++value)
            for (z64s job = 0; job < jobs; ++job) place += std::exchange(places[job * values + value], place);
        TRY(runInBands(queue, jobs, 0, entries.size(), [&](z64s begin, z64s end, z64s job) -> zResult {
            z64s* const next = &places[job * values];
            for (z64s i = begin; i < end; ++i) scratch[next[digitOf(entries[i])]++] = entries[i];
            return 1;
        }));
        std::swap(entries, scratch);
    }
    return 1;
}
