// A seat is a cone around the valve's axis. Seen along that axis, circles fit its surface at each height; the
// seat lies where the circle is as wide as the valve.
#include "VolumeGeometry/Chamber/RvoVolumeCheckValveAlg.x.h"

#include "Utilities/Fits/RoundFit.h"
#include "Utilities/Maps/SampleSpreader.h"
#include "VolumeGeometry/Chamber/RvoVolumeCheckAlign.x.h"

DEFINE_CLASS(RvoVolumeCheckValveAlg)

namespace {

constexpr z64f unknown = std::numeric_limits<z64f>::quiet_NaN();
constexpr z32s rays = 720;
struct Directions {
    zPoint64f of[rays];

    Directions() {
        for (z32s i = 0; i < rays; ++i) {
            const z64f angle = i * 2 * std::numbers::pi / rays;
            of[i] = {std::cos(angle), std::sin(angle)};
        }
    }
};

// The surface along a line from the middle of the map outwards, a pixel apart.
class Ray {
public:
    zResult look(const Map<z32s>& map, zPoint64f direction, z64f from, z64f to) {
        from_ = from;
        first_ = 0;
        heights_.clear();
        for (z64f radius = from; radius < to; ++radius)
            TRY(heights_.append(heightAt(map, z64f(map.columns / 2) + radius * direction.x,
                                         z64f(map.rows / 2) + radius * direction.y)));
        return 1;
    }
    // Where it first rises above a height: on the line through the points around. Heights ascend from call to
    // call.
    z64f reach(z64f height) {
        constexpr z64s near = 3;
        constexpr z64f fewest = 5; // of the 6 points around
        while (first_ < heights_.size() && !(heights_[first_] >= height)) ++first_;
        if (first_ == heights_.size()) return unknown;
        z64f n = 0, x = 0, z = 0, xx = 0, xz = 0;
        for (z64s i = std::max<z64s>(first_ - near, 0); i < std::min(first_ + near, heights_.size()); ++i) {
            if (std::isnan(heights_[i])) continue;
            const z64f at = z64f(i - first_), h = heights_[i] - height;
            n += 1, x += at, z += h, xx += at * at, xz += at * h;
        }
        const z64f slope = (n * xz - x * z) / (n * xx - x * x), at = (x - z / slope) / n;
        if (n < fewest || !(slope > 0) || !(std::abs(at) <= near)) return unknown;
        return from_ + z64f(first_) + at;
    }

private:
    static z64f heightAt(const Map<z32s>& map, z64f x, z64f y) {
        const z64s column = z64s(x), row = z64s(y);
        const z32s* const above = map.row(row) + column;
        const z32s* const below = above + map.columns;
        if (std::min({above[0], above[1], below[0], below[1]}) == noHeightYet) return unknown;
        const z64f right = x - z64f(column), down = y - z64f(row);
        return (1 - down) * ((1 - right) * above[0] + right * above[1]) +
               down * ((1 - right) * below[0] + right * below[1]);
    }

    Buffer<z64f> heights_;
    z64f from_ = 0;
    z64s first_ = 0;
};

// The circle through most of the points that the rays have reached.
SeatLevel fitLevel(const z32f* radii, const Directions& directions) {
    constexpr z32s rounds = 4, fewest = rays / 3;
    FittedRound<2> circle;
    z64f limit = HUGE_VAL;
    for (z32s round = 0; round < rounds; ++round) {
        RoundSums<2> sums;
        z64f squares = 0;
        for (z32s ray = 0; ray < rays; ++ray) {
            if (std::isnan(radii[ray])) continue;
            const z64f point[] = {radii[ray] * directions.of[ray].x, radii[ray] * directions.of[ray].y};
            const z64f miss =
                round ? std::hypot(point[0] - circle.centre[0], point[1] - circle.centre[1]) - circle.radius
                      : 0;
            if (std::abs(miss) > limit) continue;
            squares += miss * miss;
            sums.add(point);
        }
        if (sums.weight() < fewest || !sums.solve(&circle)) return {};
        if (round) limit = std::max(2.5 * std::sqrt(squares / sums.weight()), 0.5);
    }
    return {circle.centre[0], circle.centre[1], circle.radius};
}

}

