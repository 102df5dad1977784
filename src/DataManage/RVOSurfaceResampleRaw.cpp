// Point clouds as working maps.
//
// A point adds its height to the pixels around it, with weights that fall off like a Gaussian as wide as the
// distance of the points. Heights are the sums divided by the weights. Points far from the height at their
// place are then taken out of the sums again, one after the other: each is compared with what the ones before
// it have left.
//
// The sums are integers, so their order doesn't matter. Each worker has rows of its own and adds to these
// what falls there. Short pieces of the cloud with known limits tell which points that can be. The sums take
// most of the time, and memory that is touched first costs as much: so they are small, and those of the
// heights stand in the height map.
#include "DataManage/CloudEdges.x.h"
#include "DataManage/CloudGrid.x.h"
#include "DataManage/CloudPlaces.x.h"
#include "DataManage/CloudSums.x.h"
#include "DataManage/RVOSurfaceResampleUniform.x.h"
#include "Platform/Numbers.h"
#include "Platform/WideLoops.h"
#include "Utilities/Median.h"

#include <atomic>
#include <cmath>
#include <numeric>

namespace {

template <class Height, class Weight> class Sums {
public:
    Sums(RVOElementSurfaceData* surface, const Cloud& cloud, const CloudKernels& kernels,
         const CloudProjection& projection)
        : surface_(surface),
          cloud_(cloud),
          kernels_(kernels),
          projection_(projection),
          map_(mapOf<z32s>(surface->frame().HeightMap)) {}

    // `fits` tells whether no sum was too large.
    zResult add(z64s mostDistance, bool* fits);
    // What lies further from the mean at its place.
    zResult removeOutliers(z64s mostDistance);
    // Writes heights, mask and intensities.
    zResult divide();
    // Then gives pixels at jumps the height of their side,
    zResult sharpen();
    // or all the height of the nearest point: means over neighbours would be too smooth.
    zResult takeNearest(z64s mostDistance);

private:
    using Sum = typename CloudSums<Height, Weight>::Sum;
    Sum* heights() {
        if constexpr (std::is_same_v<Height, z32s>)
            return reinterpret_cast<Sum*>(map_.data);
        else
            return heights_.data();
    }
    CloudSums<Height, Weight> grid() {
        return {heights(),        weights_.data(),    cloud_.intensity ? intensities_.data() : nullptr,
                kernels_.weights, projection_.shiftZ, projection_.signZ,
                map_.columns,     kernels_.reachX,    kernels_.reachY};
    }
    // The pieces whose weights may lie in the rows `begin` to `end` - 1.
    template <class Visit> void forEachPiece(z64s begin, z64s end, Visit&& visit) const {
        for (z64s i = 0; i < boxes_.size(); ++i) {
            const PixelBox& box = boxes_[i];
            if (!box.isEmpty() && box.bottom + kernels_.reachY >= begin && box.top - kernels_.reachY < end)
                visit(i);
        }
    }
    // Calls work(sample, point) for their points.
    template <class Work> void forEachSample(z64s begin, z64s end, Work&& work) const {
        forEachPiece(begin, end, [&](z64s i) { forEachSampleOf(cloud_.pieces[i], work); });
    }
    template <class Work> void forEachSampleOf(const CloudPiece& piece, Work&& work) const {
        const CloudPlacer placer = projection_.placer();
        const zPoint3d16s* const points = cloud_.points;
        const z64s end = piece.first + piece.count;
        const bool hasStrays = piece.hasStrays();
        CloudSample sample;
        for (z64s p = piece.first; p < end; ++p)
            if (!(hasStrays && piece.isStray(p)) && placer.place(points[p], sample)) work(sample, p);
    }
    void addQuickly(const CloudPiece& piece);
    // Whether one of its points in the rows `begin` to `end` - 1 is an outlier. Adds up what they weigh.
    bool checkPiece(const CloudPiece& piece, z64s begin, z64s end, z64s mostDistance, z64s& weight);
    void findGaps(z64s y, Buffer<Weight>& column, Weight* least) const;
    z64f coveredShare(z64s y, z64s x) const;
    bool countsAtRim(z64s y, z64s x) const;
    zResult keepPiecesAt(CloudEdges& edges);
    template <class Work>
    void forEachPixel(const CloudSample& sample, z64s begin, z64s end, Work&& work) const;
    z32s intensityOf(z64s point) const { return cloud_.intensity ? cloud_.intensity[point] : 0; }

    RVOElementSurfaceData* surface_;
    const Cloud& cloud_;
    const CloudKernels& kernels_;
    const CloudProjection& projection_;
    Map<z32s> map_;                     // the height map
    Buffer<Sum> heights_, intensities_; // times the weights
    Buffer<Weight> weights_;
    Buffer<PixelBox> boxes_;      // of the pieces
    Buffer<z8u> hasOutliers_;     // the piece
    Buffer<CloudSample> removed_; // outliers
};

// Functions of their own have enough registers.
template <class Height, class Weight>
[[gnu::noinline]] bool Sums<Height, Weight>::checkPiece(const CloudPiece& piece, z64s begin, z64s end,
                                                        z64s mostDistance, z64s& weight) {
    const CloudSums<Height, Weight> grid = this->grid();
    const z32s* const totals = kernels_.totals.data();
    z64s added = 0;
    bool hasOutliers = false;
    forEachSampleOf(piece, [&](const CloudSample& sample, z64s) {
        if (sample.row < begin || sample.row >= end) return;
        added += totals[sample.kernel];
        hasOutliers |= grid.isOutlier(sample, mostDistance);
    });
    weight += added;
    return hasOutliers;
}
template <class Height, class Weight>
[[gnu::noinline]] void Sums<Height, Weight>::addQuickly(const CloudPiece& piece) {
    CloudWindow<Height, Weight> window(grid(), kernels_.wide.data());
    forEachSampleOf(piece, [&](const CloudSample& sample, z64s) { window.add(sample); });
}

template <class Height, class Weight> zResult Sums<Height, Weight>::add(z64s mostDistance, bool* fits) {
    if (!std::is_same_v<Height, z32s>) TRY(heights_.allocate(map_.count()));
    if (cloud_.intensity) TRY(intensities_.allocate(map_.count()));
    TRY(weights_.allocate(map_.count()));
    TRY(hasOutliers_.allocate(cloud_.pieces.size()));
    TRY(boxes_.allocate(cloud_.pieces.size()));
    TRY(runInBands(surface_->JobQueue, boxes_.size(),
                   [&](z64s i) { boxes_[i] = projection_.boxOf(cloud_.pieces[i]); }));

    // Points are seldom spread evenly over the rows: more bands than workers share them better.
    const z64s bands = 4 * RvoJobQueue_ThreadCount(surface_->JobQueue);
    std::atomic<z64s> missing = 0; // weights that have left their sums
    TRY(runInBands(surface_->JobQueue, bands, 0, map_.rows, [&](z64s begin, z64s end) -> zResult {
        const CloudSums<Height, Weight> grid = this->grid();
        const bool isSmall = kernels_.size() == 9 && !cloud_.intensity;
        std::fill(map_.row(begin), map_.row(end), 0);
        forEachPiece(begin, end, [&](z64s i) {
            const bool isInside = boxes_[i].top > begin && boxes_[i].bottom < end - 1;
            if (isSmall && isInside) return addQuickly(cloud_.pieces[i]);
            forEachSampleOf(cloud_.pieces[i], [&](const CloudSample& sample, z64s point) {
                grid.template splat<1>(sample, intensityOf(point), begin, end);
            });
        });
        z64s added = 0;
        forEachPiece(begin, end, [&](z64s i) {
            if (checkPiece(cloud_.pieces[i], begin, end, mostDistance, added))
                std::atomic_ref(hasOutliers_[i]).store(1, std::memory_order_relaxed);
        });
        const Weight* const first = grid.weights + begin * map_.columns;
        missing += added - std::accumulate(first, first + (end - begin) * map_.columns, z64s(0));
        return 1;
    }));
    *fits = missing == 0; // over all rows, and then none has left
    return 1;
}

// Most points are no outliers, and what they are compared with stays as it is. So only the pieces that have
// one, and those where sums have changed, are gone through in the points' order.
template <class Height, class Weight> zResult Sums<Height, Weight>::removeOutliers(z64s mostDistance) {
    const CloudSums<Height, Weight> grid = this->grid();
    ChangedTiles changed;
    TRY(changed.allocate(map_.rows, map_.columns));
    zResult status = 1;
    for (z64s i = 0; i < cloud_.pieces.size(); ++i) {
        if (boxes_[i].isEmpty() || (!hasOutliers_[i] && !changed.touch(boxes_[i]))) continue;
        forEachSampleOf(cloud_.pieces[i], [&](const CloudSample& sample, z64s point) {
            if (status != 1 || !grid.isOutlier(sample, mostDistance)) return;
            grid.template splat<-1>(sample, intensityOf(point), 0, map_.rows);
            status = removed_.append(sample);
            changed.add({sample.column - kernels_.reachX, sample.column + kernels_.reachX,
                         sample.row - kernels_.reachY, sample.row + kernels_.reachY});
        });
    }
    return status;
}

// The least weight within reach of each pixel of a row. `column` is that along the columns alone.
template <class Height, class Weight>
void Sums<Height, Weight>::findGaps(z64s y, Buffer<Weight>& column, Weight* least) const {
    const z64s columns = map_.columns, reach = kernels_.reachX;
    const auto rowOf = [&](z64s row) { return weights_.data() + row * columns; };
    std::copy_n(rowOf(y), columns, column.data());
    for (z64s other = std::max<z64s>(y - kernels_.reachY, 0);
         other <= std::min(y + kernels_.reachY, map_.rows - 1); ++other)
        for (z64s x = 0; x < columns; ++x) column[x] = std::min(column[x], rowOf(other)[x]);
    std::copy_n(column.data(), columns, least);
    for (z64s offset = 1; offset <= std::min(reach, columns - 1); ++offset) {
        for (z64s x = offset; x < columns; ++x) least[x] = std::min(least[x], column[x - offset]);
        for (z64s x = 0; x < columns - offset; ++x) least[x] = std::min(least[x], column[x + offset]);
    }
}

// How much of a pixel beside an empty one the surface covers, which ends half the way behind its last points:
// their weights tell.
template <class Height, class Weight> z64f Sums<Height, Weight>::coveredShare(z64s y, z64s x) const {
    constexpr z64s mostAround = 7;
    const z64s stepX = (kernels_.reachX + 1) / 2, stepY = (kernels_.reachY + 1) / 2;
    Weight around[mostAround * mostAround] = {};
    z64s count = 0;
    for (z64s j = y - kernels_.reachY - 1; j <= y + kernels_.reachY + 1; j += stepY)
        for (z64s i = x - kernels_.reachX - 1; i <= x + kernels_.reachX + 1; i += stepX)
            if (j >= 0 && j < map_.rows && i >= 0 && i < map_.columns && weights_[j * map_.columns + i] > 0)
                around[count++] = weights_[j * map_.columns + i];
    constexpr z64f fewestPoints = 2.5; // one or two alone are no surface
    const z64f all = z64f(std::accumulate(around, around + count, z64s(0)) * stepX * stepY);
    if (all < fewestPoints * kernels_.totals[kernels_.positions / 2 * (kernels_.positions + 1)]) return 0;
    const Weight inside = quantileOf(around, around + count, 0.75); // the largest may be those of a heap
    return z64f(weights_[y * map_.columns + x]) / std::max(z64f(inside), 1.0);
}

// Calls visit(i) for the few items that have the value.
template <class T, class Visit> void forEachRare(const T* items, z64s count, T value, Visit&& visit) {
    constexpr z64s blockSize = 64;
    for (z64s begin = 0; begin < count; begin += blockSize) {
        const z64s end = std::min(begin + blockSize, count);
        T isThere = 0; // all of a block at once: vectorised
        for (z64s i = begin; i < end; ++i) isThere |= T(items[i] == value);
        for (z64s i = begin; isThere && i < end; ++i)
            if (items[i] == value) visit(i);
    }
}

// Pixels count as often as they are covered. So rims stay where they are, wherever pixels lie between points.
template <class Height, class Weight> bool Sums<Height, Weight>::countsAtRim(z64s y, z64s x) const {
    constexpr z64f contrast = 1.3; // a pixel on the last point has nearly all of the weight inside
    return 0.5 + contrast * (coveredShare(y, x) - 0.5) > evenlySpread(x, y);
}

// Sums of 32 bits stand where the heights go.
template <class Height, class Sum, class Weight>
WIDEST_LOOPS HeightRange divideRow(const Sum* sums, const Weight* weights, const z16s* valid, z64s count,
                                   z64f shift, z64f sign, z32s* heights) {
    const auto sumAt = [=](z64s x) {
        if constexpr (std::is_same_v<Height, z32s>)
            return z64f(heights[x]);
        else
            return z64f(Height(sums[x]));
    };
    z32s lowest = 32767, highest = -32767;
    for (z64s x = 0; x < count; ++x) {
        // Without branches, so that it is vectorised.
        const z32s counts = valid[x] != 0;
        const z64f weight = 1 + counts * (z64f(weights[x]) - 1); // exact: sums are below 2^53
        const z64f mean = sign * (sumAt(x) + shift * weight) / weight;
        const z32s height = clampToInt32(mean + std::copysign(0.5, mean));
        heights[x] = height;
        const z32s low = counts ? height : 32767, high = counts ? height : -32767;
        lowest = low < lowest ? low : lowest;
        highest = high > highest ? high : highest;
    }
    return {lowest, highest};
}

// Pixels with weight count. Where an empty one is near, the surface may end before.
template <class Height, class Weight> zResult Sums<Height, Weight>::divide() {
    const auto mask = mapOf<z16s>(surface_->frame().MaskMap);
    const auto intensity = mapOf<z8u>(surface_->frame().IntensityMap);
    const z64s columns = map_.columns;
    Buffer<HeightRange> ranges; // of the rows
    TRY(ranges.allocate(map_.rows));
    TRY(runInBands(surface_->JobQueue, map_.rows, [&](z64s begin, z64s end) -> zResult {
        Buffer<Weight> column, gaps; // those of the rows before, at and behind y
        TRY(column.allocate(columns));
        TRY(gaps.allocate(3 * columns));
        const auto gapsOf = [&](z64s y) { return gaps.data() + (y + 3) % 3 * columns; };
        const auto findGapsOf = [&](z64s y) {
            findGaps(std::clamp<z64s>(y, 0, map_.rows - 1), column, gapsOf(y));
        };
        findGapsOf(begin - 1);
        findGapsOf(begin);
        for (z64s y = begin; y < end; ++y) {
            findGapsOf(y + 1);
            const Weight *const above = gapsOf(y - 1), *const least = gapsOf(y), *const below = gapsOf(y + 1);
            for (z64s x = 0; x < columns; ++x) column[x] = std::min(std::min(above[x], below[x]), least[x]);
            const Weight* const weights = weights_.data() + y * columns;
            z16s* const valid = mask.row(y);
            for (z64s x = 0; x < columns; ++x) valid[x] = weights[x] > 1;
            forEachRare(column.data(), columns, Weight(0), [&](z64s x) {
                for (z64s i = std::max<z64s>(x - 1, 0); i <= std::min(x + 1, columns - 1); ++i)
                    if (valid[i]) valid[i] = countsAtRim(y, i);
            });
            ranges[y] = divideRow<Height>(heights() + y * columns, weights, valid, columns,
                                          projection_.shiftZ, projection_.signZ, map_.row(y));
            if (!intensity) continue;
            const auto greyAt = [&](z64s x) {
                return z8u(std::clamp<z64s>(z64s(intensities_[y * columns + x]) / weights[x], 0, 255));
            };
            for (z64s x = 0; x < columns; ++x) intensity.at(y, x) = valid[x] ? greyAt(x) : z8u(0);
        }
        return 1;
    }));
    HeightRange all = {32767, -32767};
    for (const HeightRange& range : ranges)
        all = {std::min(all.lowest, range.lowest), std::max(all.highest, range.highest)};
    surface_->frame().ValidMinZ = all.lowest;
    surface_->frame().ValidMaxZ = all.highest;
    surface_->StartMask = 1;
    return 1;
}

// Calls work(pixel, sample, weight) for the pixels that a sample reaches in the rows `begin` to `end` - 1.
template <class Height, class Weight>
template <class Work>
void Sums<Height, Weight>::forEachPixel(const CloudSample& sample, z64s begin, z64s end, Work&& work) const {
    const z64s reachX = kernels_.reachX, reachY = kernels_.reachY, width = 2 * reachX + 1;
    const z16s* const kernel = kernels_.weights + sample.kernel * kernels_.size();
    for (z64s y = std::max(sample.row - reachY, begin); y < std::min(sample.row + reachY + 1, end); ++y)
        for (z64s x = 0; x < width; ++x)
            work(y * map_.columns + sample.column - reachX + x,
                 kernel[(y - sample.row + reachY) * width + x]);
}

// Forgets the pieces that no edge can see.
template <class Height, class Weight> zResult Sums<Height, Weight>::keepPiecesAt(CloudEdges& edges) {
    const z64s reachX = kernels_.reachX, reachY = kernels_.reachY;
    ChangedTiles tiles;
    TRY(tiles.allocate(map_.rows, map_.columns));
    TRY(edges.forEach(nullptr, [&](z64s y, z64s x, auto&) {
        tiles.add({std::max<z64s>(x - reachX, 0), std::min(x + reachX, map_.columns - 1),
                   std::max<z64s>(y - reachY, 0), std::min(y + reachY, map_.rows - 1)});
    }));
    return runInBands(surface_->JobQueue, boxes_.size(), [&](z64s i) {
        if (!boxes_[i].isEmpty() && !tiles.touch(boxes_[i])) boxes_[i] = PixelBox::none();
    });
}

template <class Height, class Weight> zResult Sums<Height, Weight>::sharpen() {
    const zPoint3d64f scale = surface_->frame().Scale, points = surface_->sensor().InputScale;
    CloudEdges edges;
    TRY(edges.begin(map_, mapOf<z16s>(surface_->frame().MaskMap), kernels_.reachX, kernels_.reachY));
    // Wires, fins and grooves as narrow as the points' distance lose to what lies around them, and leave no
    // jump in the map. Where a second surface lies below the first, all pixels have kept the weight of one.
    const z64f weightOfOne = kernels_.totals[kernels_.positions / 2 * (kernels_.positions + 1)] *
                             std::abs(scale.x * scale.y / (points.x * points.y));
    for (const CloudSample& sample : removed_)
        forEachPixel(sample, 0, map_.rows, [&](z64s pixel, z64s) {
            if (4 * z64f(weights_[pixel]) < 3 * weightOfOne) edges.mark(pixel);
        });
    TRY(edges.find(surface_->JobQueue, clampToInt32(std::max(scale.x, scale.y) / scale.z)));
    if (edges.empty()) return 1;
    TRY(keepPiecesAt(edges));
    const auto forEachAtEdges = [&](auto&& work) {
        return runInBands(surface_->JobQueue, map_.rows, [&](z64s begin, z64s end) -> zResult {
            forEachSample(begin, end, [&](const CloudSample& sample, z64s) {
                const z32s height = projection_.signZ * (sample.height + projection_.shiftZ);
                forEachPixel(sample, begin, end, [&](z64s pixel, z64s weight) {
                    if (edges.isEdge(pixel)) work(pixel, height, weight);
                });
            });
            return 1;
        });
    };
    TRY(forEachAtEdges([&](z64s pixel, z32s height, z64s) { edges.widen(pixel, height); }));
    TRY(forEachAtEdges([&](z64s pixel, z32s height, z64s weight) { edges.add(pixel, height, weight); }));
    return edges.store(surface_->JobQueue);
}

// Where the surface slopes, points beside a pixel are higher or lower than what lies on it. The slope is that
// of the mean heights over several pixels, so that short waves have no part in it, and beside jumps the lower
// one.
template <class Height, class Weight> zResult Sums<Height, Weight>::takeNearest(z64s mostDistance) {
    constexpr z64s reach = 8;
    const auto mask = mapOf<z16s>(surface_->frame().MaskMap);
    const z64s parts = kernels_.positions; // of a pixel along each axis, in which ways count
    const auto slopeAt = [&](z64s pixel, z64s step, z64s before, z64s behind) {
        const auto rise = [&](z64s to) { return z64f(map_.data[to] - map_.data[pixel]) / reach; };
        const bool hasBefore = before >= reach && mask.data[pixel - reach * step],
                   hasNext = behind >= reach && mask.data[pixel + reach * step];
        const z64f last = hasBefore ? -rise(pixel - reach * step) : 0,
                   next = hasNext ? rise(pixel + reach * step) : 0;
        if (!hasBefore || !hasNext) return last + next;
        return last * next < 0 ? 0 : std::abs(last) < std::abs(next) ? last : next;
    };
    struct Nearest {
        z32f square; // of the distance
        z32f above;  // the mean height
    };
    Buffer<Nearest> nearest;
    TRY(nearest.allocate(map_.count()));
    std::fill(nearest.begin(), nearest.end(), Nearest{std::numeric_limits<z32f>::max(), 0});
    TRY(runInBands(surface_->JobQueue, map_.rows, [&](z64s begin, z64s end) -> zResult {
        forEachSample(begin, end, [&](const CloudSample& sample, z64s) {
            const z64s own = sample.row * map_.columns + sample.column;
            if (!mask.data[own]) return;
            const z64f slopeX = slopeAt(own, 1, sample.column, map_.columns - 1 - sample.column),
                       slopeY = slopeAt(own, map_.columns, sample.row, map_.rows - 1 - sample.row);
            const z64s height = projection_.signZ * (z64s(sample.height) + projection_.shiftZ);
            const z64s partX = sample.kernel % parts - parts / 2, partY = sample.kernel / parts - parts / 2;
            for (z64s y = std::max(sample.row - kernels_.reachY, begin);
                 y < std::min(sample.row + kernels_.reachY + 1, end); ++y)
                for (z64s x = sample.column - kernels_.reachX; x <= sample.column + kernels_.reachX; ++x) {
                    const z64s pixel = y * map_.columns + x, wayX = (x - sample.column) * parts - partX,
                               wayY = (y - sample.row) * parts - partY;
                    const z32f square = z32f(wayX * wayX + wayY * wayY);
                    if (square >= nearest[pixel].square || !mask.data[pixel]) continue;
                    const z64f above = z64f(height - map_.data[pixel]) +
                                       (slopeX * z64f(wayX) + slopeY * z64f(wayY)) / z64f(parts);
                    if (std::abs(above) <= z64f(mostDistance)) nearest[pixel] = {square, z32f(above)};
                }
        });
        return 1;
    }));
    TRY(runInBands(surface_->JobQueue, map_.count(),
                   [&](z64s pixel) { map_.data[pixel] += toInt32(std::round(nearest[pixel].above)); }));
    TRY(surface_->frame().measureHeights(surface_->JobQueue));
    ++surface_->frame().ValidMinZ; // the next step takes it from the lowest height
    return 1;
}

// `fits` is false when the sums need more digits.
template <class Height, class Weight>
zResult fillMaps(RVOElementSurfaceData* surface, const Cloud& cloud, const CloudKernels& kernels,
                 const CloudProjection& projection, bool* fits) {
    const zPoint3d64f& scale = surface->frame().Scale;
    const z64f tenPixels = std::max(scale.x, scale.y) / scale.z * 10;
    Sums<Height, Weight> sums(surface, cloud, kernels, projection);
    const z64s mostDistance = z64s(std::min(tenPixels, 65536.0)); // heights have 16 bits
    TRY(sums.add(mostDistance, fits));
    if (!*fits) return 1;
    TRY(sums.removeOutliers(mostDistance));
    TRY(sums.divide());
    return measuresRoughness(surface) ? sums.takeNearest(mostDistance) : sums.sharpen();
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
    CloudKernels kernels;
    TRY(kernels.make(std::abs(sensor.InputScale.x / frame.Scale.x),
                     std::abs(sensor.InputScale.y / frame.Scale.y)));
    TRY(fitWorkingMaps(surface));
    surface->orientFrame(surface->SensorIndex);
    checkPart(sensor);

    CloudProjection projection(kernels);
    TRY(projection.make(surface->JobQueue, sensor, frame));
    bool fits = false;
    TRY((fillMaps<z32s, z16u>(surface, cloud, kernels, projection, &fits)));
    if (!fits) TRY((fillMaps<z64s, z64s>(surface, cloud, kernels, projection, &fits)));
    if (cloud.intensity) sensor.replaceIntensity(mapOf<z8u>(frame.IntensityMap).data);
    TRY(RVOElementSurfaceData_MarkInvalidPixels(surface));
    findCloudEnds(surface);
    return finishMaps(surface, addItem);
}
