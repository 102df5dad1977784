/*
 * Splits a map into connected areas of equal value and numbers them from 0 in the order in which a
 * scan by rows meets them. A first scan, in one thread, hands out the numbers and gathers the
 * boxes; a second one writes the numbers to the map, row by row in parallel.
 */
#include "Filtering/NumberedAreas.h"

#include "Utilities/Maps/ConnectedAreas.h"

#include <limits>

zResult findAreas(RvoJobQueue* queue, const Map<z16s>& values, Owned<zArray2>& numbers,
                  Buffer<NumberedArea>& areas) {
    areas.clear();
    // There may be as many areas as pixels, and their numbers are 32-bit.
    if (!values || values.count() > std::numeric_limits<z32s>::max()) return zFailure_BadArgument;
    // Keeps classes above 0: -32768 becomes 32768, and 0 becomes 65536.
    constexpr z32s shift = 0x10000; // every value is a class here, 0 too
    ConnectedAreas found(Corners::Apart);
    TRY(found.find(
        values.rows, values.columns, [&](z64s y, z64s x) { return values.at(y, x) + shift; }, queue));
    TRY(areas.allocate(found.count()));
    // One more than the area's number, so that 0 means not met yet.
    Buffer<z32s> places; // of the areas, by their first pixels
    TRY(places.allocate(found.count()));
    z32s known = 0;
    found.forEachStretch(0, values.rows, [&](z64s y, z64s begin, z64s end, z64s area) {
        const z32s x0 = z32s(begin), x1 = z32s(end), row = z32s(y);
        if (places[area] == 0) {
            areas[known] = {y * values.columns + begin,
                            found.size(area),
                            {x0, row, x1, row + 1},
                            z16s(found.classOf(area) - shift)};
            places[area] = ++known;
        }
        MapRegion& box = areas[places[area] - 1].box;
        // Rows come from top to bottom, so y0 stays that of the first stretch and the latest row
        // sets y1.
        box = {std::min(box.x0, x0), box.y0, std::max(box.x1, x1), row + 1};
    });
    TRY(makeMap<z32s>(numbers, values.rows, values.columns));
    const Map<z32s> result = mapOf<z32s>(numbers);
    return runInBands(queue, values.rows, [&](z64s y) {
        found.forEachStretch(y, y + 1, [&](z64s, z64s begin, z64s end, z64s area) {
            std::fill(result.row(y) + begin, result.row(y) + end, places[area] - 1);
        });
    });
}
