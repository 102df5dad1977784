#include "ProfileGeometry/EdgeRim.h"

#include "Platform/Numbers.h"
#include "Utilities/NormalEquations.h"

namespace {

struct HeightBeside {
    z64f along, height; // from the line's middle, along x or y; steps
};

// Those on one side of the line, so many pixels away from it. Between two pixels they are what lies between,
// or a surface that slants across the line would seem to rise along it.
zResult findHeightsBeside(const EdgeMaps& maps, const EdgeLine& line, const Buffer<EdgePoint>& points,
                          z64s pointCount, z64s away, Buffer<HeightBeside>& found) {
    found.clear();
    const z64f alongPitch = line.alongX ? 1 : maps.rowPitch, acrossPitch = line.alongX ? maps.rowPitch : 1;
    for (z64s i = 0; i < pointCount; ++i) {
        const EdgePoint& p = points[i];
        const z64f side =
            line.alongX ? p.directionY - line.slope * p.directionX : p.directionX - line.slope * p.directionY;
        if (side == 0) continue;
        const z64s place = std::lround(line.along(p) / alongPitch);
        const z64f along = z64f(place) * alongPitch,
                   at = line.at(along) / acrossPitch +
                        (side > 0 ? 1 : -1) * z64f(away) * (1 + line.slope * line.slope);
        z64f sum = 0, weights = 0;
        for (const z64s pixel : {toInt64(std::floor(at)), toInt64(std::floor(at)) + 1}) {
            const z64s x = line.alongX ? place : pixel, y = line.alongX ? pixel : place;
            const z64f weight = 1 - std::abs(at - z64f(pixel));
            if (y < 0 || x < 0 || y >= maps.mask.rows || x >= maps.mask.columns || maps.mask.at(y, x) <= 0)
                continue;
            sum += weight * z64f(maps.heights.at(y, x)), weights += weight;
        }
        if (weights > 0.5) TRY(found.append({along - (line.first + line.last) / 2, sum / weights}));
    }
    return 1;
}

z64f medianHeight(Buffer<HeightBeside>& found, z64s begin, z64s end) {
    const auto middle = found.begin() + (begin + end) / 2;
    std::nth_element(found.begin() + begin, middle, found.begin() + end,
                     [](const auto& a, const auto& b) { return a.height < b.height; });
    return middle->height;
}

// How many steps the heights rise along x or y: between the middles of both halves, and then of all that lie
// as near to that as most do.
z64f riseAlong(Buffer<HeightBeside>& found) {
    constexpr z64s fewest = 20;
    constexpr z64f most = 4; // times the usual distance
    const z64s count = found.size(), half = count / 2;
    if (count < fewest) return 0;
    std::nth_element(found.begin(), found.begin() + half, found.end(),
                     [](const auto& a, const auto& b) { return a.along < b.along; });
    z64f apart = 0;
    for (z64s i = 0; i < count; ++i)
        apart += i < half ? -found[i].along / z64f(half) : found[i].along / z64f(count - half);
    if (!(apart > 1)) return 0;
    const z64f upper = medianHeight(found, half, count), lower = medianHeight(found, 0, half);
    z64f line[2] = {(upper + lower) / 2, (upper - lower) / apart};
    const auto missOf = [&](const HeightBeside& one) { return one.height - line[0] - line[1] * one.along; };
    for (z32s pass = 0; pass < 2; ++pass) {
        const auto isNearer = [&](const auto& a, const auto& b) {
            return std::abs(missOf(a)) < std::abs(missOf(b));
        };
        std::nth_element(found.begin(), found.begin() + half, found.end(), isNearer);
        const z64f limit = most * std::abs(missOf(found[half])) + 1;
        LinearFit<2> fit;
        for (const HeightBeside& one : found)
            if (std::abs(missOf(one)) <= limit) fit.add({1, one.along}, missOf(one));
        z64f change[2];
        if (!fit.solve(change)) break;
        line[0] += change[0], line[1] += change[1];
    }
    return line[1];
}

}

zResult findRimHeight(const EdgeMaps& maps, const EdgeLine& line, const Buffer<EdgePoint>& points,
                      z64s pointCount, z32s upwards, RimHeight* rim) {
    constexpr z64f halfOfEven = 1.73; // what is spread evenly over a chamfer, in deviations
    const z64s near = 3 + toInt64(std::ceil(halfOfEven * line.deviation)), far = near + 3; // pixels
    Buffer<HeightBeside> found;
    TRY(findHeightsBeside(maps, line, points, pointCount, upwards * near, found));
    rim->rise = riseAlong(found);
    z64f nearest = 0, highest = 0, atNear = 0, atFar = 0;
    bool isSeen = false, isSurface = true;
    for (z64s away = 1; away <= far; ++away) {
        TRY(findHeightsBeside(maps, line, points, pointCount, upwards * away, found));
        if (found.empty()) {
            isSurface = isSurface && away != near && away != far;
            continue;
        }
        for (HeightBeside& one : found) one.height -= rim->rise * one.along;
        const z64f usual = medianHeight(found, 0, found.size());
        if (!isSeen) nearest = highest = usual;
        isSeen = true;
        highest = std::max(highest, usual);
        if (away == near) atNear = usual;
        if (away == far) atFar = usual;
    }
    if (!isSeen) return 1;
    const z64f atLine = atNear - (atFar - atNear) * z64f(near) / z64f(far - near);
    rim->middle = isSurface ? std::clamp(atLine, nearest, highest) : highest;
    return 1;
}
