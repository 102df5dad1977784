// Where the points of a cloud lie in a grid of pixels, and what they weigh on those around them.
#pragma once

#include "DataManage/CloudGrid.x.h"
#include "Platform/Numbers.h"
#include "Utilities/Maps/RvoSubPixEllipseLut.h"

#include <cmath>
#include <numeric>

// The weights of a point on the pixels around it, for all its places within a pixel.
struct CloudKernels {
    Owned<RvoSubPixEllipseLut> table;
    const z16s* weights = nullptr;
    z64s positions = 0;          // along each axis
    z64s reachX = 0, reachY = 0; // pixels beside the middle one

    Buffer<z32s> totals; // of each kernel
    Buffer<z32s> wide;   // the weights of 3 x 3 kernels, each column with a 0 behind it

    z64s size() const { return (2 * reachX + 1) * (2 * reachY + 1); } // row by row
    zResult make(z64f ratioX, z64f ratioY); // of the points' distance to the pixels'
};

inline zResult CloudKernels::make(z64f ratioX, z64f ratioY) {
    const auto reach = [](z64f ratio) { return z16u(std::clamp(std::round(ratio), 1.0, 65535.0)); };
    reachX = reach(ratioX);
    reachY = reach(ratioY);
    if (size() > 1 << 20) return zFailure_BadArgument; // gigabytes of weights
    TRY(RvoSubPixEllipseLut_Construct(table.out(), nullptr));
    TRY(RvoSubPixEllipseLut_SetThickX(table, reach(ratioX)));
    TRY(RvoSubPixEllipseLut_SetThickY(table, reach(ratioY)));
    TRY(RvoSubPixEllipseLut_SetSigmaX(table, z32f(ratioX / 2)));
    TRY(RvoSubPixEllipseLut_SetSigmaY(table, z32f(ratioY / 2)));
    TRY(RvoSubPixEllipseLut_Setup(table, 1));
    weights = itemsOf<z16s>(RvoSubPixEllipseLut_Data(table, 0)).data;
    positions = z64s(1) << RvoSubPixEllipseLut_WidthShift(table);
    TRY(totals.allocate(positions * positions));
    for (z64s i = 0; i < totals.size(); ++i)
        totals[i] = std::accumulate(weights + i * size(), weights + (i + 1) * size(), 0);
    if (size() != 9) return 1;
    TRY(wide.allocate(12 * totals.size()));
    for (z64s i = 0; i < 9 * totals.size(); ++i) wide[i / 9 * 12 + i % 3 * 4 + i / 3 % 3] = weights[i];
    return 1;
}

// Where the counts of an axis lie in the grid. There are few enough of them for a table.
class GridPlaces {
public:
    struct Place {
        z32s pixel = -1; // -1: no data, or too near to the border
        z32s kernel = 0; // that of the part of the pixel
    };

    // `reversed` mirrors the axis at the origin. `step` leads from a kernel to that of the next part.
    zResult make(RvoJobQueue* queue, z64f points, z64f offset, z64f grid, z64f gridOffset, bool reversed,
                 z64s parts, z64s step, z64s reach, z64s size) {
        shift_ = offset / points;
        factor_ = z32f(points) / z32f(grid);
        if (reversed) factor_ = -factor_;
        origin_ = -gridOffset / grid;
        last_ = size - 1;
        TRY(places_.allocate(65536));
        return runInBands(queue, places_.size(), [&](z64s i) {
            const z64f position = positionOf(z32s(i + noHeight));
            const z64f pixel = std::round(position);
            const bool isInside = pixel > z64f(reach + 1) && pixel < z64f(size - reach - 1);
            places_[i] = {};
            if (i == 0 || !isInside) return; // no height stands for a missing point
            const z64s part = std::llround((position - pixel) * z64f(parts)) + parts / 2;
            places_[i] = {z32s(pixel), z32s(std::clamp<z64s>(part, 0, parts - 1) * step)};
        });
    }
    const Place* ofZero() const { return places_.data() - noHeight; } // by counts
    // Pixels, both included, that hold all counts from `low` to `high`.
    std::pair<z64s, z64s> range(z16s low, z16s high) const {
        const auto [from, to] = std::minmax({positionOf(low), positionOf(high)});
        const auto limited = [&](z64f pixel) { return z64s(std::clamp(pixel, 0.0, z64f(last_))); };
        return {limited(from - 1), limited(to + 1)};
    }

private:
    z64f positionOf(z32s count) const { return origin_ + (count + shift_) * factor_; }

