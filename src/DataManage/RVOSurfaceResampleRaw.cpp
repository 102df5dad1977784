// Point clouds as working maps.
//
// A point adds its height to the pixels around it, with weights that fall off like a Gaussian as wide as the
// distance of the points. Heights are the sums divided by the weights. Points far from the height at their
// place are then taken out of the sums again, one after the other: each is compared with what the ones before
// it have left.
//
// The sums are integers, so their order doesn't matter. Each worker has rows of its own and adds to these
// what falls there. Short pieces of the cloud with known limits tell which points that can be.
#include "DataManage/RVOSurfaceResampleUniform.x.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/RvoGeomSegment.h"
#include "Utilities/RvoSubPixEllipseLut.h"

#include <cmath>

namespace {

// ---- the cloud

struct Piece { // of a row of the cloud
    z64s first = 0, count = 0;
    z16s minX = 32767, maxX = noHeight, minY = 32767, maxY = noHeight;

    bool isEmpty() const { return minX > maxX; }
};

struct Cloud {
    const zPoint3d16s* points = nullptr;
    const z8u* intensity = nullptr;
    Buffer<Piece> pieces;
};

// The frame's part of the current sensor's points.
zResult cutCloud(RVOElementSurfaceData* surface, Cloud& cloud) {
    constexpr z64s pieceLength = 128;
    const RvoSurfaceDataSensor& sensor = surface->sensor();
    const RvoSurfaceDataFrame& frame = surface->frame();
    const z64s width = sensor.InputPCSizeX;
    const z64s left = std::clamp<z64s>(frame.PartColumn, 0, width);
    const z64s right = std::clamp<z64s>(z64s(frame.PartColumn) + frame.PartColumns, left, width);
    const z64s top = std::clamp<z64s>(frame.PartRow, 0, sensor.InputPCSizeY);
    const z64s bottom = std::clamp<z64s>(z64s(frame.PartRow) + frame.PartRows, top, sensor.InputPCSizeY);
    const z64s piecesInRow = (right - left + pieceLength - 1) / pieceLength;
    cloud.points = sensor.PointCloud;
    cloud.intensity = sensor.pointIntensity();
    TRY(cloud.pieces.allocate((bottom - top) * piecesInRow));
    return runInBands(surface->JobQueue, cloud.pieces.size(), [&](z64s begin, z64s end) -> zResult {
        for (z64s i = begin; i < end; ++i) {
            const z64s column = left + i % piecesInRow * pieceLength;
            Piece piece;
            piece.first = (top + i / piecesInRow) * width + column;
            piece.count = std::min(pieceLength, right - column);
            for (z64s p = piece.first; p < piece.first + piece.count; ++p) {
                const zPoint3d16s point = cloud.points[p];
                const bool counts = (point.x != noHeight) & (point.y != noHeight); // no branch: vectorised
                piece.minX = std::min<z16s>(piece.minX, counts ? point.x : 32767);
                piece.maxX = std::max<z16s>(piece.maxX, counts ? point.x : noHeight);
                piece.minY = std::min<z16s>(piece.minY, counts ? point.y : 32767);
                piece.maxY = std::max<z16s>(piece.maxY, counts ? point.y : noHeight);
            }
            cloud.pieces[i] = piece;
        }
        return 1;
    });
}

// ---- the grid

// The length of a field around the origin that holds the counts `low` to `high`.
z64f fieldLength(z32s low, z32s high, z64f scale, z64f offset) {
    if (low >= high) {
        low = -10;
        high = 10;
    }
    const z64f shift = offset / scale;
    return std::max(std::abs(high + shift), std::abs(low + shift)) * scale * 2.01;
}

zPoint3d64f workingPitch(RVOElementSurfaceData* surface) {
    const RvoSurfaceDataSensor& sensor = surface->sensor();
    const zPoint3d64f input = sensor.InputScale, points = sensor.CloudScale;
    if (surface->ResampleMode == 4 && RvoGlobalParams_WorkingScaleEditable(surface->GlobalParams)) {
        const zPoint3d64f chosen = RvoGlobalParams_WorkingScale(surface->GlobalParams);
        const auto limited = [](z64f pitch, z64f inputPitch) {
            return pitch > 0.01 * inputPitch ? std::max(pitch, 0.1 * inputPitch) : inputPitch;
        };
        const zPoint3d64f pitch = {limited(chosen.x, input.x), limited(chosen.y, input.y), points.z};
        const bool isTooFine = std::max(input.x / pitch.x, input.y / pitch.y) > 6;
        return withLateral(pitch, isTooFine ? 2 : 1);
    }
    constexpr z64f finest = 1e-5;
    const z64f rate = surface->OutputResampleRate;
    // Points as dense as their counts: their true distance follows from the field.
    if (std::abs(points.x - input.x) < points.z && std::abs(points.y - input.y) < points.z) {
        const z64f x = surface->InputRegion.size.x / sensor.InputPCSizeX;
        const z64f y = surface->InputRegion.size.y / sensor.InputPCSizeY;
        const z64f pitch = std::max(std::sqrt(std::abs(x * y)) * rate, finest);
        return {pitch, pitch, points.z};
    }
    zPoint3d64f pitch = withLateral(pitchOfMode(input, surface->ResampleMode), rate);
    if (surface->ResampleMode == 1) pitch.x = pitch.y = std::max(pitch.x, finest);
    return {pitch.x, pitch.y, points.z};
}

// A grid around the origin that holds all points.
zResult makeGrid(RVOElementSurfaceData* surface, const Cloud& cloud) {
    RvoSurfaceDataSensor& sensor = surface->sensor();
    RvoSurfaceDataFrame& frame = surface->frame();
    z32s minX = 32000, maxX = -32000, minY = 32000, maxY = -32000;
    for (const Piece& piece : cloud.pieces) {
        if (piece.isEmpty()) continue;
        minX = std::min<z32s>(minX, piece.minX);
        maxX = std::max<z32s>(maxX, piece.maxX);
        minY = std::min<z32s>(minY, piece.minY);
        maxY = std::max<z32s>(maxY, piece.maxY);
    }
    const zPoint3d64f scale = sensor.CloudScale;
    zPoint3d64f& field = surface->InputRegion.size;
    field.x = fieldLength(minX, maxX, scale.x, sensor.CloudOffset.x);
    field.y = fieldLength(minY, maxY, scale.y, sensor.CloudOffset.y);

    const zPoint3d64f pitch = workingPitch(surface);
    const z64f columns = field.x / pitch.x, rows = field.y / pitch.y;
    if (!(columns >= 1 && rows >= 1 && columns * rows < 2e9)) return refuseInput(surface);
    frame.ImageSizeX = (z32s(columns) + 3) / 4 * 4;
    frame.ImageSizeY = (z32s(rows) + 3) / 4 * 4;
    if (!canCount(frame.ImageSizeX, frame.ImageSizeY)) return refuseInput(surface);
    frame.Scale = pitch;
    frame.Offset = {-(frame.ImageSizeX / 2) * pitch.x, -(frame.ImageSizeY / 2) * pitch.y, 0};

    sensor.InputSizeX = sensor.OutputSizeX = frame.ImageSizeX;
    sensor.InputSizeY = sensor.OutputSizeY = frame.ImageSizeY;
    sensor.InputOffset = frame.Offset;
    sensor.setOutputOffsets(frame.Offset);
    for (auto& slot : sensor.slots) slot.Scale = pitch;
    surface->Width = frame.ImageSizeX * pitch.x;
    surface->Length = frame.ImageSizeY * pitch.y;
    return 1;
}

// ---- weights

struct Kernels {
    Owned<RvoSubPixEllipseLut> table;
    const z16s* weights = nullptr; // of all positions within a pixel
    z64s positions = 0;            // along each axis
    z64s reachX = 0, reachY = 0;   // pixels beside the middle one

