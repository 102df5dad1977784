// The job's filters run on each new map, once.
#include "ElementTree/StepsJob.h"

#include "DataManage/RVOElementSurfaceData.x.h"
#include "Polygonizing/Meshing/RvoQbPolygonizing.h"

namespace {

class InputFilterTest : public testing::Test {
protected:
    RVOElementSurfaceData* surface() const { return RvoElement_SurfaceData(job); }
    // In mm, of the valid pixels away from the border.
    z64f noise() const {
        const Map<z32s> map = mapOf<z32s>(RVOElementSurfaceData_HeightMap(surface()));
        z64f sum = 0, squares = 0, count = 0;
        for (z64s y = 10; y < map.rows - 10; ++y)
            for (z64s x = 10; x < map.columns - 10; ++x) {
                sum += map.at(y, x);
                squares += z64f(map.at(y, x)) * map.at(y, x);
                ++count;
            }
        return std::sqrt(squares / count - sum / count * sum / count) * job.scale.z;
    }

    StepsJob job;
};

TEST_F(InputFilterTest, SmoothsTheScan) {
    const auto scan = [&] { ASSERT_EQ(job.scan(job.scale, 0, {1}, 20), 1); };
    scan();
    EXPECT_NEAR(noise(), 0.020, 0.001);
    RvoGlobalParams_SetSmoothing(job.params(), 1, 5, 0); // isn't offered
    scan();
    EXPECT_NEAR(noise(), 0.020, 0.001);
    RvoGlobalParams_SetSmoothing(job.params(), 1, 5, 1);
    scan();
    EXPECT_LT(noise(), 0.0016); // two means over 11 pixels leave 6 %, and some of the rest comes back

    const auto heights = [&] {
        const auto items = itemsOf<z32s>(RVOElementSurfaceData_HeightMap(surface()));
        return std::vector<z32s>(items.begin(), items.end());
    };
    const std::vector<z32s> first = heights();
    for (const z32s run : {1, 2}) {
        ASSERT_EQ(RvoElement_Apply(job), 1);
        EXPECT_TRUE(heights() == first) << run;
    }
    RvoGlobalParams_SetProfileRecordingMode(job.params(), 7026); // filters its own maps
    scan();
    EXPECT_NEAR(noise(), 0.020, 0.001);
}

// A host may put a scan into the working maps itself. Meshes of it are filtered, whatever came before it.
TEST_F(InputFilterTest, SmoothsCopiesForMeshes) {
    RvoGlobalParams_SetSmoothing(job.params(), 1, 5, 1);
    ASSERT_EQ(job.scan(job.scale, 0, {1}, 20), 1);
    RVOElementSurfaceData_SetInputHeight16S(surface(), job.heights().data());
    ASSERT_EQ(RVOElementSurfaceData_CopyInputHeightmap(surface()), 1);
    for (z16s& mark : itemsOf<z16s>(RVOElementSurfaceData_MaskMap(surface()))) mark = 1;
    EXPECT_NEAR(noise(), 0.020, 0.001);
    Owned<RvoQbPolygonizing> tool;
    ASSERT_EQ(RvoQbPolygonizing_Construct(tool.out(), nullptr), 1);
    RvoQbPolygonizing_SetSurface(tool, surface());
    RvoQbPolygonizing_RepairMode(tool, 1);
    ASSERT_EQ(RvoQbPolygonizing_Run(tool, nullptr), 1);
    EXPECT_LT(noise(), 0.0016);
}

// The mean of the valid ones among `reach` neighbours at either side, along the rows and then down the
// columns.
std::vector<z64f> meansOf(const std::vector<z64f>& values, const std::vector<bool>& valid, z64s reach) {
    constexpr z64s rows = StepsJob::rows, columns = StepsJob::columns;
    std::vector<z64f> sums(values.size()), counts(values.size());
    for (z64u i = 0; i < values.size(); ++i) sums[i] = valid[i] ? values[i] : 0, counts[i] = valid[i];
    const auto addAlong = [&](std::vector<z64f>& map, z64s lines, z64s length, z64s lineStep, z64s step) {
        for (z64s line = 0; line < lines; ++line) {
            std::vector<z64f> before = {0};
            for (z64s i = 0; i < length; ++i)
                before.push_back(before.back() + map[z64u(line * lineStep + i * step)]);
            for (z64s i = 0; i < length; ++i)
                map[z64u(line * lineStep + i * step)] = before[z64u(std::min(i + reach + 1, length))] -
                                                        before[z64u(std::max<z64s>(i - reach, 0))];
        }
    };
    for (std::vector<z64f>* const map : {&sums, &counts}) {
        addAlong(*map, rows, columns, columns, 1);
        addAlong(*map, columns, rows, 1, columns);
    }
    for (z64u i = 0; i < sums.size(); ++i) sums[i] /= std::max(counts[i], 1.);
    return sums;
}

// Means of means, and what they took away comes back smoothed over two pixels more, but for the surroundings
// of a post. With it, the sums of the wide windows need more than 32 bits.
TEST_F(InputFilterTest, TakesMeansOfMeans) {
    const auto twice = [](std::vector<z64f> values, const std::vector<bool>& valid, z64s reach) {
        return meansOf(meansOf(values, valid, reach), valid, reach);
    };
    for (const z32s width : {1, 4, 110}) {
        RvoGlobalParams_SetSmoothing(job.params(), 0, width, 1);
        ASSERT_EQ(job.scanForm(
                      [](z64f x, z64f y) {
                          return 0.001 * x + 0.005 * std::sin(9 * y) +
                                 (std::hypot(x - 6, y - 4) < 0.05 ? 5.5 : 0);
                      },
                      10),
                  1);
        for (z64u i = 0; i < job.heights().size(); i += 37 + i / 500 % 3) job.heights()[i] = noHeight;
        const std::vector<z64f> heights(job.heights().begin(), job.heights().end());
        std::vector<bool> valid;
        for (const z64f height : heights) valid.push_back(height != noHeight);
        const std::vector<z64f> means = twice(heights, valid, width);
        std::vector<z64f> rest = heights;
        for (z64u i = 0; i < rest.size(); ++i) rest[i] -= means[i];
        rest = twice(rest, valid, width + 2);

        RvoGlobalParams_SetSmoothing(job.params(), 1, width, 1);
        std::vector<z32s> first;
        for (const z32s workers : {1, 3, 8}) {
            Owned<RvoJobQueue> queue;
            ASSERT_EQ(RvoJobQueue_Construct(queue.out(), workers, nullptr), 1);
            RVOElementSurfaceData_SetJobQueue(surface(), queue);
            ASSERT_EQ(job.feed(), 1);
            RVOElementSurfaceData_SetJobQueue(surface(), nullptr);
            const Items<z32s> made = itemsOf<z32s>(RVOElementSurfaceData_HeightMap(surface()));
            if (first.empty()) first.assign(made.begin(), made.end());
            EXPECT_TRUE(std::equal(made.begin(), made.end(), first.begin())) << width << ' ' << workers;
        }
        z64s others = 0;
        for (z64u i = 0; i < first.size(); ++i)
            others += valid[i] && std::abs(first[i] - means[i] - rest[i]) > 0.8; // steps
        EXPECT_LT(others, job.rows * job.columns / 100) << width;
    }
}

// A ramp between two planes would belong to both of them. Ribs stand close together, with shadows beside
// them, or with gaps that are filled.
TEST_F(InputFilterTest, KeepsSteps) {
    const auto level = [](z64s x) {
        if (x > 450) return std::max<z64s>(3000 - 60 * (x - 450), 1000);
        return x % 25 < 6 || x > 400 ? z64s(3000) : z64s(1000);
    };
    for (const bool removesOutliers : {false, true})
        for (const bool fillsGaps : {false, true}) {
            SCOPED_TRACE(testing::Message() << removesOutliers << fillsGaps);
            RvoGlobalParams_SetSmoothing(job.params(), 1, 5, 1);
            RvoGlobalParams_SetOutlierEliminating(job.params(), removesOutliers, 2, 1);
            RvoGlobalParams_SetGapsFilling(job.params(), fillsGaps, 4, 1);
            ASSERT_EQ(job.scanForm([&](z64f x, z64f) {
                return z64f(level(std::lround(x / job.scale.x))) * job.scale.z;
            }),
                      1);
            for (z64s y = 0; y < job.rows; ++y)
                for (z64s x = 0; x < job.columns; ++x)
                    if (x < 450 && (fillsGaps ? x % 25 == 15 && y % 3 == 0 : x % 25 >= 6 && x % 25 < 9))
                        job.heights()[z64u(y * job.columns + x)] = noHeight;
            ASSERT_EQ(job.feed(), 1);
            const Map<z32s> heights = mapOf<z32s>(RVOElementSurfaceData_HeightMap(surface()));
            const Map<z16s> mask = mapOf<z16s>(RVOElementSurfaceData_MaskMap(surface()));
            for (const z64s y : {198, 199, 200, 201})
                for (z64s x = 0; x < heights.columns; ++x)
                    EXPECT_TRUE(mask.at(y, x) <= 0 || std::abs(heights.at(y, x) - level(x)) < 15) << x;
        }
}

// Ribs of 12 pixels and grooves as wide lose as much noise as flat faces nearly do.
TEST_F(InputFilterTest, SmoothsBetweenSteps) {
    const auto isRib = [](z64s x) { return x % 24 < 12; };
    RvoGlobalParams_SetSmoothing(job.params(), 1, 3, 1);
    ASSERT_EQ(job.scanForm([&](z64f x, z64f) { return isRib(std::lround(x / job.scale.x)) ? 3. : 1.; }, 10),
              1);
    const Map<z32s> heights = mapOf<z32s>(RVOElementSurfaceData_HeightMap(surface()));
    z64f squares = 0;
    for (z64s y = 10; y < heights.rows - 10; ++y)
        for (z64s x = 10; x < heights.columns - 10; ++x)
            squares += std::pow(heights.at(y, x) - (isRib(x) ? 3000 : 1000), 2);
    EXPECT_LT(std::sqrt(squares / z64f(heights.rows - 20) / z64f(heights.columns - 20)), 3);
}

// Neither rounding nor the other side of the step may draw the faces together. They lean a little.
TEST_F(InputFilterTest, KeepsHeightDifferences) {
    job.addPlanes();
    for (const z32s width : {2, 4})
        for (const bool isSmoothed : {false, true}) {
            SCOPED_TRACE(testing::Message() << width << isSmoothed);
            RvoGlobalParams_SetSmoothing(job.params(), isSmoothed, width, 1);
            RvoGlobalParams_SetOutlierEliminating(job.params(), 1, width, 1);
            RvoGlobalParams_SetGapsFilling(job.params(), 1, width, 1);
            ASSERT_EQ(job.scanForm([](z64f x, z64f y) {
                return 0.01 * x - 0.004 * y + (std::fmod(x, 1.2) < 0.6 ? 1.0 : 1.5);
            }),
                      1);
            ASSERT_EQ(RvoElement_Apply(job), 1);
            EXPECT_NEAR(job.value("Height Difference 1"), 0.5, 0.0018);
        }
}

// A machine's zero may lie a metre away, which is many of a fine sensor's steps.
TEST_F(InputFilterTest, SmoothsFarFromZero) {
    std::vector<zPoint3d16s> points;
    for (z64s y = 0; y < job.rows; ++y)
        for (z64s x = 0; x < job.columns; ++x)
            points.push_back({z16s(20 * x), z16s(20 * y), z16s(2 * x < job.columns ? 1000 : 3000)});
    job.addPlanes();
    RvoGlobalParams_SetSmoothing(job.params(), 1, 3, 1);
    for (const z64f height : {-1000.0, 0.0, 671.07, 1000.0}) {
        RVOElementSurfaceData_SetRawSurfaceInput(surface(), points.data(), nullptr, nullptr, 0, 0);
        RVOElementSurfaceData_SetRawSurfaceInputInfos(surface(), {0.001, 0.001, 0.00002}, {0, 0, height}, {},
                                                      job.columns, job.rows, 0);
        ASSERT_EQ(RVOElementSurfaceData_UpdateSensorRawSurfaceInput(surface(), 0), 1);
        ASSERT_EQ(RvoElement_Apply(job), 1);
        EXPECT_NEAR(job.value("Height Difference 1"), 0.04, 0.0001) << height;
    }
}

TEST_F(InputFilterTest, FillsGaps) {
    RvoGlobalParams_SetGapsFilling(job.params(), 1, 4, 1);
    ASSERT_EQ(job.scan(), 1);
    for (z64s y = 0; y < job.rows; ++y) job.heights()[z64u(y * job.columns + 100)] = noHeight;
    ASSERT_EQ(job.feed(), 1);
    const Map<z16s> mask = mapOf<z16s>(RVOElementSurfaceData_MaskMap(surface()));
    const Map<z32s> heights = mapOf<z32s>(RVOElementSurfaceData_HeightMap(surface()));
    for (z64s y = 10; y < job.rows - 10; ++y) {
        ASSERT_GT(mask.at(y, 100), 0) << y;
        ASSERT_NEAR(heights.at(y, 100), 1000, 10) << y;
    }
    EXPECT_EQ(RVOElementSurfaceData_ValidPixelCount(surface(), 0), job.rows * job.columns);
}

// Low steps might be slopes, but the rows above and below show what they are.
TEST_F(InputFilterTest, FillsGapsAlongEdges) {
    const auto level = [](z64s x) { return x % 25 < 6 ? 1080 : 1000; };
    RvoGlobalParams_SetGapsFilling(job.params(), 1, 4, 1);
    ASSERT_EQ(job.scan(), 1);
    for (z64s y = 0; y < job.rows; ++y)
        for (z64s x = 0; x < job.columns; ++x)
            job.heights()[z64u(y * job.columns + x)] =
                y % 3 == 0 && (x % 25 == 5 || x % 25 == 6) ? noHeight : z16s(level(x) + (x + 2 * y) % 3);
    ASSERT_EQ(job.feed(), 1);
    const Map<z32s> heights = mapOf<z32s>(RVOElementSurfaceData_HeightMap(surface()));
    for (z64s y = 10; y < job.rows - 10; ++y)
        for (z64s x = 10; x < job.columns - 10; ++x) ASSERT_NEAR(heights.at(y, x), level(x), 4) << x;
}

// Ribs are thinner than the window that takes outliers away, and corners are taken for some. Bores are gaps
// as well, and so is what lies beside the part. Heights that were lost beside a step may belong to either
// side.
TEST_F(InputFilterTest, LeavesThePartAsItIs) {
    const z16s nothing = noHeight, low = 1000, high = 3000;
    const auto partAt = [=](z64s x, z64s y) {
        if (x < 60) return nothing;
        if (std::hypot(z64f(x - 330), z64f(y - 200)) < 30) return nothing;
        const z64s across = x + y / 3;
        const bool isRib = across >= 200 && across < 240 && across % 10 < 3,
                   isPad = x > 400 && x < 430 && y > 100 && y < 200;
        return isRib || isPad ? high : low;
    };
    RvoGlobalParams_SetOutlierEliminating(job.params(), 1, 4, 1);
    RvoGlobalParams_SetGapsFilling(job.params(), 1, 8, 1);
    ASSERT_EQ(job.scan(), 1);
    z64s lost = 0, strays = 0;
    for (z64s y = 0; y < job.rows; ++y)
        for (z64s x = 0; x < job.columns; ++x) {
            z16s& height = job.heights()[z64u(y * job.columns + x)];
            height = partAt(x, y);
            if (height == nothing) continue;
            if ((7 * x + 13 * y) % 41 == 0) height = nothing;
            if (x > 240 && x < 290 && x % 20 < 3 && y % 20 < 3) height = high;
        }
    ASSERT_EQ(job.feed(), 1);
    const Map<z16s> mask = mapOf<z16s>(RVOElementSurfaceData_MaskMap(surface()));
    const Map<z32s> heights = mapOf<z32s>(RVOElementSurfaceData_HeightMap(surface()));
    for (z64s y = 10; y < job.rows - 10; ++y)
        for (z64s x = 0; x < job.columns - 10; ++x) {
            const z16s truth = partAt(x, y);
            if (mask.at(y, x) <= 0)
                lost += truth != nothing;
            else if (truth == nothing)
                ADD_FAILURE() << "filled at " << x << " " << y;
            else
                strays += heights.at(y, x) != truth;
        }
    EXPECT_LT(lost, job.rows * job.columns / 200);
    EXPECT_EQ(strays, 0);
}

// Two slopes meet, and the wall at the part's end is seen in three rows. Strays lie on both.
TEST_F(InputFilterTest, LeavesCrestsAndEndsWhereTheyAre) {
    constexpr z64s end = 300;
    const auto partAt = [](z64s x, z64s y) {
        const z64s fromCrest = x - 250 - y / 20;
        return 3000 + (fromCrest < 0 ? 18 : -9) * fromCrest - 1500 * std::max<z64s>(y - end, 0);
    };
    const auto isStray = [](z64s x, z64s y) { return (7 * x + 13 * y) % 97 == 0; };
    RvoGlobalParams_SetOutlierEliminating(job.params(), 1, 3, 1);
    ASSERT_EQ(job.scan(), 1);
    for (z64s y = 0; y < job.rows; ++y)
        for (z64s x = 0; x < job.columns; ++x)
            job.heights()[z64u(y * job.columns + x)] =
                y > end + 3 ? noHeight : z16s(partAt(x, y) + (isStray(x, y) ? 900 : (x * x + 5 * y) % 5 - 2));
    ASSERT_EQ(job.feed(), 1);
    const Map<z16s> mask = mapOf<z16s>(RVOElementSurfaceData_MaskMap(surface()));
    const Map<z32s> heights = mapOf<z32s>(RVOElementSurfaceData_HeightMap(surface()));
    z64s seen = 0, off = 0;
    for (z64s y = 10; y < end + 3; ++y)
        for (z64s x = 10; x < job.columns - 10; ++x) {
            if (mask.at(y, x) <= 0) continue;
            ++seen;
            off += std::abs(heights.at(y, x) - partAt(x, y)) > (isStray(x, y) ? 60 : 15);
        }
    EXPECT_GT(seen, (end - 12) * (job.columns - 20));
    EXPECT_LT(off, 250); // beside strays on the crest
}

// A forgotten scale must not become a measured value.
TEST_F(InputFilterTest, MeasuresNothingWithoutAScale) {
    job.addPlanes();
    const zPoint3d64f scales[] = {{0, 0, 0}, {0.02, 0.02, 0}, {NAN, 0.02, 0.001}, {0.02, 0.02, -0.001}};
    for (const zPoint3d64f& scale : scales) {
        SCOPED_TRACE(testing::Message() << scale.x << " " << scale.z);
        RvoGlobalParams_ResetErrorMessage(job.params());
        EXPECT_EQ(job.scan(scale), -997);
        EXPECT_EQ(RvoGlobalParams_HasErrorMessage(job.params()), 3);
        RvoElement_Apply(job);
        for (const char* label : {"Flatness1", "Normal Z2", "Height Difference 1"})
            EXPECT_EQ(job.value(label), job.notMeasured) << label;
    }
    ASSERT_EQ(job.scan(), 1);
    ASSERT_EQ(RvoElement_Apply(job), 1);
    EXPECT_NEAR(job.value("Height Difference 1"), 0.5, 0.001);
}

}
