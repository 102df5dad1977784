// Every pixel points to one before it in the same area, or to itself: its area's first pixel. Bands of rows
// are linked side by side, then along the seams between them.
#include "Filtering/ConnectedAreas.h"

#include "Utilities/RvoJobQueue.h"

#include <limits>

namespace {

z32s rootOf(z32s* parents, z32s pixel) {
    while (parents[pixel] != pixel) pixel = parents[pixel] = parents[parents[pixel]];
    return pixel;
}

void join(z32s* parents, z32s a, z32s b) {
    a = rootOf(parents, a);
    b = rootOf(parents, b);
    parents[std::max(a, b)] = std::min(a, b);
}

void joinRows(const Map<z16s>& values, z32s* parents, z64s y) {
    const z16s *const above = values.row(y - 1), *const row = values.row(y);
    for (z64s x = 0; x < values.columns; ++x) {
        if (above[x] != row[x]) continue;
        const bool isJoined = x > 0 && row[x - 1] == row[x] && above[x - 1] == row[x];
        const z32s pixel = z32s(y * values.columns + x);
        if (!isJoined) join(parents, pixel, pixel - z32s(values.columns));
    }
}

void linkRow(const Map<z16s>& values, z32s* parents, z64s y) {
    const z16s* const row = values.row(y);
    const z32s start = z32s(y * values.columns);
    z32s first = 0;
    for (z32s x = 0; x < values.columns; ++x) {
        if (row[x] != row[first]) first = x;
        parents[start + x] = start + first;
    }
}

}

zResult findAreas(RvoJobQueue* queue, const Map<z16s>& values, Owned<zArray2>& numbers,
                  Buffer<ConnectedArea>& areas) {
    constexpr z64s bandRows = 64;
    areas.clear();
    if (!values || values.count() > std::numeric_limits<z32s>::max()) return zFailure_BadArgument;
    TRY(makeMap<z32s>(numbers, values.rows, values.columns));
    z32s* const parents = mapOf<z32s>(numbers).data;
    TRY(runInBands(queue, (values.rows + bandRows - 1) / bandRows, [&](z64s band) {
        for (z64s y = band * bandRows; y < std::min((band + 1) * bandRows, values.rows); ++y) {
            linkRow(values, parents, y);
            if (y > band * bandRows) joinRows(values, parents, y);
        }
    }));
    for (z64s y = bandRows; y < values.rows; y += bandRows) joinRows(values, parents, y);

    // What a pixel points to has its number already.
    for (z32s y = 0, pixel = 0; y < values.rows; ++y)
        for (z32s x = 0; x < values.columns; ++x, ++pixel) {
            const bool isFirst = parents[pixel] == pixel;
            if (isFirst) TRY(areas.append({pixel, 0, {x, y, x + 1, y + 1}, values.data[pixel]}));
            parents[pixel] = isFirst ? z32s(areas.size() - 1) : parents[parents[pixel]];
            ConnectedArea& area = areas[parents[pixel]];
            ++area.pixels;
            area.box.x0 = std::min(area.box.x0, x);
            area.box.x1 = std::max(area.box.x1, x + 1);
            area.box.y1 = y + 1;
        }
    return 1;
}
