#include "ProfileGeometry/StepPlace.h"

#include "Platform/Numbers.h"

#include <cmath>

namespace {

// Where the heights across an edge cross the middle between those on its sides, from `near` pixels on. The
// side begins where fewest pixels contradict, as some are strays.
template <class PixelAt> bool findCrossing(z64f at, z64s near, PixelAt&& pixelAt, z64f* crossing) {
    constexpr z64s widestGap = 4;
    const z64s middle = std::lround(at), far = near + 3;
    z64f height = 0;
    const auto levelOn = [&](z64s side) {
        z64f sum = 0, count = 0;
        for (z64s i = near; i <= far; ++i)
            if (pixelAt(middle + side * i, &height)) sum += height, ++count;
        return sum / count; // no number without any
    };
    const z64f before = levelOn(-1), after = levelOn(1), level = (before + after) / 2;
    if (!(std::abs(after - before) > 0)) return false;
    const auto isBefore = [&] { return (height < level) == (before < level); };
    z64s errors = 0, least = 0, split = middle - near;
    for (z64s i = middle - near; i <= middle + near; ++i) {
        if (pixelAt(i, &height)) errors += isBefore() ? -1 : 1;
        if (errors < least) least = errors, split = i + 1;
    }
    z64s last = split - 1, next = split;
    while (last >= middle - far && !(pixelAt(last, &height) && isBefore())) --last;
    const z64f lastHeight = height;
    while (next <= middle + far && !(pixelAt(next, &height) && !isBefore())) ++next;
    if (last < middle - far || next > middle + far || next - last > widestGap) return false;
    *crossing = z64f(last) + z64f(next - last) * (level - lastHeight) / (height - lastHeight);
    return true;
}

}

zResult placeOnStep(const Map<z32s>& heights, const Map<z16s>& seen, z64f pitch, EdgeLine& line) {
    const z64f alongPitch = line.alongX ? 1 : pitch, acrossPitch = line.alongX ? pitch : 1;
    constexpr z64f halfOfEven = 1.73; // what is spread evenly over a slope, in deviations
    const z64s near =
        3 + toInt64(std::ceil(halfOfEven * line.deviation * std::hypot(1, line.slope) / acrossPitch));
    EdgeLine refined = line;
    Buffer<EdgePoint> edges;
    for (const z64f limit : {3, 2, 2}) { // pixels
        edges.clear();
        z64s places = 0;
        for (z64s place = toInt64(std::ceil(line.first / alongPitch)); z64f(place) * alongPitch <= line.last;
             ++place, ++places) {
            const auto pixelAt = [&](z64s at, z64f* height) {
                const z64s y = line.alongX ? at : place, x = line.alongX ? place : at;
                if (y < 0 || x < 0 || y >= seen.rows || x >= seen.columns || seen.at(y, x) <= 0) return false;
                *height = heights.at(y, x);
                return true;
            };
            z64f edge;
            const z64f along = z64f(place) * alongPitch;
            if (!findCrossing(refined.at(along) / acrossPitch, near, pixelAt, &edge)) continue;
            TRY(edges.append(line.alongX ? EdgePoint{along, edge * pitch} : EdgePoint{edge, along}));
        }
        if (3 * edges.size() < places || !moveLine(edges, limit * acrossPitch, refined)) return 1;
    }
    line = refined;
    return 1;
}
