/*
 * Checks that labels set on a coarse grid come back onto the full pixel grid without crossing to
 * the other slope or landing on a stray pixel. For each pitch the coarse map is made from the
 * heights, its mask is labelled by hand, and spread() then writes labels into the same map that
 * told which pixels were valid.
 */
#include "SurfaceGeometry/CoarseMap.cpp"

#include "Library.h"

namespace {

// Two slopes meet in the middle, and every 50th pixel is astray.
TEST(CoarseMap, NumbersAllPixelsOfAShape) {
    constexpr z64s rows = 157, columns = 211, edge = 100;
    const auto isAstray = [](z64s y, z64s x) { return (y * columns + x) % 50 == 7; };
    for (const zPoint64f pitch : {zPoint64f{0.3, 0.4}, {0.5, 0.1}, {0.1, 0.1}}) {
        SCOPED_TRACE(pitch.x);
        // Made anew for each pitch, because spread() leaves labels in the mask.
        Owned<zArray2> heightMap, mask;
        ASSERT_EQ(makeMap<z32s>(heightMap, rows, columns), 1);
        ASSERT_EQ(makeMap<z16s>(mask, rows, columns), 1);
        const Map<z32s> heights = mapOf<z32s>(heightMap);
        const Map<z16s> valid = mapOf<z16s>(mask);
        for (z64s y = 0; y < rows; ++y)
            for (z64s x = 0; x < columns; ++x) {
                heights.at(y, x) = z32s(std::abs(x - edge) * 50 + y * 10 + (isAstray(y, x) ? 1000 : 0));
                valid.at(y, x) = 1;
            }
        CoarseMap coarse;
        ASSERT_EQ(coarse.make(heights, valid, {0.1, 0.1, 0.001}, {-5, 2, 0}, pitch), 1);
        for (z64s y = 0; y < coarse.mask.rows; ++y)
            for (z64s x = 0; x < coarse.mask.columns; ++x) {
                // Undoes the offset of -5 and the scale of 0.1: position 5 gives column 100, the
                // edge.
                const z64f column = (coarse.offset.x + z64f(x) * coarse.scale.x + 5) / 0.1;
                const z64s row = std::llround((coarse.offset.y + z64f(y) * coarse.scale.y - 2) / 0.1);
                const bool isStray = isAstray(row, std::llround(column));
                coarse.mask.at(y, x) = isStray ? z16s(0) : column < edge ? z16s(1) : z16s(2);
            }
        ASSERT_EQ(coarse.spread(nullptr, heights, valid), 1);
        z64s numbered = 0;
        for (z64s y = 0; y < rows; ++y)
            for (z64s x = 0; x < columns; ++x) {
                const z16s label = valid.at(y, x);
                if (label == 0) continue;
                ++numbered;
                ASSERT_EQ(label, x < edge ? 1 : 2) << y << " " << x;
                ASSERT_FALSE(isAstray(y, x)) << y << " " << x;
            }
        // Without this bound of 24845 out of 33127 pixels, an empty result would pass.
        EXPECT_GT(numbered, rows * columns * 3 / 4);
    }
}

}
