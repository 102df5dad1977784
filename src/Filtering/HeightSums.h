// Means of the valid heights in windows of any size.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

// Heights and marks of a region; rows lie `stride` items apart.
struct Heights {
    z32s* heights;
    z16s* mask;
    z64s stride;
    z64s width, height;
    z16s lowestValid;
};

struct WindowSum {
    z64s sum, count;

    z64s mean(z64s offset) const { return (sum - count * offset) / count + offset; }
};

// A summed-area table of the valid heights: entry (y, x) stands for all pixels above row y and left of column
// x.
class HeightSums {
public:
    zResult build(RvoJobQueue* queue, const Heights& map) {
        width_ = map.width;
        height_ = map.height;
        stride_ = width_ + 1;
        TRY(sums_.allocate(stride_ * (height_ + 1)));
        TRY(counts_.allocate(stride_ * (height_ + 1)));
        const z64s jobs = RvoJobQueue_ThreadCount(queue);
        TRY(runInBands(queue, jobs, 0, height_, [&](z64s begin, z64s end) -> zResult {
            for (z64s y = begin; y < end; ++y) addAlongRow(map, y);
            return 1;
        }));
        return runInBands(queue, jobs, 1, stride_, [&](z64s begin, z64s end) -> zResult {
            for (z64s entry = stride_; entry < stride_ * height_; entry += stride_)
                for (z64s x = entry + begin; x < entry + end; ++x) {
                    sums_[x + stride_] += sums_[x];
                    counts_[x + stride_] += counts_[x];
                }
            return 1;
        });
    }

    // The part of the window that lies in the region.
    WindowSum around(z64s y, z64s x, z64s radius) const {
        const z64s top = std::max<z64s>(y - radius, 0) * stride_;
        const z64s bottom = std::min(y + radius + 1, height_) * stride_;
        const z64s left = std::max<z64s>(x - radius, 0);
        const z64s right = std::min(x + radius + 1, width_);
        const auto difference = [&](const auto& table) -> z64s {
            return table[bottom + right] - table[bottom + left] - table[top + right] + table[top + left];
        };
        return {difference(sums_), difference(counts_)};
    }
    // The mean of all valid heights. Means of windows are rounded toward it.
    z64s offset() const {
        const WindowSum all{sums_[sums_.size() - 1], counts_[counts_.size() - 1]};
        return all.count ? all.sum / all.count : 0;
    }

private:
    void addAlongRow(const Heights& map, z64s y) {
        const z32s* heights = map.heights + y * map.stride;
        const z16s* mask = map.mask + y * map.stride;
        z64s sum = 0;
        z32s count = 0;
        for (z64s x = 0; x < width_; ++x) {
            const bool valid = mask[x] >= map.lowestValid;
            sum += valid ? heights[x] : 0;
            count += valid;
            sums_[(y + 1) * stride_ + x + 1] = sum;
            counts_[(y + 1) * stride_ + x + 1] = count;
        }
    }

    Buffer<z64s> sums_;
    Buffer<z32s> counts_;
    z64s width_ = 0, height_ = 0, stride_ = 0;
};
