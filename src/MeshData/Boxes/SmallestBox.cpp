// Only corners of the points' convex hull touch the smallest box, and few of them matter. The search looks at
// a small set of points: the extreme ones in some directions. The smallest box around these is at most as
// large as the one wanted. Where points stick out of it, the outermost join the set, until a box around all
// points is as small as the one around the set.
//
// Seen along one of its edges, the smallest box has a side along an edge of the hull. Turning a box about one
// axis after the other to the smallest rectangle across ends after a few turns; where depends on the start,
// so it is done from directions all around.
#include "MeshData/Boxes/SmallestBox.x.h"

#include "Utilities/BandSums.h"
#include "Utilities/Geometry/ConvexHull.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

// Evenly over half a sphere, along a spiral.
zPoint3d64f directionOf(z64s i, z64s count) {
    const z64f z = (z64f(i) + 0.5) / z64f(count), turn = 2.399963229728653 * z64f(i);
    const z64f radius = std::sqrt(1 - z * z);
    return {radius * std::cos(turn), radius * std::sin(turn), z};
}

// ---- extreme points

// How far points reach in a direction, and where in memory the outermost are.
struct Reach {
    z32f low = std::numeric_limits<z32f>::max(), high = std::numeric_limits<z32f>::lowest();
    z64s lowBlock = -1, highBlock = -1;

    void operator+=(const Reach& other) {
        if (other.low < low) low = other.low, lowBlock = other.lowBlock;
        if (other.high > high) high = other.high, highBlock = other.highBlock;
    }
};
template <z64s count> struct Reaches {
    Reach of[count];

    void operator+=(const Reaches& other) {
        for (z64s i = 0; i < count; ++i) of[i] += other.of[i];
    }
};

// The used ones of some points in a row, as offsets from the first of all.
struct Block {
    static constexpr z64s capacity = 1024, lanes = 8; // side by side, for the compiler to vectorise
    z32f x[capacity], y[capacity], z[capacity];
    z64s begin = 0, count = 0;

    Reach along(zPoint3d32f direction) const {
        z32f low[lanes], high[lanes];
        std::fill(low, low + lanes, std::numeric_limits<z32f>::max());
        std::fill(high, high + lanes, std::numeric_limits<z32f>::lowest());
        for (z64s i = 0; i < count; i += lanes)
            for (z64s j = 0; j < lanes; ++j) {
                const z32f value = direction.x * x[i + j] + direction.y * y[i + j] + direction.z * z[i + j];
                low[j] = value < low[j] ? value : low[j];
                high[j] = value > high[j] ? value : high[j];
            }
        return {*std::min_element(low, low + lanes), *std::max_element(high, high + lanes), begin, begin};
    }
    void fillLanes() {
        for (z64s i = count; i % lanes != 0; ++i) x[i] = x[0], y[i] = y[0], z[i] = z[0];
    }
};

bool isPlace(zPoint3d32f p) { // neither infinite nor so far away that sums would be
    constexpr z32f farthest = 1e18f;
    return std::abs(p.x) < farthest && std::abs(p.y) < farthest && std::abs(p.z) < farthest;
}

struct Points {
    RvoJobQueue* queue;
    Items<zPoint3d32f> all;
    const z8u* isUsed;
    zPoint3d64f origin = {};

    bool has(z64s i) const { return (!isUsed || isUsed[i]) && isPlace(all[i]); }
    zPoint3d64f operator[](z64s i) const { return toDouble(all[i]) - origin; }

    void read(z64s begin, z64s end, Block& block) const {
        block.begin = begin;
        block.count = 0;
        for (z64s i = begin; i < end; ++i) {
            if (!has(i)) continue;
            const zPoint3d32f p = toFloat((*this)[i]);
            block.x[block.count] = p.x;
            block.y[block.count] = p.y;
            block.z[block.count++] = p.z;
        }
        block.fillLanes();
    }