HoleLid RvoVolumeCheckValveAlg::lid() const {
    const bool isAtNominalHeight = hole.SoftCoverMode == 2 || hole.SoftCoverMode == 3;
    const zPoint3d64f middle = {offset.x, offset.y, isAtNominalHeight ? 0 : offset.z};
    return {hole.Center + axis().back(middle), axis(), hole.Diameter / 2};
}

zResult RvoVolumeCheckValveAlg::readMap(RvoVolumeCheckAlign* align) {
    const Lean lean = axis();
    const Map<zPoint3d32s> points = align->points();
    const Map<z8u> states = align->states();
    const z64s width = zArray_Length(seen, 0);
    const z64f pixel = ProfileMapScale / RangeScale, lowest = -hole.ZRange / RangeScale;
    const zPoint3d64f centre = 1 / RangeScale * hole.Center;

    // The side of the seat that leans away from the sensor has its points farther apart.
    constexpr z64f seatAngle = 45, steepest = 75;
    const z64f steep = std::tan(std::min(seatAngle + std::abs(hole.SlopeAngle), steepest) * radiansPerDegree);
    const z64f ratio = align->spacing / pixel * (lean.cosine + std::abs(lean.sine) * steep);
    Owned<RvoSubPixLut> weights;
    SampleSpreader spreader;
    TRY(fitWeights(weights, ratio, ratio));
    TRY(spreader.setUp(weights, width, width));
    TRY(spreader.add(nullptr, points.rows, points.columns, [&](z64s row, z64s begin, z64s end, auto&& add) {
        for (z64s i = begin; i < end; ++i) {
            const zPoint3d32s& p = points.at(row, i);
            if (!(states.at(row, i) & RvoChamberPoint_Seen)) continue;
            const zPoint3d64f v = lean.upright(zPoint3d64f{z64f(p.x), z64f(p.y), z64f(p.z)} - centre);
            if (v.z > lowest)
                add({v.x / pixel + z64f(width / 2), v.y / pixel + z64f(width / 2), roundInt32(v.z)});
        }
    }));
    MeanRange range;
    return spreader.writeMeans(nullptr, mapOf<z32s>(seen.get()), {}, range);
}

// Deep ports show nothing in their middle.
bool RvoVolumeCheckValveAlg::isOpen() const {
    const Map<z32s> map = mapOf<z32s>(seen.get());
    const z64s middle = map.rows / 2, radius = roundInt32(hole.Diameter / 4 / ProfileMapScale);
    z64s missing = 0;
    for (z64s y = -radius; y <= radius; ++y)
        for (z64s x = -radius; x <= radius; ++x)
            missing += x * x + y * y < radius * radius && map.at(middle + y, middle + x) == noHeightYet;
    return missing > radius * radius / 2;
}

zResult RvoVolumeCheckValveAlg::findLevels() {
    constexpr z64f mostLevels = 10000; // 100 mm in steps of 0.01 mm
    const z64f count = std::round(2 * hole.ZRange / SearchStep);
    if (!(count >= 1 && count <= mostLevels)) return zFailure_BadArgument;
    TRY(levels.allocate(z64s(count)));
    const Map<z32s> map = mapOf<z32s>(seen.get());
    const z64f radius = hole.Diameter / 2 / ProfileMapScale;
    const z64f farthest = std::min(radius + 1.5 * hole.ZRange / ProfileMapScale + 5, z64f(map.rows / 2 - 2));
    const Directions directions;
    Buffer<z32f> reached;
    Ray ray;
    TRY(reached.allocate(levels.size() * rays));
    for (z32s i = 0; i < rays; ++i) {
        TRY(ray.look(map, directions.of[i], radius / 2, farthest));
        for (z64s level = 0; level < levels.size(); ++level)
            reached[level * rays + i] = z32f(ray.reach(heightOf(level) / RangeScale));
    }
    for (z64s level = 0; level < levels.size(); ++level)
        levels[level] = fitLevel(&reached[level * rays], directions);
    return 1;
}

