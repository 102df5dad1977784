/*
 * Compares the finder of connected areas with a plain flood fill on random maps, for both corner
 * rules, with and without a queue. The two must agree on the number of each pixel's area and not
 * just on its shape, so the flood numbers areas by the order of their last pixels. Zero is
 * background, and neighbours with different values belong to different areas.
 */
#include "Library.h"

#include "Utilities/Maps/ConnectedAreas.h"

#include <random>
#include <vector>

namespace {

constexpr z64s rows = 23, columns = 31;

// Spreads the number of each area from its last pixel: slow, and plain to see.
struct Flood {
    const std::vector<z32s>& map;
    z64s corners; // 1 when they count
    // -1 marks background and pixels not reached yet. The size comes from map, which therefore has
    // to be declared before it.
    std::vector<z64s> area = std::vector<z64s>(map.size(), -1), sizes = {};

    // Going backwards, the first unmarked pixel met is the last one of its area. The numbers thus
    // come out in reverse and are flipped afterwards: of three areas, number 0 becomes 2.
    void run() {
        std::vector<z64s> lasts;
        for (z64s i = rows * columns - 1; i >= 0; --i)
            if (map[size_t(i)] && area[size_t(i)] < 0) spread(i, z64s(lasts.size())), lasts.push_back(i);
        for (z64s& number : area)
            if (number >= 0) number = z64s(lasts.size()) - 1 - number;
        sizes.assign(lasts.size(), 0);
        for (const z64s number : area)
            if (number >= 0) ++sizes[size_t(number)];
    }
    void spread(z64s start, z64s number) {
        std::vector<z64s> open = {start};
        // Pixels are marked when they are put on the list, not when they are taken off, so none
        // gets there twice.
        area[size_t(start)] = number;
        while (!open.empty()) {
            const z64s i = open.back(), y = i / columns, x = i % columns;
            open.pop_back();
            // The limits keep the neighbours of an edge pixel from wrapping into the next row.
            for (z64s v = std::max<z64s>(y - 1, 0); v <= std::min(y + 1, rows - 1); ++v)
                for (z64s u = std::max<z64s>(x - 1, 0); u <= std::min(x + 1, columns - 1); ++u) {
                    const size_t next = size_t(v * columns + u);
                    const bool touches = corners || u == x || v == y;
                    if (!touches || map[next] != map[size_t(i)] || area[next] >= 0) continue;
                    area[next] = number;
                    open.push_back(z64s(next));
                }
        }
    }
};

TEST(ConnectedAreasTest, AgreesWithAFlood) {
    Owned<RvoJobQueue> queue;
    ASSERT_EQ(RvoJobQueue_Construct(queue.out(), 3, nullptr), 1);
    std::mt19937 random(5);
    for (z32s round = 0; round < 60; ++round) {
        std::vector<z32s> map(size_t(rows * columns));
        // The share of filled pixels goes through 20, 40, 60 and 80 % with the rounds. About one
        // in eight of them gets a 2 instead of a 1, so that areas of different values touch.
        for (z32s& value : map) value = z32s(random() % 5) < 1 + round % 4 ? 1 + z32s(random() % 8 == 0) : 0;
        for (const Corners corners : {Corners::Touch, Corners::Apart}) {
            Flood flood{map, corners == Corners::Touch};
            flood.run();
            ConnectedAreas found(corners);
            ASSERT_EQ(found.find(
                          rows, columns, [&](z64s y, z64s x) { return map[size_t(y * columns + x)]; },
                          round % 2 ? queue.get() : nullptr),
                      1);
            ASSERT_EQ(found.count(), z64s(flood.sizes.size()));
            std::vector<z64s> area(map.size(), -1);
            found.forEachStretch(0, rows, [&](z64s y, z64s begin, z64s end, z64s number) {
                // The end is exclusive. In the last row it can be 22 * 31 + 31 = 713, the size of
                // the vector, so it is reached by pointer and not by an index out of range.
                std::fill(&area[size_t(y * columns + begin)], area.data() + y * columns + end, number);
            });
            EXPECT_EQ(area, flood.area);
            for (z64s i = 0; i < found.count(); ++i) EXPECT_EQ(found.size(i), flood.sizes[size_t(i)]);
        }
    }
}

}