    // Lowest and highest in each direction.
    template <z64s count>
    zResult findOutermost(const zPoint3d64f (&directions)[count], zPoint3d64f (&outermost)[count][2]) const {
        Reaches<count> reaches;
        TRY(sumInBands(queue, all.count, reaches, [&](z64s begin, z64s end, Reaches<count>& band) {
            Block block;
            for (z64s i = begin; i < end; i += Block::capacity) {
                read(i, std::min(i + Block::capacity, end), block);
                if (block.count == 0) continue;
                for (z64s j = 0; j < count; ++j) band.of[j] += block.along(toFloat(directions[j]));
            }
        }));
        for (z64s i = 0; i < count; ++i) {
            outermost[i][0] = outermostIn(reaches.of[i].lowBlock, -directions[i]);
            outermost[i][1] = outermostIn(reaches.of[i].highBlock, directions[i]);
        }
        return 1;
    }

private:
    zPoint3d64f outermostIn(z64s block, zPoint3d64f direction) const {
        zPoint3d64f outermost = {};
        z64f most = std::numeric_limits<z64f>::lowest();
        for (z64s i = block; i < std::min(block + Block::capacity, all.count); ++i) {
            if (!has(i)) continue;
            const z64f value = dot(direction, (*this)[i]);
            if (value > most) most = value, outermost = (*this)[i];
        }
        return outermost;
    }
};

// ---- boxes around few points

struct Box {
    zPoint3d64f axes[3] = {};
    z64f low[3] = {}, high[3] = {};

    z64f size(z32s axis) const { return high[axis] - low[axis]; }
    void fit(z32s axis, const Buffer<zPoint3d64f>& points) {
        low[axis] = high[axis] = dot(axes[axis], points[0]);
        for (const zPoint3d64f p : points) {
            const z64f value = dot(axes[axis], p);
            low[axis] = std::min(low[axis], value);
            high[axis] = std::max(high[axis], value);
        }
    }
};

class Search {
public:
    Search() {
        for (z64s i = 0; i < boxCount_; ++i) {
            const zPoint3d64f z = directionOf(i, boxCount_);
            const RvoTransform3D tilt = RvoGeomCommon_TiltTransform3D(z.x, z.y, z.z);
            boxes_[i].axes[0] = axisX(tilt);
            boxes_[i].axes[1] = axisY(tilt);
            boxes_[i].axes[2] = axisZ(tilt);
        }
    }

    zResult add(zPoint3d64f point) {
        if (std::any_of(points_.begin(), points_.end(),
                        [=](zPoint3d64f p) { return p.x == point.x && p.y == point.y && p.z == point.z; }))
            return 1;
        thinnest_ = std::max(thinnest_, 1e-6 * lengthOf(point));
        TRY(flat_.resize(points_.size() + 1));
        TRY(hull_.resize(2 * points_.size() + 4));
        return points_.append(point);
    }

    // Sheets have a thickness here, or any turn of one would be as good.
    z64f volumeOf(const Box& box) const { return areaAcross(box, 0) * (box.size(0) + thinnest_); }

    // Goes on from where the boxes were, which is near when few points were added. After the first time only
    // the best ones are worth it.
    const Box& run() {
        for (z64s i = 0; i < boxCount_; ++i) shrink(boxes_[i]);
        std::sort(boxes_, boxes_ + boxCount_,
                  [this](const Box& a, const Box& b) { return volumeOf(a) < volumeOf(b); });
        boxCount_ = bestCount;
        return boxes_[0];
    }

private:
    static constexpr z64s startCount = 320, bestCount = 40;

    z64f areaAcross(const Box& box, z32s axis) const {
        return (box.size((axis + 1) % 3) + thinnest_) * (box.size((axis + 2) % 3) + thinnest_);
    }

    void shrink(Box& box) {
        for (z32s axis = 0; axis < 3; ++axis) box.fit(axis, points_);
        constexpr z32s mostTurns = 60;
        z32s unchanged = 0;
        for (z32s turn = 0; turn < mostTurns && unchanged < 3; ++turn)
            unchanged = turnAbout(box, (turn + 2) % 3) ? 1 : unchanged + 1;
    }