// Of several heights, the one nearest to where it should be.
void RvoVolumeCheckValveAlg::findSeat() {
    const z64f radius = hole.Diameter / 2 / ProfileMapScale;
    hasSeat = false;
    offset = {};
    for (z64s i = 1; i < levels.size(); ++i) {
        const SeatLevel &below = levels[i - 1], &above = levels[i];
        if (below.radius == 0 || below.radius > radius || above.radius <= radius) continue;
        const z64f part = (radius - below.radius) / (above.radius - below.radius);
        const z64f height = heightOf(i - 1) + part * SearchStep;
        if (hasSeat && std::abs(height) >= std::abs(offset.z)) continue;
        offset = {(below.x + part * (above.x - below.x)) * ProfileMapScale,
                  (below.y + part * (above.y - below.y)) * ProfileMapScale, height};
        hasSeat = true;
    }
    ActualZposition = offset.z;
    ActualValveCenter = hole.Center + axis().back(offset);
}

// The round surface through all levels.
zResult RvoVolumeCheckValveAlg::fitMap() {
    const Map<z32s> map = mapOf<z32s>(fitted.get());
    Buffer<z32s> heights; // by the radius in pixels
    TRY(heights.allocate(map.columns));
    std::fill(heights.begin(), heights.end(), noHeightYet);
    const SeatLevel* last = nullptr;
    for (const SeatLevel& level : levels) {
        if (level.radius == 0) continue;
        if (last && level.radius <= last->radius) continue;
        for (z64s i = last ? z64s(std::ceil(last->radius)) : heights.size();
             i < std::min(heights.size(), z64s(std::ceil(level.radius))); ++i) {
            const z64f part = (z64f(i) - last->radius) / (level.radius - last->radius);
            const z64f from = heightOf(last - levels.begin()), to = heightOf(&level - levels.begin());
            heights[i] = roundInt32((from + part * (to - from)) / RangeScale);
        }
        last = &level;
    }
    const z64f x0 = z64f(map.columns / 2) + offset.x / ProfileMapScale,
               y0 = z64f(map.rows / 2) + offset.y / ProfileMapScale;
    for (z64s y = 0; y < map.rows; ++y)
        for (z64s x = 0; x < map.columns; ++x) {
            const z64f radius = std::hypot(z64f(x) - x0, z64f(y) - y0);
            const z64s i = z64s(radius);
            const bool isKnown =
                i + 1 < heights.size() && heights[i] != noHeightYet && heights[i + 1] != noHeightYet;
            map.at(y, x) = isKnown
                               ? roundInt32(heights[i] + (radius - z64f(i)) * (heights[i + 1] - heights[i]))
                               : noHeightYet;
        }
    return 1;
}

zResult RvoVolumeCheckValveAlg_Construct(RvoVolumeCheckValveAlg** valve, RvoSubPixLut*, zAlloc* allocator) {
    return construct(valve, allocator);
}

zResult RvoVolumeCheckValveAlg_Setup(RvoVolumeCheckValveAlg* valve) {
    CHECK(valve);
    constexpr z64f narrowest = 361, widest = 720, leastFactor = 1.2; // the whole seat has to lie in the map
    const z64f width = valve->hole.Diameter * std::max(valve->RadiusFactor, leastFactor);
    if (!(width > 0 && width < 1e4 && valve->RangeScale > 0)) return zFailure_BadArgument;
    z64f pixel = valve->RangeScale;
    while (width / pixel > widest) pixel *= 2;
    while (width / pixel < narrowest) pixel /= 2;
    const z64s pixels = (z64s(width / pixel) + 3) / 4 * 4;
    valve->ProfileMapScale = pixel;
    TRY(makeMap<z32s>(valve->seen, pixels, pixels));
    return makeMap<z32s>(valve->fitted, pixels, pixels);
}

zResult RvoVolumeCheckValveAlg_UpdateSetup(RvoVolumeCheckValveAlg* valve, RvoVolumeCheckAlign* align) {
    CHECK(valve, align);
    valve->ValveHoleExists = false;
    valve->RangeScale = align->RangeScale;
    TRY(RvoVolumeCheckValveAlg_Setup(valve));
    valve->SearchStep =
        std::clamp(valve->SearchStep, valve->ProfileMapScale / 20, valve->ProfileMapScale / 5);
    return 1;
}

