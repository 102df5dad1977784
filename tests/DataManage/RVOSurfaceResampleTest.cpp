// Regular heights on the working grid.
#include "SurfaceFixture.h"

#include <cmath>
#include <optional>

namespace {

constexpr z16s none = -32768;
constexpr zPoint3d64f scale = {0.02, 0.05, 0.001}, offset = {3, -7, 2};

struct Input {
    z32s columns, rows;
    std::vector<z16s> heights;
    std::vector<z8u> intensity;

    // Steep enough that a shift by a tenth of a pixel shows, and different for each axis.
    Input(z32s columns_, z32s rows_) : columns(columns_), rows(rows_) {
        for (z32s y = 0; y < rows; ++y)
            for (z32s x = 0; x < columns; ++x) {
                // Up to 61 x 40 points, the heights stay between -2730 and 6000. Inputs with very
                // many rows wrap around in 16 bits, and their test looks only at the grid.
                heights.push_back(z16s(100 * x - 70 * y));
                intensity.push_back(z8u(5 * x + 3 * y));
            }
    }
    // Takes the column first, as height(), isValid() and intensity() below do, while the maps
    // themselves take the row first.
    z16s& at(z32s x, z32s y) { return heights[size_t(y * columns + x)]; }
    void addNoiseAndGaps() {
        z32u noise = 7;
        for (size_t i = 0; i < heights.size(); ++i) {
            noise = noise * 1664525 + 1013904223;
            // The top two bits are zero for about a quarter of the points, which become gaps. The
            // others get any 16-bit height, so neighbours differ wildly and a wrong choice shows.
            heights[i] = noise >> 30 ? z16s(noise >> 12) : none;
            intensity[i] = z8u(noise >> 20);
        }
    }
};

class SurfaceResampleTest : public SurfaceFixture {
protected:
    // The surface gets pointers into the input, which must live until the resampling is done. The
    // part is set to the whole map, and tests of parts narrow it afterwards.
    void hand(const Input& input, zPoint3d64f inputScale = scale) {
        RvoSurfaceDataSensor& sensor = surface->sensor();
        sensor.InputHeight = input.heights.data();
        sensor.setIntensity(input.intensity.data());
        sensor.InputSizeX = sensor.PartSizeX = input.columns;
        sensor.InputSizeY = sensor.PartSizeY = input.rows;
        sensor.InputScale = inputScale;
        sensor.InputOffset = offset;
        usePart(0, input.columns, input.rows);
        surface->frame().Offset = offset;
    }
    void usePart(z32s column, z32s columns, z32s rows) {
        RvoSurfaceDataFrame& frame = surface->frame();
        frame.PartColumn = column;
        frame.PartColumns = columns;
        frame.PartRows = rows;
        // Without this mark, resamplePart() succeeds but leaves the maps alone.
        frame.WorkingDataExists = 1;
    }
    zResult resample() { return RVOElementSurfaceData_ResampleHeightMap(surface, 0, 0, 0); }
    zResult resamplePart() { return RVOElementSurfaceData_ResamplePartHeightMap(surface, 0, 0); }
    z32s columns() { return surface->frame().ImageSizeX; }
    z32s rows() { return surface->frame().ImageSizeY; }
    z32s height(z64s x, z64s y) { return mapOf<z32s>(surface->frame().HeightMap).at(y, x); }
    bool isValid(z64s x, z64s y) { return mapOf<z16s>(surface->frame().MaskMap).at(y, x) == 1; }
    z32s intensity(z64s x, z64s y) { return mapOf<z8u>(surface->frame().IntensityMap).at(y, x); }
};

struct Grid {
    z32s mode;
    z64f rate;
    z64f x, y; // pitch
    z32s columns, rows;
};
// Where the pitch changes, the expected counts are whole pixels taken up to a multiple of four:
// 1.22 / 0.0316 = 38.6 gives 40, 1.22 / 0.05 = 24.4 gives 24, and 122 gives 124. An unchanged
// pitch keeps 61 columns.
const Grid grids[] = {
    {0, 1, std::sqrt(0.001), std::sqrt(0.001), 40, 64},
    {4, 1, std::sqrt(0.001), std::sqrt(0.001), 40, 64},
    {1, 1, 0.02, 0.02, 61, 100},
    {2, 1, 0.05, 0.05, 24, 40},
    {3, 1, 0.02, 0.05, 61, 40},
    {3, 0.5, 0.01, 0.025, 124, 80},
    {3, 1.01, 0.0202, 0.0505, 60, 40}, // as many rows as before, and not the same ones
    {5, 3, 0.02 * 61 / 1024, 0.05 * 40 / 1024, 1024, 1024},
};

// Every pixel lies where the surface has its height, whatever the grid and the way the sensor looks.
TEST_F(SurfaceResampleTest, PixelsKeepTheirPlaceOnEveryGrid) {
    const Input input(61, 40);
    for (const Grid& grid : grids)
        for (const z32s reversed : {0, 1, 2, 7}) {
            hand(input);
            RvoSurfaceDataFrame& frame = surface->frame();
            frame.XReversed = reversed & 1;
            frame.YReversed = reversed & 2;
            frame.ZReversed = reversed & 4;
            surface->ResampleMode = grid.mode;
            surface->WorkingResampleRate = grid.rate;
            ASSERT_EQ(resample(), 1);
            ASSERT_EQ(columns(), grid.columns) << grid.mode;
            ASSERT_EQ(rows(), grid.rows) << grid.mode;
            EXPECT_DOUBLE_EQ(frame.Scale.x, grid.x);
            EXPECT_DOUBLE_EQ(frame.Scale.y, grid.y);
            EXPECT_DOUBLE_EQ(RVOElementSurfaceData_Width(surface), grid.columns * grid.x);
            EXPECT_DOUBLE_EQ(RVOElementSurfaceData_Length(surface), grid.rows * grid.y);
            z32s valid = 0;
            z64f worst = 0, sum = 0;
            for (z32s y = 0; y < rows(); ++y)
                for (z32s x = 0; x < columns(); ++x) {
                    if (!isValid(x, y)) continue;
                    ++valid;
                    // Undoes the reversal, so that each pixel is compared with the same plane in
                    // the sensor's own direction.
                    const z64f sensorX = (reversed & 1 ? -1 : 1) * (frame.Offset.x + x * frame.Scale.x);
                    const z64f sensorY = (reversed & 2 ? -1 : 1) * (frame.Offset.y + y * frame.Scale.y);
                    // Pixels beyond the last column or row repeat its value, so their position is
                    // held at 60 or 39.
                    const z64f column = std::min((sensorX - offset.x) / scale.x, 60.0);
                    const z64f row = std::min((sensorY - offset.y) / scale.y, 39.0);
                    const z64f error = (reversed & 4 ? -1 : 1) * height(x, y) - (100 * column - 70 * row);
                    worst = std::max(worst, std::abs(error));
                    sum += error;
                }
            EXPECT_LT(worst, 1.01) << grid.mode << " " << reversed; // each axis rounds once
            // Rounding errors cancel in the mean. A shift does not: a mean of 0.1 is a thousandth
            // of a column, which rises by 100.
            EXPECT_LT(std::abs(sum / valid), 0.1) << grid.mode << " " << reversed;
            EXPECT_GT(valid, 0.9 * columns() * rows());
            EXPECT_EQ(valid, RVOElementSurfaceData_ValidPixelCount(surface, 0));
        }
    // The last grid asked for a rate of 3, which the fixed size has set back to 1.
    EXPECT_EQ(surface->WorkingResampleRate, 1) << "the fixed size has no rate";
}

// The two old points beside a position. Halfway, the even one comes second.
struct Neighbours {
    z32s first, second;
    z64f fraction;
    // At 4.5 the pair becomes 5 and 4, at 5.5 it stays 5 and 6. valueAt() takes the second at
    // exactly half, so the even point decides. Positions are sums of many steps, hence the
    // tolerance.
    Neighbours(z64f position, z32s last)
        : first(z32s(position)), second(std::min(first + 1, last)), fraction(position - first) {
        if (std::abs(fraction - 0.5) > 1e-6) return;
        fraction = 0.5;
        if (first % 2 == 0) std::swap(first, second);
    }
};

// One value of a line at a position, with the nearer neighbour's where one is missing.
std::optional<z32s> valueAt(std::optional<z32s> a, std::optional<z32s> b, z64f fraction) {
    // The shift makes the number positive before it is cut, so halves go up on both sides of zero:
    // -2.5 becomes -2.
    if (a && b) return z32s(*a + 32768.5 + (*b - *a) * fraction) - 32768; // rounded
    // The nearer neighbour may itself be the missing one, and then the result is missing too. This
    // is what keeps a hole at its size.
    return fraction < 0.5 ? a : b;
}

TEST_F(SurfaceResampleTest, MatchesTheSlowWayForAnyNumberOfWorkers) {
    Input input(61, 43);
    input.addNoiseAndGaps();
    const auto old = [&](z32s x, z32s y) {
        const z16s value = input.at(x, y);
        return value == none ? std::nullopt : std::optional<z32s>(value);
    };
    for (const z32s workers : {1, 5}) {
        Owned<RvoJobQueue> queue;
        ASSERT_EQ(RvoJobQueue_Construct(queue.out(), z64u(workers), nullptr), 1);
        surface->JobQueue = queue;
        surface->ResampleMode = 3;
        surface->WorkingResampleRate = 0.7;
        hand(input);
        ASSERT_EQ(resample(), 1);
        ASSERT_EQ(columns(), 88);
        ASSERT_EQ(rows(), 64);
        z64f y = 0;
        // Positions are counted in old rows and columns and grow by the ratio of both pitches, 0.7
        // here.
        for (z32s r = 0; r < rows(); ++r, y += surface->frame().Scale.y / scale.y) {
            z64f x = 0;
            for (z32s c = 0; c < columns(); ++c, x += surface->frame().Scale.x / scale.x) {
                std::optional<z32s> expected;
                z32s grey = 0;
                // Behind column 60 the last column is repeated, but from row 42 on, the last of
                // the input, there is no data.
                if (z32s(x) < 61 && z32s(y) < 42) {
                    const Neighbours a(x, 60), b(y, 42);
                    const auto line = [&](z32s row) {
                        return valueAt(old(a.first, row), old(a.second, row), a.fraction);
                    };
                    const auto greyLine = [&](z32s row) {
                        // Grey values are blended even where the height of a neighbour is missing,
                        // and are cut after each axis instead of rounded.
                        const z32s g = input.intensity[size_t(row * 61 + a.first)];
                        return z32s(g + (input.intensity[size_t(row * 61 + a.second)] - g) * a.fraction);
                    };
                    // Columns come first and rows second. Each step rounds and chooses among gaps,
                    // so the other order could give different values.
                    expected = valueAt(line(b.first), line(b.second), b.fraction);
                    grey = z32s(greyLine(b.first) + (greyLine(b.second) - greyLine(b.first)) * b.fraction);
                }
                ASSERT_EQ(isValid(c, r), expected.has_value()) << c << " " << r;
                ASSERT_EQ(height(c, r), expected.value_or(surface->frame().ValidMinZ - 1)) << c << " " << r;
                ASSERT_EQ(intensity(c, r), grey) << c << " " << r;
            }
        }
    }
    surface->JobQueue = nullptr;
}

TEST_F(SurfaceResampleTest, EndsOfTheInput) {
    const Input input(61, 40);
    surface->ResampleMode = 1; // rows only: those behind the input repeat the last one
    hand(input);
    ASSERT_EQ(resample(), 1);
    // Row 99 lies at 99 * 0.02 / 0.05 = 39.6, behind the last row 39, whose height is 700 - 2730 =
    // -2030.
    EXPECT_EQ(height(7, 99), 100 * 7 - 70 * 39);
    EXPECT_EQ(intensity(7, 99), 5 * 7 + 3 * 39);

    surface->ResampleMode = 2; // columns only: one on the last column has its value, those behind have none
    Input wide(62, 40);
    hand(wide, {0.02, 0.04, 0.001});
    surface->WorkingResampleRate = 1;
    ASSERT_EQ(resample(), 1);
    // 62 columns of 0.02 make 31 of 0.04, taken up to 32. Column 30 falls on old column 60, and
    // column 31 on 62, which doesn't exist.
    ASSERT_EQ(columns(), 32);
    EXPECT_TRUE(isValid(30, 0));
    EXPECT_EQ(height(30, 0), 6000);
    EXPECT_FALSE(isValid(31, 0));
    EXPECT_EQ(height(31, 5), surface->frame().ValidMinZ - 1);
    wide.at(60, 3) = wide.at(61, 3) = none;
    ASSERT_EQ(resample(), 1);
    // Only row 3 has the gap. Rows are copied in this mode, so row 4 isn't touched by it.
    EXPECT_FALSE(isValid(30, 3));
    EXPECT_TRUE(isValid(30, 4));
}

// A few megabytes of input with millions of short rows mustn't take all memory.
TEST_F(SurfaceResampleTest, KeepsEachRowOfALongScanButNotOfAnEndlessOne) {
    surface->ResampleMode = RvoResolutionMode_FixedSize;
    // Pairs of rows given and rows kept: few are stretched to 1024, 1500 stay as they are, and two
    // million are limited to 32768.
    for (const auto& [given, kept] : {std::pair{2, 1024}, {1500, 1500}, {2000000, 32768}}) {
        const Input input(2, given);
        hand(input);
        ASSERT_EQ(resample(), 1) << given;
        EXPECT_EQ(columns(), 1024);
        EXPECT_EQ(rows(), kept);
        // The length of the scan is the same whatever the number of rows: 2000000 * 0.05 / 32768
        // gives a pitch of about 3.05.
        EXPECT_DOUBLE_EQ(surface->frame().Scale.y * kept, scale.y * given);
        // A message is left only when rows are lost.
        EXPECT_EQ(std::string(RvoGlobalParams_ErrorMessage(params)).empty(), kept >= given);
    }
}

TEST_F(SurfaceResampleTest, PreparesTheOutputSlots) {
    surface->SurfaceOutCount = 2;
    surface->SurfaceOuts[1].Mode = RvoSurfaceOutputType_Processed;
    surface->OutputResampleRate = 2;
    surface->ResampleMode = 3;
    // Marked as existing beforehand, so that the check below shows that the resampling takes the
    // mark back.
    surface->sensor().slots[1].Exists = 1;
    const Input input(61, 40);
    hand(input);
    ASSERT_EQ(resample(), 1);
    const auto map = mapOf<z16s>(RVOElementSurfaceData_SurfaceOutputMap(surface, 1));
    // The output's own rate of 2 halves the grid: 61 columns give 30, taken up to 32, and 40 rows
    // give 20.
    ASSERT_EQ(map.columns, 32);
    ASSERT_EQ(map.rows, 20);
    EXPECT_EQ(std::count(map.data, map.data + map.count(), none), map.count());
    EXPECT_FALSE(RVOElementSurfaceData_OutputExists(surface, 1));
    // Slot 9 is beyond the two in use and still reports the scale of the output, 0.05 * 2, and its
    // offset.
    EXPECT_DOUBLE_EQ(RVOElementSurfaceData_OutputScale(surface, 9).y, 0.1);
    EXPECT_DOUBLE_EQ(RVOElementSurfaceData_OutputOffset(surface, 9).y, offset.y);
}

TEST_F(SurfaceResampleTest, RefusesInputWithoutHeights) {
    Input input(61, 40);
    std::fill(input.heights.begin(), input.heights.end(), none);
    hand(input);
    EXPECT_EQ(resample(), -997);
    // The frame has its new size even though the input is refused for lack of heights.
    EXPECT_EQ(surface->frame().ImageSizeX, 40);
    surface->sensor().InputHeight = nullptr;
    EXPECT_EQ(resample(), -997);
    const Input filled(61, 40);
    // The third one has a plausible mean pitch of 1, but its columns would shrink to nothing and
    // its rows would number 4e13. The last one isn't a number at all.
    for (const zPoint3d64f bad :
         {zPoint3d64f{0, 0.05, 0.001}, {0.02, 0, 0.001}, {1e-12, 1e12, 0.001}, {NAN, 1, 1}}) {
        hand(filled, bad);
        EXPECT_EQ(resample(), -997);
    }
}

// ---- parts

// A sensor's columns come out as if they were a map of their own, and may reach out of the map.
TEST_F(SurfaceResampleTest, PartsKeepTheirPlace) {
    const Input input(100, 40);
    // Parts of 61 columns in a map of 100: from 30 and 0 they fit, from -12 they begin before the
    // map, and from 70 they end behind it.
    for (const z32s first : {30, 0, -12, 70})
        for (const Grid& grid : grids) {
            hand(input);
            usePart(first, 61, 40);
            surface->sensor().InputSizeX = 61;
            // Mode 5, the fixed size, is replaced by the default grid at a rate of 1.
            surface->ResampleMode = grid.mode == 5 ? 0 : grid.mode;
            surface->WorkingResampleRate = grid.mode == 5 ? 1 : grid.rate;
            ASSERT_EQ(resamplePart(), 1);
            const zPoint3d64f pitch = surface->frame().Scale;
            for (z32s y = 0; y < rows(); ++y)
                for (z32s x = 0; x < columns(); ++x) {
                    const z64f column = first + x * pitch.x / scale.x, row = y * pitch.y / scale.y;
                    // An axis with its old pitch is copied, so its last point counts. Otherwise a
                    // position needs a neighbour behind it, and the data end one point earlier, at
                    // 99 or 39.
                    const bool copiesColumns = pitch.x == scale.x, copiesRows = pitch.y == scale.y;
                    const bool inside = column > -1e-9 && column < (copiesColumns ? 100 : 99) - 1e-9 &&
                                        row < (copiesRows ? 40 : 39) - 1e-9;
                    // Exactly on an old column, the last bits of the position decide whether it is
                    // inside, so either outcome is accepted there.
                    const bool isOnEdge = !copiesColumns && std::abs(column - std::round(column)) < 1e-9;
                    ASSERT_TRUE(isOnEdge || isValid(x, y) == inside) << x << " " << y << " from " << first;
                    const z64f error = height(x, y) - (100 * column - 70 * row);
                    // A valid pixel may be off by one rounding for each axis, and one without
                    // height must have no intensity either.
                    ASSERT_TRUE(isValid(x, y) ? std::abs(error) < 2.01 : intensity(x, y) == 0);
                }
        }
}

// A hole has its size and its place on any grid, also where new points lie halfway between old ones.
TEST_F(SurfaceResampleTest, KeepsWhereTheDataEnd) {
    constexpr z64f radius = 13.3, x0 = 30.2, y0 = 29.6;
    for (const z64f rate : {0.5, 0.7, 1.3, 2.0}) {
        SCOPED_TRACE(rate);
        Input input(61, 61);
        for (z32s y = 0; y < 61; ++y)
            for (z32s x = 0; x < 61; ++x)
                if (std::hypot(x - x0, y - y0) < radius) input.at(x, y) = none;
        surface->ResampleMode = 3;
        surface->WorkingResampleRate = rate;
        hand(input);
        ASSERT_EQ(resample(), 1);
        z64f count = 0, sumX = 0, sumY = 0;
        const z64f stepX = surface->frame().Scale.x / scale.x, stepY = surface->frame().Scale.y / scale.y;
        // Stops at 55, well behind the hole's end at 43.5 but before the end of the input, whose
        // empty pixels would be counted too.
        for (z32s y = 0; y * stepY < 55; ++y)
            for (z32s x = 0; x * stepX < 55; ++x)
                if (!isValid(x, y)) ++count, sumX += x * stepX, sumY += y * stepY;
        // Turns the number of empty pixels into an area in old points and that into the radius of
        // a circle of the same size.
        EXPECT_NEAR(std::sqrt(count * stepX * stepY / std::numbers::pi), radius, 0.1);
        EXPECT_NEAR(sumX / count, x0, 0.2);
        EXPECT_NEAR(sumY / count, y0, 0.2);
    }
}

TEST_F(SurfaceResampleTest, TheIntensityOfPartsFollowsTheHeights) {
    Input input(20, 10);
    input.at(5, 5) = none;
    for (const z32s y : {5, 6}) input.at(10, y) = input.at(11, y) = none;
    hand(input);
    surface->ResampleMode = 3;
    surface->WorkingResampleRate = 0.5;
    // Any value will do. It must still be there at the end, as a part doesn't change the range of
    // the whole frame.
    surface->frame().ValidMaxZ = 77;
    ASSERT_EQ(resamplePart(), 1);
    ASSERT_EQ(columns(), 40);
    // New column 9 lies at 4.5. Column 5 is missing and the even one decides halfway, so height
    // and intensity both come from column 4, without blending.
    EXPECT_EQ(height(9, 10), input.at(4, 5)) << "between columns 4 and 5";
    EXPECT_EQ(intensity(9, 10), 5 * 4 + 3 * 5);
    // Column 7 lies at 3.5 with both neighbours present: 15 + 15 + 2.5 is cut to 32.
    EXPECT_EQ(intensity(7, 10), 5 * 3 + 3 * 5 + 2) << "interpolated";
    // Column 21 lies at 10.5, between two missing points, so there is neither height nor
    // intensity.
    EXPECT_FALSE(isValid(21, 10));
    EXPECT_EQ(intensity(21, 10), 0);
    EXPECT_EQ(surface->frame().ValidMaxZ, 77);

    surface->frame().WorkingDataExists = 0;
    const zArray2* before = surface->frame().HeightMap;
    EXPECT_EQ(resamplePart(), 1);
    // The very same map must remain: with no working data, the call returns 1 without making a new
    // one.
    EXPECT_EQ(surface->frame().HeightMap, before);
}

}