    bool turnAbout(Box& box, z32s axis) {
        const z32s u = (axis + 1) % 3, v = (axis + 2) % 3;
        for (z64s i = 0; i < points_.size(); ++i)
            flat_[i] = {dot(box.axes[u], points_[i]), dot(box.axes[v], points_[i])};
        std::sort(flat_.begin(), flat_.end(),
                  [](zPoint64f a, zPoint64f b) { return a.x < b.x || (a.x == b.x && a.y < b.y); });
        const z64s count = findHull(flat_.data(), flat_.size(), hull_.data());
        constexpr z64f leastGain = 1e-9; // of the area; less may be rounding
        z64f least = (1 - leastGain) * areaAcross(box, axis);
        zPoint64f best = {};
        for (z64s i = 0; i < count; ++i) {
            const zPoint64f a = hull_[i], b = hull_[i + 1];
            const z64f length = std::hypot(b.x - a.x, b.y - a.y);
            if (!(length > 0)) continue;
            const z64f x = (b.x - a.x) / length, y = (b.y - a.y) / length;
            z64f lowU = 0, highU = 0, highV = 0;
            for (z64s j = 0; j < count; ++j) {
                const z64f dx = hull_[j].x - a.x, dy = hull_[j].y - a.y;
                const z64f along = x * dx + y * dy;
                lowU = std::min(lowU, along);
                highU = std::max(highU, along);
                highV = std::max(highV, x * dy - y * dx);
            }
            const z64f area = (highU - lowU + thinnest_) * (highV + thinnest_);
            if (area < least) least = area, best = {x, y};
        }
        if (best.x == 0 && best.y == 0) return false;
        // Axes keep their names, or turns might go past one of them for ever.
        if (std::abs(best.y) > std::abs(best.x)) best = {best.y, -best.x};
        const zPoint3d64f along = normalized(best.x * box.axes[u] + best.y * box.axes[v]);
        box.axes[u] = along;
        box.axes[v] = cross(box.axes[axis], along);
        box.fit(u, points_);
        box.fit(v, points_);
        return true;
    }

    Box boxes_[startCount];
    z64s boxCount_ = startCount;
    Buffer<zPoint3d64f> points_;
    Buffer<zPoint64f> flat_, hull_; // seen along an axis
    z64f thinnest_ = 0;
};

}

zResult findSmallestBox(RvoJobQueue* queue, Items<zPoint3d32f> all, const z8u* isUsed, SmallestBox* result) {
    *result = {};
    Points points{queue, all, isUsed};
    z64s first = 0;
    while (first < all.count && !points.has(first)) ++first;
    if (first == all.count) return 1;
    points.origin = toDouble(all[first]);

    Search search;
    constexpr z64s directionCount = 81; // 15 degrees apart
    zPoint3d64f directions[directionCount], around[directionCount][2];
    for (z64s i = 0; i < directionCount; ++i) directions[i] = directionOf(i, directionCount);
    TRY(points.findOutermost(directions, around));
    for (const auto& pair : around)
        for (const zPoint3d64f p : pair) TRY(search.add(p));

    constexpr z32s mostRounds = 30;
    constexpr z64f tolerance = 1e-6; // of the volume, by which another box may be smaller
    Box best;
    z64f least = std::numeric_limits<z64f>::max();
    for (z32s round = 0; round < mostRounds; ++round) {
        Box box = search.run();
        if (least <= (1 + tolerance) * search.volumeOf(box)) break;
        zPoint3d64f outermost[3][2];
        TRY(points.findOutermost(box.axes, outermost));
        for (z32s axis = 0; axis < 3; ++axis) {
            box.low[axis] = dot(box.axes[axis], outermost[axis][0]);
            box.high[axis] = dot(box.axes[axis], outermost[axis][1]);
            for (const zPoint3d64f p : outermost[axis]) TRY(search.add(p));
        }
        const z64f volume = search.volumeOf(box);
        if (volume < least) least = volume, best = box;
    }

    result->centre = points.origin;
    for (z32s axis = 0; axis < 3; ++axis) {
        result->axes[axis] = best.axes[axis];
        result->size[axis] = best.size(axis);
        result->centre += 0.5 * (best.low[axis] + best.high[axis]) * best.axes[axis];
    }
    const z64f longest = std::max({best.size(0), best.size(1), best.size(2)});
    const auto hasLength = [=](z64f size) { return size > 1e-6 * longest; };
    result->exists = std::count_if(result->size, result->size + 3, hasLength) >= 2;
    return 1;
}
