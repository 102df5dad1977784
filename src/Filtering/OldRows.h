// For filters that replace the rows of a map while they still need the old ones around them.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

// The old rows from `above` over to `below` under the current one. Rows outside the map don't exist: what
// their place holds has no meaning.
template <class Load> class OldRows {
public:
    static z64s rowsOfMemory(z64s above, z64s below) { return above + 2 * below + 2; }

    OldRows(z32s* memory, z64s width, z64s height, z64s above, z64s below, z64s begin, z64s end,
            const Load& load)
        : rows_(memory),
          next_(memory + (above + below + 1) * width),
          width_(width),
          height_(height),
          above_(above),
          below_(below),
          end_(end),
          loaded_(std::min(begin + below, height)),
          load_(load) {}

    const z32s* operator[](z64s y) const { return slot(y); }
    z32s* spare() const { return next_ + below_ * width_; } // a row for the filter's own use

    // Takes what the first row needs, and the rows that the band below is going to overwrite.
    void start(z64s begin) {
        for (z64s y = std::max<z64s>(begin - above_, 0); y < loaded_; ++y) load_(y, slot(y), spare());
        for (z64s y = end_; y < std::min(end_ + below_, height_); ++y)
            load_(y, next_ + (y - end_) * width_, spare());
    }
    // Makes row y the current one. It must not have been written yet.
    void moveTo(z64s y) {
        for (; loaded_ <= y + below_ && loaded_ < height_; ++loaded_)
            if (loaded_ < end_)
                load_(loaded_, slot(loaded_), spare());
            else
                std::copy_n(next_ + (loaded_ - end_) * width_, width_, slot(loaded_));
    }

private:
    z32s* slot(z64s y) const {
        const z64s rows = above_ + below_ + 1;
        return rows_ + (y + rows) % rows * width_;
    }

    z32s *rows_, *next_;
    z64s width_, height_, above_, below_, end_, loaded_;
    const Load& load_;
};

// Calls work(begin, end, rows) for bands of the rows `first` to `last` - 1 of a map. The work goes through
// them in order: it calls rows.moveTo(y) and then writes row y. load(y, values, spare) reads a row of the
// map; both are `width` values long.
template <class Load, class Work>
zResult replaceRows(RvoJobQueue* queue, z64s width, z64s height, z64s first, z64s last, z64s above,
                    z64s below, const Load& load, Work&& work) {
    // Several bands for each worker keep all of them busy to the end, but every band loads the rows around it
    // anew.
    const z64s threads = std::max<z64s>(RvoJobQueue_ThreadCount(queue), 1);
    const z64s most = std::max<z64s>((last - first) / (above + below + 1), 1);
    const z64s jobs = std::clamp(most / 8, std::min(threads, most), threads == 1 ? 1 : 4 * threads);
    const z64s size = OldRows<Load>::rowsOfMemory(above, below) * width;
    Buffer<z32s> memory;
    TRY(memory.allocate(jobs * size));
    const auto rowsOf = [&](z64s begin, z64s end, z64s job) {
        return OldRows<Load>(memory.data() + job * size, width, height, above, below, begin, end, load);
    };
    TRY(runInBands(queue, jobs, first, last, [&](z64s begin, z64s end, z64s job) -> zResult {
        rowsOf(begin, end, job).start(begin);
        return 1;
    }));
    return runInBands(queue, jobs, first, last, [&](z64s begin, z64s end, z64s job) -> zResult {
        auto rows = rowsOf(begin, end, job);
        return work(begin, end, rows);
    });
}
