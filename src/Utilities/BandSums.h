// Sums over the rows of a map that have the same bytes however many workers there are.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

// Cuts rows 0 to rows - 1 into bands, calls work(begin, end, sums) for each with sums of its own, and adds
// these up with `total += sums`, in order. Sums start as a copy of `total`, which is that of no rows.
template <class Sums, class Work>
zResult sumInBands(RvoJobQueue* queue, z64s rows, Sums& total, Work&& work) {
    constexpr z64s bandCount = 64;
    Buffer<Sums> bands;
    TRY(bands.allocate(std::min(rows, bandCount)));
    std::fill(bands.begin(), bands.end(), total);
    const auto sumBands = [&](z64s begin, z64s end) -> zResult {
        for (z64s band = begin; band < end; ++band)
            work(rows * band / bands.size(), rows * (band + 1) / bands.size(), bands[band]);
        return 1;
    };
    TRY(runInBands(queue, bands.size(), sumBands));
    for (const Sums& band : bands) total += band;
    return 1;
}