    z64s size() const { return (2 * reachX + 1) * (2 * reachY + 1); } // row by row
    zResult make(z64f ratioX, z64f ratioY); // of the points' distance to the pixels'
};

zResult Kernels::make(z64f ratioX, z64f ratioY) {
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
    return 1;
}

// ---- points in the grid

// Where the counts of an axis lie in the grid. There are few enough of them for a table.
class GridPlaces {
public:
    struct Place {
        z32s pixel = -1; // -1: no data, or too near to the border
        z32s kernel = 0; // of the part of the pixel, from the first one on
    };

    // `reversed` mirrors the axis at the origin. `step` leads from a kernel to that of the next part.
    zResult make(z64f points, z64f offset, z64f grid, z64f gridOffset, bool reversed, z64s parts, z64s step,
                 z64s reach, z64s size) {
        shift_ = offset / points;
        factor_ = z32f(points) / z32f(grid);
        if (reversed) factor_ = -factor_;
        origin_ = -gridOffset / grid;
        last_ = size - 1;
        TRY(places_.allocate(65536));
        for (Place& place : places_) place = {};
        for (z32s count = noHeight + 1; count <= 32767; ++count) {
            const z64f position = positionOf(count);
            const z64f pixel = std::round(position);
            if (!(pixel > z64f(reach + 1) && pixel < z64f(size - reach - 1))) continue;
            const z64s part = z64s((position - pixel) * z64f(parts) + z64f(parts / 2));
            places_[count - noHeight] = {z32s(pixel), z32s(std::clamp<z64s>(part, 0, parts - 1) * step)};
        }
        return 1;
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

struct Sample {
    z64s column, row;
    z32s height;
    const z16s* weights;
};

// Pixels, both ends included.
struct Box {
    z64s left, right, top, bottom;

    bool isEmpty() const { return left > right; }
};

// Plain values, which loops keep in registers.
struct Placer {
    const GridPlaces::Place *x, *y;
    const z16s* weights;
    z32s shiftZ, signZ;

    // False for points without data and for those too near to the border.
    bool place(zPoint3d16s point, Sample& sample) const {
        const GridPlaces::Place column = x[point.x], row = y[point.y];
        if (column.pixel < 0 || row.pixel < 0 || point.z == noHeight) return false;
        sample = {column.pixel, row.pixel, signZ * (point.z + shiftZ), weights + column.kernel + row.kernel};
        return true;
    }
};

struct Projection {
    const Kernels& kernels;
    GridPlaces x, y;
    z32s shiftZ = 0, signZ = 1;

    explicit Projection(const Kernels& kernels_) : kernels(kernels_) {}
    zResult make(const RvoSurfaceDataSensor& sensor, const RvoSurfaceDataFrame& frame) {
        const zPoint3d64f points = sensor.CloudScale, offset = sensor.CloudOffset;
        shiftZ = toInt32(std::round(offset.z / points.z));
        signZ = frame.ZReversed ? -1 : 1;
        TRY(x.make(points.x, offset.x, frame.Scale.x, frame.Offset.x, frame.XReversed, kernels.positions,
                   kernels.size(), kernels.reachX, frame.ImageSizeX));
        return y.make(points.y, offset.y, frame.Scale.y, frame.Offset.y, frame.YReversed, kernels.positions,
                      kernels.positions * kernels.size(), kernels.reachY, frame.ImageSizeY);
    }
    Placer placer() const { return {x.ofZero(), y.ofZero(), kernels.weights, shiftZ, signZ}; }
    // The pixels on which the piece's samples lie.
    Box boxOf(const Piece& piece) const {
        if (piece.isEmpty()) return {0, -1, 0, -1};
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
    void add(const Box& box) {
        forEach(box, [](z8u& hasChanged) { hasChanged = 1; });
    }
    bool touch(const Box& box) {
        bool any = false;
        forEach(box, [&](z8u hasChanged) { any |= hasChanged != 0; });
        return any;
    }

private:
    static constexpr z64s side = 16;
    template <class Visit> void forEach(const Box& box, Visit&& visit) {
        for (z64s y = box.top / side; y <= box.bottom / side; ++y)
            for (z64s x = box.left / side; x <= box.right / side; ++x) visit(tiles_[y * columns_ + x]);
    }
    z64s columns_ = 0;
    Buffer<z8u> tiles_;
};

// ---- sums

// The sums of all pixels, as plain values again.
struct Grid {
    z64s* heights;
    z32s* weights;
    z64s* intensities; // or null
    z64s columns, reachX, reachY;

    // Adds a sample, or subtracts it, in the rows `begin` to `end` - 1. `fixedWidth` is the weights' width
    // when the compiler shall know it, else 0.
    template <z32s sign, z64s fixedWidth = 0>
    void splat(const Sample& sample, z32s intensity, z64s begin, z64s end) const {
        const z64s width = fixedWidth ? fixedWidth : 2 * reachX + 1;
        const z64s top = std::max(sample.row - reachY, begin),
                   bottom = std::min(sample.row + reachY + 1, end);
        const z16s* kernel = sample.weights + (top - sample.row + reachY) * width;
        const z64s height = sign * z64s(sample.height);
        z64s first = top * columns + sample.column - reachX;
        for (z64s y = top; y < bottom; ++y, kernel += width, first += columns) {
#pragma GCC unroll 3
            for (z64s x = 0; x < width; ++x) heights[first + x] += height * kernel[x];
#pragma GCC unroll 3
            for (z64s x = 0; x < width; ++x) weights[first + x] += sign * kernel[x];
            if (!intensities) continue;
            for (z64s x = 0; x < width; ++x) intensities[first + x] += sign * intensity * kernel[x];
        }
    }
    bool isOutlier(const Sample& sample, z64s mostDistance) const {
        const z64s pixel = sample.row * columns + sample.column, weight = weights[pixel];
        if (weight <= 0) return false;
        const z64s distance = std::abs(heights[pixel] - weight * sample.height);
        if (distance <= weight * mostDistance) return false; // most points end here, without a division
        return std::abs(heights[pixel] / weight - sample.height) > mostDistance;
    }
};

class Sums {
public:
    Sums(const Cloud& cloud, const Kernels& kernels, const Projection& projection)
        : cloud_(cloud), kernels_(kernels), projection_(projection) {}

    zResult add(RVOElementSurfaceData* surface);
    zResult removeOutliers(RVOElementSurfaceData* surface, z64s mostDistance);
    // Writes heights, mask and intensities.
    zResult divide(RVOElementSurfaceData* surface) const;

private:
    Grid grid() {
        return {heights_.data(),  weights_.data,   cloud_.intensity ? intensities_.data() : nullptr,
                weights_.columns, kernels_.reachX, kernels_.reachY};
    }
    zResult markPixels(RVOElementSurfaceData* surface) const;
    z32s intensityOf(z64s point) const { return cloud_.intensity ? cloud_.intensity[point] : 0; }

    const Cloud& cloud_;
    const Kernels& kernels_;
    const Projection& projection_;
    Map<z32s> weights_;                  // in the height map, until the heights are known
    Buffer<z64s> heights_, intensities_; // times the weights
    Buffer<Box> boxes_;                  // of the pieces
};

zResult Sums::add(RVOElementSurfaceData* surface) {
    weights_ = mapOf<z32s>(surface->frame().HeightMap);
    TRY(heights_.allocate(weights_.count()));
    if (cloud_.intensity) TRY(intensities_.allocate(weights_.count()));
    TRY(boxes_.allocate(cloud_.pieces.size()));
    TRY(runInBands(surface->JobQueue, boxes_.size(), [&](z64s begin, z64s end) -> zResult {
        for (z64s i = begin; i < end; ++i) boxes_[i] = projection_.boxOf(cloud_.pieces[i]);
        return 1;
    }));

    // Points are seldom spread evenly over the rows: more bands than workers share them better.
    const z64s bands = 4 * RvoJobQueue_ThreadCount(surface->JobQueue);
    return runInBands(surface->JobQueue, bands, 0, weights_.rows, [&](z64s begin, z64s end) -> zResult {
        const Grid grid = this->grid();
        const Placer placer = projection_.placer();
        Sample sample;
        for (z64s i = 0; i < boxes_.size(); ++i) {
            const Box& box = boxes_[i];
            if (box.isEmpty() || box.bottom + kernels_.reachY < begin || box.top - kernels_.reachY >= end)
                continue;
            const Piece& piece = cloud_.pieces[i];
            for (z64s p = piece.first; p < piece.first + piece.count; ++p) {
                if (!placer.place(cloud_.points[p], sample)) continue;
                if (grid.reachX == 1)
                    grid.splat<1, 3>(sample, intensityOf(p), begin, end);
                else
                    grid.splat<1>(sample, intensityOf(p), begin, end);
            }
        }
        return 1;
    });
}

// Most points are no outliers, and what they are compared with stays as it is. Workers find the pieces that
// have one; then these and the pieces where sums have changed are gone through in the points' order.
zResult Sums::removeOutliers(RVOElementSurfaceData* surface, z64s mostDistance) {
    const Grid grid = this->grid();
    const Placer placer = projection_.placer();
    Buffer<z8u> hasOutliers;
    TRY(hasOutliers.allocate(cloud_.pieces.size()));
    TRY(runInBands(surface->JobQueue, cloud_.pieces.size(), [&](z64s begin, z64s end) -> zResult {
        Sample sample;
        for (z64s i = begin; i < end; ++i) {
            const Piece& piece = cloud_.pieces[i];
            bool found = false;
            for (z64s p = piece.first; p < piece.first + piece.count && !found; ++p)
                found = placer.place(cloud_.points[p], sample) && grid.isOutlier(sample, mostDistance);
            hasOutliers[i] = found;
        }
        return 1;
    }));

    ChangedTiles changed;
    TRY(changed.allocate(weights_.rows, weights_.columns));
    Sample sample;
    for (z64s i = 0; i < cloud_.pieces.size(); ++i) {
        if (boxes_[i].isEmpty() || (!hasOutliers[i] && !changed.touch(boxes_[i]))) continue;
        const Piece& piece = cloud_.pieces[i];
        for (z64s p = piece.first; p < piece.first + piece.count; ++p) {
            if (!placer.place(cloud_.points[p], sample) || !grid.isOutlier(sample, mostDistance)) continue;
            grid.splat<-1>(sample, intensityOf(p), 0, weights_.rows);
            changed.add({sample.column - kernels_.reachX, sample.column + kernels_.reachX,
                         sample.row - kernels_.reachY, sample.row + kernels_.reachY});
        }
    }
    return 1;
}

// Marks the pixels with enough weight and divides their intensities. A pixel near an empty one counts as
// empty.
zResult Sums::markPixels(RVOElementSurfaceData* surface) const {
    constexpr z64s blockRows = 64; // few enough for the processor's cache
    const auto mask = mapOf<z16s>(surface->frame().MaskMap);
    const auto intensity = mapOf<z8u>(surface->frame().IntensityMap);
    return runInBands(surface->JobQueue, weights_.rows, [&](z64s begin, z64s end) -> zResult {
        Owned<zArray2> block;
        for (z64s top = begin; top < end; top += blockRows) {
            const z64s bottom = std::min(top + blockRows, end);
            // With the rows around the block, whose gaps count, too.
            const z64s first = std::max<z64s>(top - kernels_.reachY, 0);
            const z64s last = std::min(bottom + kernels_.reachY, weights_.rows);
            if (zArray_Length(block, 0) != last - first)
                TRY(makeMap<z32s>(block, last - first, weights_.columns));
            const auto copy = mapOf<z32s>(block);
            zMemCopy(copy.data, weights_.row(first), z64u(copy.count()) * sizeof(z32s));
            TRY(RvoGeomCommon_ShrinkWeightMap(block, 1, z32s(kernels_.reachX), z32s(kernels_.reachY)));

            const z32s* weight = copy.row(top - first);
            for (z64s i = top * mask.columns; i < bottom * mask.columns; ++i, ++weight) {
                mask.data[i] = *weight > 1;
                if (intensity && *weight > 0)
                    intensity.data[i] = z8u(std::clamp<z64s>(intensities_[i] / *weight, 0, 255));
            }
        }
        return 1;
    });
}

zResult Sums::divide(RVOElementSurfaceData* surface) const {
    TRY(markPixels(surface));
    const auto mask = mapOf<z16s>(surface->frame().MaskMap);
    Buffer<HeightRange> ranges; // of the rows
    TRY(ranges.allocate(weights_.rows));
    TRY(runInBands(surface->JobQueue, weights_.rows, [&](z64s begin, z64s end) -> zResult {
        for (z64s y = begin; y < end; ++y) {
            const z16s* valid = mask.row(y);
            const z64s* sums = &heights_[y * weights_.columns];
            z32s* heights = weights_.row(y); // each takes the place of its weight
            HeightRange range = {32767, -32767};
            for (z64s x = 0; x < weights_.columns; ++x) {
                if (!valid[x]) continue;
                heights[x] = toInt32(z64f(sums[x]) / heights[x]); // exact: sums are below 2^53
                range = {std::min(range.lowest, heights[x]), std::max(range.highest, heights[x])};
            }
            ranges[y] = range;
        }
        return 1;
    }));
    HeightRange all = {32767, -32767};
    for (const HeightRange& range : ranges)
        all = {std::min(all.lowest, range.lowest), std::max(all.highest, range.highest)};
    surface->frame().ValidMinZ = all.lowest;
    surface->frame().ValidMaxZ = all.highest;
    surface->StartMask = 1;
    return 1;
}

// The columns of the cloud that other tools read for this sensor.
void checkPart(RvoSurfaceDataSensor& sensor) {
    const z64s width = sensor.InputPCSizeX, start = sensor.PartStartX;
    if (sensor.InputSizeX > width / 20 && start >= 0 && start + sensor.InputSizeX <= width) return;
    sensor.PartStartX = 0;
    sensor.InputSizeX = sensor.InputPCSizeX;
}

}

zResult RVOElementSurfaceData_ResamplePointCloud(RVOElementSurfaceData* surface, zBool addItem) {
    CHECK(surface);
    RvoSurfaceDataSensor& sensor = surface->sensor();
    RvoSurfaceDataFrame& frame = surface->frame();
    const zPoint3d64f scale = sensor.CloudScale;
    if (!sensor.PointCloud || sensor.InputPCSizeX <= 0 || sensor.InputPCSizeY <= 0)
        return refuseEmptyInput(surface);
    TRY(checkScale(surface, sensor.InputScale, sensor.InputOffset));
    TRY(checkScale(surface, scale, sensor.CloudOffset));
    if (std::abs(sensor.CloudOffset.z / scale.z) >= 1e9) return refuseInput(surface);

    Cloud cloud;
    TRY(cutCloud(surface, cloud));
    TRY(makeGrid(surface, cloud));
    Kernels kernels;
    TRY(kernels.make(std::abs(sensor.InputScale.x / frame.Scale.x),
                     std::abs(sensor.InputScale.y / frame.Scale.y)));
    TRY(RVOElementSurfaceData_CreateWorkingMaps(surface));
    surface->orientFrame(surface->SensorIndex);
    checkPart(sensor);

    Projection projection(kernels);
    TRY(projection.make(sensor, frame));
    {
        Sums sums(cloud, kernels, projection);
        TRY(sums.add(surface));
        const z64f tenPixels = std::max(frame.Scale.x, frame.Scale.y) / frame.Scale.z * 10;
        TRY(sums.removeOutliers(surface, z64s(std::min(tenPixels, 1e9))));
        TRY(sums.divide(surface));
    }
    if (cloud.intensity) sensor.replaceIntensity(mapOf<z8u>(frame.IntensityMap).data);
    TRY(RVOElementSurfaceData_MarkInvalidPixels(surface));
    return finishMaps(surface, addItem);
}
