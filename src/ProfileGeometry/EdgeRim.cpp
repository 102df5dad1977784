#include "ProfileGeometry/EdgeRim.h"

#include "Platform/Numbers.h"

namespace {

struct HeightBeside {
    z64f along, height; // from the line's middle, along x or y; steps
};

// Those on the upper side of a step, so many pixels away from the line.
zResult findHeightsBeside(const EdgeMaps& maps, const EdgeLine& line, const Buffer<EdgePoint>& points,
                          z64s pointCount, z64s away, Buffer<HeightBeside>& found) {
    found.clear();
    for (z64s i = 0; i < pointCount; ++i) {
        const EdgePoint& p = points[i];
        const zPoint64f foot = line.pointAt(line.along(p)),
                        step = maps.pixelStep({p.directionX, p.directionY});
        const z64s x = std::lround(foot.x + step.x * z64f(away)),
                   y = std::lround(foot.y / maps.rowPitch + step.y * z64f(away));
        if (y < 0 || x < 0 || y >= maps.mask.rows || x >= maps.mask.columns || maps.mask.at(y, x) <= 0)
            continue;
        TRY(found.append({line.along(p) - (line.first + line.last) / 2, z64f(maps.heights.at(y, x))}));
    }
    return 1;
}

z64f medianHeight(Buffer<HeightBeside>& found, z64s begin, z64s end) {
    const auto middle = found.begin() + (begin + end) / 2;
    std::nth_element(found.begin() + begin, middle, found.begin() + end,
                     [](const auto& a, const auto& b) { return a.height < b.height; });
    return middle->height;
}

// How many steps the heights rise along x or y: between the middles of both halves.
z64f riseAlong(Buffer<HeightBeside>& found) {
    constexpr z64s fewest = 20;
    const z64s count = found.size(), half = count / 2;
    if (count < fewest) return 0;
    std::nth_element(found.begin(), found.begin() + half, found.end(),
                     [](const auto& a, const auto& b) { return a.along < b.along; });
    z64f apart = 0;
    for (z64s i = 0; i < count; ++i)
        apart += i < half ? -found[i].along / z64f(half) : found[i].along / z64f(count - half);
    return apart > 1 ? (medianHeight(found, half, count) - medianHeight(found, 0, half)) / apart : 0;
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
