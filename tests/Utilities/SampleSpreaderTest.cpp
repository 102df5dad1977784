#include "Library.h"

#include "Utilities/Maps/SampleSpreader.h"

#include <numbers>

namespace {

struct Spread {
    Owned<RvoSubPixLut> weights;
    SampleSpreader spreader;
    Buffer<z32s> heights;
    Buffer<z8u> intensities;
    MeanRange range;
    z64s columns, rows;

    Spread(z64f ratio, z64s columns, z64s rows, SpreadOptions options = {}) : columns(columns), rows(rows) {
        EXPECT_EQ(fitWeights(weights, ratio, ratio), 1);
        EXPECT_EQ(spreader.setUp(weights, columns, rows, options), 1);
    }
    void finish(RvoJobQueue* queue = nullptr) {
        EXPECT_EQ(heights.allocate(columns * rows), 1);
        EXPECT_EQ(intensities.allocate(columns * rows), 1);
        EXPECT_EQ(spreader.writeMeans(queue, {heights.data(), rows, columns},
                                      {intensities.data(), rows, columns}, range),
                  1);
    }
    z32s at(z64s x, z64s y) const { return heights[y * columns + x]; }
};

Owned<RvoJobQueue> workers(z64u count) {
    Owned<RvoJobQueue> queue;
    EXPECT_EQ(RvoJobQueue_Construct(queue.out(), count, nullptr), 1);
    return queue;
}

// A slope that was scanned finer or coarser than the map, somewhere between its cells, keeps its place and
// has no holes.
TEST(SampleSpreaderTest, SlopesKeepTheirPlaceAtAnySpacing) {
    const Owned<RvoJobQueue> queue = workers(3);
    for (const z64f ratio : {0.1, 0.35, 0.7, 1.0, 1.7, 3.0, 10.0})
        for (const z64f shift : {0.0, 0.3, 0.5, 0.9}) {
            Spread map(ratio, 90, 70);
            const z64s columns = z64s(130 / ratio), rows = z64s(110 / ratio);
            ASSERT_EQ(map.spreader.add(queue, rows, columns,
                                       [&](z64s row, z64s begin, z64s end, auto&& add) {
                                           for (z64s i = begin; i < end; ++i) {
                                               const z64f x = z64f(i) * ratio + shift - 20;
                                               const z64f y = z64f(row) * ratio - shift - 20;
                                               add({x, y, roundInt32(1000 * x - 200 * y)});
                                           }
                                       }),
                      1);
            map.finish(queue);
            ASSERT_EQ(map.range.count, 90 * 70) << ratio << " " << shift;
            z64f worst = 0, sum = 0;
            for (z64s y = 0; y < 70; ++y)
                for (z64s x = 0; x < 90; ++x) {
                    const z64f error = map.at(x, y) - (1000.0 * z64f(x) - 200.0 * z64f(y));
                    worst = std::max(worst, std::abs(error));
                    sum += error;
                }
            EXPECT_LT(std::abs(sum / (90 * 70)), 50) << ratio << " " << shift;
            EXPECT_LT(worst, ratio > 5 ? 1500 : 300 * std::max(1.0, ratio)) << ratio << " " << shift;
        }
}

// Samples of a turned field with steps, scattered like those of a cloud.
void addField(Spread& map, RvoJobQueue* queue, bool takeBack = false) {
    const auto samples = [](z64s row, z64s begin, z64s end, auto&& add) {
        for (z64s i = begin; i < end; ++i) {
            const z64s noise = (row * 7919 + i * 104729) % 1009;
            const bool isOutlier = noise == 5;
            add({0.8 * z64f(i) - 0.6 * z64f(row) + z64f(noise) / 1009, 0.6 * z64f(i) + 0.8 * z64f(row),
                 z32s(noise - 500 + (i / 40) * 3000 + (isOutlier ? 90000 : 0)), z32s(noise % 256),
                 z32s(1 + (i * 5) % SampleSpreader::fullShare)});
        }
    };
    ASSERT_EQ(map.spreader.add(queue, 150, 200, samples), 1);
    if (takeBack) {
        ASSERT_EQ(map.spreader.remove(queue, 150, 200, samples,
                                      [](z32s mean, z32s height) { return height > mean + 20000; }),
                  1);
    }
}

TEST(SampleSpreaderTest, AnyNumberOfWorkersGivesTheSameMeans) {
    const SpreadOptions options = {.hasIntensity = true, .hasShares = true, .isRing = true};
    Spread alone(1, 140, 160, options);
    addField(alone, nullptr, true);
    alone.finish();
    EXPECT_GT(alone.range.count, 15000);
    EXPECT_LT(alone.range.high, 60000); // nothing is left of the outliers
    for (const z64u count : {2, 7}) {
        const Owned<RvoJobQueue> queue = workers(count);
        Spread shared(1, 140, 160, options);
        addField(shared, queue, true);
        shared.finish(queue);
        EXPECT_TRUE(std::equal(alone.heights.begin(), alone.heights.end(), shared.heights.begin()));
        EXPECT_TRUE(
            std::equal(alone.intensities.begin(), alone.intensities.end(), shared.intensities.begin()));
    }
}

TEST(SampleSpreaderTest, SharesWeighTheMeansButLeaveNoHoles) {
    Spread map(1, 20, 20, {.hasIntensity = true, .hasShares = true});
    const auto addMap = [&](z32s height, z32s intensity, z32s share, z64s end) {
        ASSERT_EQ(map.spreader.add(nullptr, 20, end,
                                   [&](z64s row, z64s first, z64s last, auto&& add) {
                                       for (z64s i = first; i < last; ++i)
                                           add({z64f(i), z64f(row), height, intensity, share});
                                   }),
                  1);
    };
    addMap(-300, 40, 3, 20);
    addMap(100, 240, 9, 10);
    map.finish();
    EXPECT_EQ(map.range.count, 400);
    EXPECT_EQ(map.at(3, 10), 0);
    EXPECT_EQ(map.intensities[10 * 20 + 3], 190);
    EXPECT_EQ(map.at(15, 10), -300); // the small share is all there is
}

TEST(SampleSpreaderTest, RingsHaveNoSeamAndMapsNoBorder) {
    for (const bool isRing : {true, false}) {
        Spread map(1, 8, 5, {.isRing = isRing});
        ASSERT_EQ(map.spreader.add(nullptr, 1, 1,
                                   [](z64s, z64s, z64s, auto&& add) {
                                       add({7.5, 0, 6});
                                       add({-9e99, 2, 6});
                                       add({std::nan(""), 2, 6});
                                   }),
                  1);
        map.finish();
        EXPECT_EQ(map.at(7, 0), 6);
        EXPECT_EQ(map.at(0, 0), isRing ? 6 : SampleSpreader::noMean);
        EXPECT_EQ(map.range.count, isRing ? 2 : 1);
    }
}

// A hole across the seam is as large as one amid the map, and single missing samples leave none.
TEST(SampleSpreaderTest, HolesKeepTheirSizeOnRings) {
    constexpr z64f radius = 12;
    for (const z64f ratio : {0.5, 1.0, 1.25, 2.5})
        for (const z64f centre : {0., 50.3}) {
            Spread map(ratio, 100, 60, {.isRing = true, .endsAtRims = true});
            const z64s columns = z64s(std::round(100 / ratio)), rows = z64s(60 / ratio) + 1;
            const auto isHole = [&](z64f x, z64f y) {
                const z64f beside = std::abs(x - centre);
                return std::hypot(std::min(beside, 100 - beside), y - 30) < radius;
            };
            ASSERT_EQ(map.spreader.add(nullptr, rows, columns,
                                       [&](z64s row, z64s begin, z64s end, auto&& add) {
                                           for (z64s i = begin; i < end; ++i) {
                                               const z64f x = z64f(i) * ratio, y = z64f(row) * ratio;
                                               const bool isMissing = i % 11 == 0 && row % 7 == 0;
                                               if (!isHole(x, y) && !isMissing) add({x, y, 1000});
                                           }
                                       }),
                      1);
            map.finish();
            const z64f found = std::sqrt(z64f(100 * 60 - map.range.count) / std::numbers::pi);
            EXPECT_NEAR(found, radius, 0.3 * std::max(ratio, 1.)) << ratio << " " << centre;
        }
}

TEST(SampleSpreaderTest, DroppedRowsMakeRoomForNewOnes) {
    Spread map(1, 6, 6);
    const auto addRow = [&](z64f y, z32s height) {
        ASSERT_EQ(map.spreader.add(nullptr, 1, 6,
                                   [&](z64s, z64s begin, z64s end, auto&& add) {
                                       for (z64s i = begin; i < end; ++i) add({z64f(i), y, height});
                                   }),
                  1);
    };
    addRow(1, 10);
    addRow(5, 50);
    map.spreader.dropRows(4);
    map.finish();
    EXPECT_EQ(map.at(2, 1), 50);
    EXPECT_EQ(map.at(2, 5), SampleSpreader::noMean);
    addRow(5, 90);
    map.finish();
    EXPECT_EQ(map.at(2, 5), 90);
}

TEST(SampleSpreaderTest, ASampleJustBesideACellsCentreCountsThere) {
    Spread map(1, 8, 5);
    ASSERT_EQ(map.spreader.add(nullptr, 1, 1,
                               [](z64s, z64s, z64s, auto&& add) {
                                   add({-1e-17, -1e-17, 6});
                               }),
              1);
    map.finish();
    EXPECT_EQ(map.at(0, 0), 6);
}

}
