// What the points of a cloud add to the pixels around them.
#pragma once

#include "DataManage/CloudPlaces.x.h"

#include <cstring>

// The sums of all pixels, as plain values that loops keep in registers. `Height` is that of a height count
// times the weights; it may wrap around on the way.
template <class Height, class Weight> struct CloudSums {
    using Sum = std::make_unsigned_t<Height>;

    Sum* heights;
    Weight* weights;
    Sum* intensities; // or null
    const z16s* kernels;
    z64s shiftZ, signZ;
    z64s columns, reachX, reachY;

    // Adds a sample, or subtracts it, in the rows `begin` to `end` - 1.
    template <z32s sign> void splat(const CloudSample& sample, z32s intensity, z64s begin, z64s end) const {
        const z64s width = 2 * reachX + 1;
        const z64s top = std::max(sample.row - reachY, begin),
                   bottom = std::min(sample.row + reachY + 1, end);
        const z16s* kernel = kernels + (sample.kernel * (2 * reachY + 1) + top - sample.row + reachY) * width;
        const Sum height = Sum(sign * sample.height);
        z64s first = top * columns + sample.column - reachX;
        for (z64s y = top; y < bottom; ++y, kernel += width, first += columns) {
            for (z64s x = 0; x < width; ++x) heights[first + x] += height * Sum(kernel[x]);
            for (z64s x = 0; x < width; ++x)
                weights[first + x] = Weight(weights[first + x] + sign * kernel[x]);
            if (!intensities) continue;
            for (z64s x = 0; x < width; ++x) intensities[first + x] += Sum(sign * intensity * kernel[x]);
        }
    }
    bool isOutlier(const CloudSample& sample, z64s mostDistance) const {
        const z64s pixel = sample.row * columns + sample.column, weight = weights[pixel];
        const z64s sum = Height(heights[pixel]);
        if (std::abs(sum - weight * sample.height) <= weight * mostDistance) return false; // most end here
        const z64s mean = weight > 0 ? signZ * (sum + shiftZ * weight) / weight : 0;
        return weight > 0 && std::abs(mean - signZ * (sample.height + shiftZ)) > mostDistance;
    }
};

// Adds samples with kernels of 3 x 3. The points of a row follow one another, mostly a pixel apart: the sums
// around the last one stay in registers, a column in each, and with each step only the column that is left
// behind goes to the grid.
template <class Height, class Weight> class CloudWindow {
public:
    CloudWindow(const CloudSums<Height, Weight>& grid, const z32s* kernels)
        : grid_(grid), kernels_(kernels) {}
    ~CloudWindow() { leaveAll(); }

    void add(const CloudSample& sample) {
        const z64s first = (sample.row - 1) * grid_.columns + sample.column - 1;
        if (first == first_ + 1)
            leaveColumn();
        else if (first != first_)
            leaveAll();
        first_ = first;
#pragma GCC unroll 3
        for (z64s x = 0; x < 3; ++x) {
            Kernel kernel;
            std::memcpy(&kernel, kernels_ + 12 * sample.kernel + 4 * x, sizeof kernel);
            const Column weights = __builtin_convertvector(kernel, Column);
            heights_[x] += weights * Sum(sample.height);
            weights_[x] += weights;
        }
    }

private:
    using Sum = typename CloudSums<Height, Weight>::Sum;
    typedef z32s Kernel __attribute__((vector_size(16)));
    typedef Sum Column __attribute__((vector_size(4 * sizeof(Sum)))); // the fourth one is 0

    void leaveColumn() {
#pragma GCC unroll 3
        for (z64s y = 0; y < 3; ++y) {
            const z64s pixel = first_ + y * grid_.columns;
            grid_.heights[pixel] += heights_[0][y];
            grid_.weights[pixel] = Weight(grid_.weights[pixel] + Weight(weights_[0][y]));
        }
        heights_[0] = heights_[1], heights_[1] = heights_[2], heights_[2] = Column{};
        weights_[0] = weights_[1], weights_[1] = weights_[2], weights_[2] = Column{};
        ++first_;
    }
    void leaveAll() {
        for (z64s x = 0; first_ >= 0 && x < 3; ++x) leaveColumn();
    }

    const CloudSums<Height, Weight> grid_;
    const z32s* const kernels_;
    z64s first_ = -1; // the pixel of the first sum
    Column heights_[3] = {}, weights_[3] = {};
};
