/*
 * Checks growLabels, which spreads labels into neighbouring pixels pass by pass as long as a rule
 * agrees. One test compares the grown shape with distances from a single seed, the other lets many
 * labels meet and compares two runs. Both start from the fixture's clear and run without a queue
 * and then with one, because the result may not depend on how the work is shared out.
 */
#include "Filtering/LabelGrowth.h"

#include "Library.h"

#include <random>

namespace {

constexpr z64s rows = 150, columns = 70;

class LabelGrowthTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RvoJobQueue_Construct(queue.out(), 3, nullptr), 1); }

    Owned<RvoJobQueue> queue;
    Buffer<z32s> pixels;
    Map<z32s> labels{};

    void clear() {
        ASSERT_EQ(pixels.allocate(rows * columns), 1);
        std::fill(pixels.begin(), pixels.end(), 0);
        labels = {pixels.data(), rows, columns};
    }
};

bool intoEmpty(z32s own, z32s near, z64s, z64s) { return own == 0 && near > 0; }

// One pixel a pass in all directions, also across the bands that workers get.
TEST_F(LabelGrowthTest, GrowsAsFarAsItHasPasses) {
    const struct {
        z32s passes;
        bool diagonal;
        MapRegion window;
    } cases[] = {{5, false, {}}, {5, true, {}}, {70, false, {}}, {9, true, {25, 60, 33, 70}}, {0, false, {}}};
    for (const auto& c : cases) {
        for (RvoJobQueue* workers : {static_cast<RvoJobQueue*>(nullptr), queue.get()}) {
            SCOPED_TRACE(c.passes);
            clear();
            labels.at(64, 30) = 7;
            LabelGrowth growth{.passes = c.passes, .diagonal = c.diagonal, .window = c.window};
            ASSERT_EQ(growLabels(workers, labels, growth, intoEmpty), 1);
            const bool whole = c.window.width() == 0;
            z64s grown = 0;
            for (z64s y = 0; y < rows; ++y)
                for (z64s x = 0; x < columns; ++x) {
                    const z64s dx = std::abs(x - 30), dy = std::abs(y - 64);
                    const bool inside =
                        whole || (x >= c.window.x0 && x < c.window.x1 && y >= c.window.y0 && y < c.window.y1);
                    // Without diagonals a pass adds one step along x or y, so 5 passes give a
                    // diamond of 61 pixels; with them the reach is the larger of the two
                    // distances, here a square of 11 x 11.
                    const bool reached = inside && (c.diagonal ? std::max(dx, dy) : dx + dy) <= c.passes;
                    ASSERT_EQ(labels.at(y, x), reached ? 7 : 0) << y << ", " << x;
                    grown += reached;
                }
            // The seed was there before and doesn't count as changed: 60 for the diamond, 0 for no
            // passes.
            EXPECT_EQ(growth.changed, grown - 1);
        }
    }
}

// Labels compete for what lies between them, and a rule of heights keeps them apart.
TEST_F(LabelGrowthTest, IsTheSameForAnyWorkers) {
    std::mt19937 random(5);
    Buffer<z32s> first;
    for (RvoJobQueue* workers : {static_cast<RvoJobQueue*>(nullptr), queue.get()}) {
        // Both turns must start from the same labels in the same places.
        random.seed(5);
        clear();
        for (z32s i = 1; i < 40; ++i) pixels[z64s(random() % pixels.size())] = i;
        // A wall along row 90 with a single gap at column 11, so labels can pass between the two
        // parts only there.
        const auto isWall = [](z64s i) { return i / columns == 90 && i % columns != 11; };
        LabelGrowth growth{.passes = 1000, .diagonal = true};
        ASSERT_EQ(growLabels(workers, labels, growth,
                             [&](z32s own, z32s near, z64s to, z64s from) {
                                 return intoEmpty(own, near, to, from) && !isWall(to);
                             }),
                  1);
        for (z64s i = 0; i < pixels.size(); ++i) ASSERT_TRUE(isWall(i) || pixels[i] > 0) << i;
        if (first.empty())
            std::swap(first, pixels);
        else
            EXPECT_TRUE(std::equal(first.begin(), first.end(), pixels.begin()));
    }
}

}