    z64f shift_ = 0, factor_ = 0, origin_ = 0; // in counts, pixels for a count, pixels
    z64s last_ = 0;
    Buffer<Place> places_;
};

struct CloudSample {
    z64s column, row;
    z32s height; // a count
    z64s kernel;
};

// Pixels, both ends included.
struct PixelBox {
    z64s left, right, top, bottom;

    static PixelBox none() { return {0, -1, 0, -1}; }
    bool isEmpty() const { return left > right; }
};

// Plain values, which loops keep in registers.
struct CloudPlacer {
    const GridPlaces::Place *x, *y;

    // False for points without data and for those too near to the border.
    bool place(zPoint3d16s point, CloudSample& sample) const {
        const GridPlaces::Place column = x[point.x], row = y[point.y];
        if (column.pixel < 0 || row.pixel < 0 || point.z == noHeight) return false;
        sample = {column.pixel, row.pixel, point.z, z64s(column.kernel) + row.kernel};
        return true;
    }
};

struct CloudProjection {
    const CloudKernels& kernels;
    GridPlaces x, y;
    z32s shiftZ = 0, signZ = 1;

    explicit CloudProjection(const CloudKernels& kernels_) : kernels(kernels_) {}
    zResult make(RvoJobQueue* queue, const RvoSurfaceDataSensor& sensor, const RvoSurfaceDataFrame& frame) {
        const zPoint3d64f points = sensor.CloudScale, offset = sensor.CloudOffset;
        shiftZ = toInt32(std::round(offset.z / points.z));
        signZ = frame.ZReversed ? -1 : 1;
        TRY(x.make(queue, points.x, offset.x, frame.Scale.x, frame.Offset.x, frame.XReversed,
                   kernels.positions, 1, kernels.reachX, frame.ImageSizeX));
        return y.make(queue, points.y, offset.y, frame.Scale.y, frame.Offset.y, frame.YReversed,
                      kernels.positions, kernels.positions, kernels.reachY, frame.ImageSizeY);
    }
    CloudPlacer placer() const { return {x.ofZero(), y.ofZero()}; }
    // The pixels on which the piece's samples lie.
    PixelBox boxOf(const CloudPiece& piece) const {
        if (piece.isEmpty()) return PixelBox::none();
        const auto [left, right] = x.range(piece.minX, piece.maxX);
        const auto [top, bottom] = y.range(piece.minY, piece.maxY);
        return {left, right, top, bottom};
    }
};

// The squares of 16 x 16 pixels in which something has changed.
class ChangedTiles {
public:
    zResult allocate(z64s rows, z64s columns) {
        columns_ = columns / side + 1;
        return tiles_.allocate((rows / side + 1) * columns_);
    }
    void add(const PixelBox& box) {
        forEach(box, [](z8u& hasChanged) { hasChanged = 1; });
    }
    bool touch(const PixelBox& box) {
        bool any = false;
        forEach(box, [&](z8u hasChanged) { any |= hasChanged != 0; });
        return any;
    }

private:
    static constexpr z64s side = 16;
    template <class Visit> void forEach(const PixelBox& box, Visit&& visit) {
        for (z64s y = box.top / side; y <= box.bottom / side; ++y)
            for (z64s x = box.left / side; x <= box.right / side; ++x) visit(tiles_[y * columns_ + x]);
    }
    z64s columns_ = 0;
    Buffer<z8u> tiles_;
};