zResult RvoVolumeCheckValveAlg_Run(RvoVolumeCheckValveAlg* valve, RvoVolumeCheckAlign* align) {
    CHECK(valve, align);
    if (!valve->seen || !align->points()) return zFailure_NoInput;
    TRY(valve->readMap(align));
    valve->ValveHoleExists = valve->isOpen();
    if (!valve->ValveHoleExists) return 1;
    TRY(valve->findLevels());
    valve->findSeat();
    return valve->fitMap();
}

zResult RvoVolumeCheckValveAlg_MergeSeatRingMap(RvoVolumeCheckValveAlg* valve, RvoVolumeCheckAlign* align) {
    CHECK(valve, align);
    const Map<z32s> seen = mapOf<z32s>(valve->seen.get()), fitted = mapOf<z32s>(valve->fitted.get());
    const z64f pixel = valve->ProfileMapScale, radius = valve->hole.Diameter / 2 / pixel,
               half = std::max(valve->hole.RingPhaseThick / 2 / pixel, 0.5);
    const z64f x0 = z64f(seen.columns / 2) + valve->offset.x / pixel,
               y0 = z64f(seen.rows / 2) + valve->offset.y / pixel;
    const z64f closest = 8 * pixel / valve->RangeScale;
    z64f onCircle = 0, confirmed = 0, inBand = 0, sum = 0;
    for (z64s y = 0; y < seen.rows; ++y)
        for (z64s x = 0; x < seen.columns; ++x) {
            const z64f distance = std::abs(std::hypot(z64f(x) - x0, z64f(y) - y0) - radius);
            const z32s a = seen.at(y, x), b = fitted.at(y, x);
            const bool isConfirmed = a != noHeightYet && b != noHeightYet && std::abs(z64f(a) - b) < closest;
            if (distance <= 3) onCircle += 1, confirmed += isConfirmed;
            if (distance <= half && isConfirmed) inBand += 1, sum += z64f(a) - b;
        }
    valve->ValveRingGaps = onCircle > 0 ? 100 * (1 - confirmed / onCircle) : 0;
    valve->ValveAveDifference = inBand > 0 ? std::abs(sum / inBand * valve->RangeScale) : 0;

    align->cover(valve->lid(), valve->SegmentBit);
    return 1;
}

zResult RvoVolumeCheckValveAlg_AddValveArea(RvoVolumeCheckValveAlg* valve, zArray2* heights, zArray2* weights,
                                            zArray2* classes, z64f cell) {
    CHECK(valve);
    const Map<z32s> sums = mapOf<z32s>(heights), weight = mapOf<z32s>(weights);
    const Map<z8u> known = mapOf<z8u>(classes);
    if (!sums || weight.count() != sums.count() || known.count() != sums.count() || !(cell > 0))
        return zFailure_BadArgument;
    valve->lid().forEachCell(sums.rows, sums.columns, cell, 1, [&](z64s row, z64s column, z64f height, z64f) {
        const z64s i = row * sums.columns + column;
        const z32s lid = roundInt32(height / valve->RangeScale), share = std::max(weight.data[i], 1);
        sums.data[i] = share * (weight.data[i] > 0 ? std::max(lid, sums.data[i] / share) : lid);
        weight.data[i] = share;
        known.data[i] = 1;
    });
    return 1;
}

zResult RvoVolumeCheckValveAlg_ValveSeatRingMap64f(RvoVolumeCheckValveAlg* valve, zImage** image, z32s asSeen,
                                                   RvoRegion3d* region) {
    CHECK(valve);
    const Map<z32s> map = mapOf<z32s>((asSeen ? valve->seen : valve->fitted).get());
    if (!map || !image || !region) return zFailure_BadArgument;
    const z64f pixel = valve->ProfileMapScale, width = z64f(map.columns) * pixel;
    const z64f x0 = z64f(map.columns / 2) + valve->offset.x / pixel,
               y0 = z64f(map.rows / 2) + valve->offset.y / pixel;
    Owned<zImage> made;
    TRY(zImage_Construct(made.out(), typeOf<z64f>(), map.columns, map.rows, nullptr));
    for (z64s y = 0; y < map.rows; ++y)
        for (z64s x = 0; x < map.columns; ++x) {
            const z64f radius = std::hypot(z64f(x) - x0, z64f(y) - y0) * pixel;
            const bool isOnRing =
                std::abs(radius - valve->hole.Diameter / 2) <= valve->hole.RingPhaseThick / 2;
            static_cast<z64f*>(zImage_Row(made, y))[x] = isOnRing && map.at(y, x) != noHeightYet
                                                             ? map.at(y, x) * valve->RangeScale
                                                             : noSetting<z64f>();
        }
    *region = {{-width / 2, -width / 2, -2}, {width, width, 4}};
    *image = made.release();
    return 1;
}

zResult RvoVolumeCheckValveAlg_SetupSeatRingProfile(RvoVolumeCheckValveAlg* valve) {
    CHECK(valve);
    for (Owned<zArrayList>& profile : valve->profiles) TRY(makeList<zPoint32f>(profile));
    const auto append = [&](z32s which, z64f x, z64f y) {
        const zPoint32f point = {z32f(x), z32f(y)};
        return zArrayList_Add(valve->profiles[which], &point);
    };
    const z64s count = valve->levels.size();
    for (z64s i = count / 4; i < count / 4 + count / 2; ++i) { // the ends belong to the port and the roof
        const SeatLevel& level = valve->levels[i];
        if (level.radius == 0) continue;
        TRY(append(0, valve->heightOf(i), level.x * valve->ProfileMapScale));
        TRY(append(1, valve->heightOf(i), level.y * valve->ProfileMapScale));
        TRY(append(2, level.radius * valve->ProfileMapScale, valve->heightOf(i)));
    }
    return 1;
}

zArrayList* RvoVolumeCheckValveAlg_SeatRingProfile(RvoVolumeCheckValveAlg* valve, z32s which) {
    CHECK(valve);
    return valve->profiles[which == 0 || which == 1 ? which : 2];
}

namespace {

template <class T> T limited(T ChamberHole::*part, T value) { // a ring has a width
    if constexpr (std::is_same_v<T, z64f>)
        if (part == &ChamberHole::RingPhaseThick) return std::max(value, 0.001);
    return value;
}

}

#define VALVE(Type, Name, part, ...)                                                                         \
    Type RvoVolumeCheckValveAlg_##Name(RvoVolumeCheckValveAlg* valve) {                                      \
        CHECK(valve);                                                                                        \
        return valve->hole.part;                                                                             \
    }                                                                                                        \
    zResult RvoVolumeCheckValveAlg_Set##Name(RvoVolumeCheckValveAlg* valve, Type value) {                    \
        CHECK(valve);                                                                                        \
        valve->hole.part = limited(&ChamberHole::part, value);                                               \
        return 1;                                                                                            \
    }
#include "VolumeGeometry/Chamber/ChamberSettings.fields.h"
DEFINE_SETTING(RvoVolumeCheckValveAlg, z64f, RadiusFactor, RadiusFactor)
DEFINE_SETTING(RvoVolumeCheckValveAlg, z64f, SearchStep, SearchStep)
DEFINE_SETTING(RvoVolumeCheckValveAlg, z64f, RangeScale, RangeScale)
DEFINE_SETTING(RvoVolumeCheckValveAlg, z8u, SegmentBit, SegmentBit)
DEFINE_SETTING(RvoVolumeCheckValveAlg, z32u, MeasureIndex, MeasureIndex)

DEFINE_GETTER(RvoVolumeCheckValveAlg, ValveHoleExists, zBool, ValveHoleExists);
DEFINE_GETTER(RvoVolumeCheckValveAlg, ActualValveCenter, zPoint3d64f, ActualValveCenter);
DEFINE_GETTER(RvoVolumeCheckValveAlg, ActualZposition, z64f, ActualZposition);
DEFINE_GETTER(RvoVolumeCheckValveAlg, ValveRingGaps, z64f, ValveRingGaps);
DEFINE_GETTER(RvoVolumeCheckValveAlg, ValveAveDifference, z64f, ValveAveDifference);
DEFINE_GETTER(RvoVolumeCheckValveAlg, InputMap, zArray2*, seen);
DEFINE_GETTER(RvoVolumeCheckValveAlg, ProfileMapOrg, zArray2*, seen);
DEFINE_GETTER(RvoVolumeCheckValveAlg, ProfileOutputMap, zArray2*, fitted);
DEFINE_GETTER(RvoVolumeCheckValveAlg, ProfileMapScale, z64f, ProfileMapScale);
