// Point clouds on the working grid.
#include "SurfaceFixture.h"

#include "DataManage/SensorPoints.h"
#include "Utilities/Maps/RvoGeomSegment.h"
#include "Utilities/Maps/RvoSubPixEllipseLut.h"

#include <cmath>

namespace {

// One coordinate with this value is enough to make a point missing, whichever axis it is on.
constexpr z16s none = -32768;
// In counts of the cloud, the pitch is 0.1 / 0.01 = 10 along x and 0.12 / 0.02 = 6 along y.
constexpr zPoint3d64f scale = {0.01, 0.02, 0.005}, offset = {3, -2, 0.5}, pitch = {0.1, 0.12, 0.005};

// Points `pitch` apart, whose heights rise by other slopes along x and y.
struct Cloud {
    z32s columns = 150, rows = 60;
    std::vector<zPoint3d16s> points;
    std::vector<z8u> intensity;

    Cloud() {
        for (z32s y = 0; y < rows; ++y)
            for (z32s x = 0; x < columns; ++x) {
                // The heights run from -767 to 2980, which leaves room in 16 bits for the outliers
                // that spoil() adds.
                points.push_back({z16s(10 * x), z16s(6 * y), z16s(20 * x - 13 * y)});
                // The largest sum is 149 + 59 = 208, so the intensity doesn't wrap and stays a
                // plane that can be checked.
                intensity.push_back(z8u(x + y));
            }
    }
    // Noise that moves points, single outliers, patches far above the surface, and holes.
    void spoil() {
        // The seed is fixed, so each run spoils the same points in the same way.
        z32u noise = 3;
        for (size_t i = 0; i < points.size(); ++i) {
            noise = noise * 1664525 + 1013904223;
            zPoint3d16s& point = points[i];
            const z32s x = z32s(i) % columns, y = z32s(i) / columns;
            // The top four bits give a shift of -8 to 7 counts, nearly a whole column of 10. Rows
            // shift by -4 to 3 of 6.
            point.x = z16s(point.x + (noise >> 28) - 8);
            point.y = z16s(point.y + (noise >> 24) % 8 - 4);
            // About 3 % of the points jump by 3000 counts, which is 15 mm.
            if (noise % 1000 < 30) point.z = z16s(point.z + 3000);
            // In patches of 19 columns by 7 rows, the top bit moves about half of the points by
            // 2500 counts, so two layers lie in the same place.
            if (x > 40 && x < 60 && y % 20 < 7 && noise >> 31) point.z = z16s(point.z - 2500);
            // The marks for missing points are set after the noise, which would otherwise change
            // them into ordinary values.
            if (x > 90 && x < 97 && y > 20 && y < 25) point.z = none;
            // Columns 120 and 121 lack just x or just y and keep a height, so a check of z alone
            // would let them through.
            if (x == 120) point.x = none;
            if (x == 121) point.y = none;
        }
    }
};

class SurfaceResampleRawTest : public SurfaceFixture {
protected:
    // The sensor gets bare pointers into the vectors, so the cloud must outlive the resampling and
    // mustn't grow meanwhile. Tests that need other settings change them after this call, since it
    // overwrites the scale, the offset and the intensity.
    void hand(const Cloud& cloud) {
        RvoSurfaceDataSensor& sensor = surface->sensor();
        sensor.PointCloud = cloud.points.data();
        sensor.setIntensity(cloud.intensity.data());
        sensor.InputPCSizeX = cloud.columns;
        sensor.InputPCSizeY = cloud.rows;
        // CloudScale turns counts into millimetres, while InputScale is the distance between
        // neighbouring points.
        sensor.CloudScale = scale;
        sensor.CloudOffset = offset;
        sensor.InputScale = pitch;
        RvoSurfaceDataFrame& frame = surface->frame();
        frame.PartColumns = cloud.columns;
        frame.PartRows = cloud.rows;
    }
    zResult resample() { return RVOElementSurfaceData_ResamplePointCloud(surface, 0); }
};

TEST_F(SurfaceResampleRawTest, PointsKeepTheirPlaceHoweverTheSensorLooks) {
    const Cloud cloud;
    // The bits stand for the axes: 1 reverses x, 2 reverses y and 4 reverses z, so 7 reverses all
    // three.
    for (const z32s reversed : {0, 1, 2, 7}) {
        hand(cloud);
        RvoSensorConfig_SetSensorXReversed(config, reversed & 1, 0);
        RvoSensorConfig_SetSensorYReversed(config, (reversed & 2) != 0, 0);
        RvoSensorConfig_SetSensorZReversed(config, (reversed & 4) != 0, 0);
        ASSERT_EQ(resample(), 1);
        const RvoSurfaceDataFrame& frame = surface->frame();
        const auto heights = mapOf<z32s>(frame.HeightMap);
        const auto mask = mapOf<z16s>(frame.MaskMap);
        const auto intensity = mapOf<z8u>(frame.IntensityMap);
        EXPECT_EQ(heights.columns % 4, 0);
        // The default grid is square, with the geometric mean of both pitches: the root of 0.1 *
        // 0.12, about 0.1095.
        EXPECT_DOUBLE_EQ(frame.Scale.x, std::sqrt(pitch.x * pitch.y));
        // The middle column lies at x = 0, so a reversed axis mirrors the image about it.
        EXPECT_DOUBLE_EQ(frame.Offset.x + double(heights.columns / 2) * frame.Scale.x, 0);
        z64f error = 0, greyError = 0;
        z32s valid = 0;
        for (z64s y = 0; y < heights.rows; ++y)
            for (z64s x = 0; x < heights.columns; ++x) {
                if (!mask.at(y, x)) continue;
                ++valid;
                // The pixel's place is turned back into the sensor's direction, so that one
                // formula for the plane serves each way of looking.
                const z64f mmX = (reversed & 1 ? -1 : 1) * (frame.Offset.x + z64f(x) * frame.Scale.x);
                const z64f mmY = (reversed & 2 ? -1 : 1) * (frame.Offset.y + z64f(y) * frame.Scale.y);
                const z64f column = (mmX - offset.x) / pitch.x, row = (mmY - offset.y) / pitch.y;
                // The cloud's offset is part of the working heights: 0.5 / 0.005 = 100 counts.
                const z64f height = 20 * column - 13 * row + offset.z / scale.z;
                error += (reversed & 4 ? -1 : 1) * heights.at(y, x) - height;
                greyError += intensity.at(y, x) - (column + row);
            }
        // A column rises by 20 counts, so a mean error of 0.2 is a shift by 0.01 columns. The mean
        // keeps its sign, which lets rounding cancel out and a shift remain.
        EXPECT_LT(std::abs(error / valid), 0.2) << "a hundredth of a pixel";
        EXPECT_LT(std::abs(greyError / valid + 0.5), 0.1) << "truncated";
        // The points span 14.9 x 7.08 mm, about 8800 pixels of this grid, so the bound allows for
        // a rim that is lost.
        EXPECT_GT(valid, 140 * 50);
        EXPECT_EQ(valid, RVOElementSurfaceData_ValidPixelCount(surface, 0));
    }
}

// Reflections beside a part.
TEST_F(SurfaceResampleRawTest, PointsAloneAreNoSurface) {
    constexpr z32s end = 60; // of the part
    Cloud cloud;
    for (size_t i = 0; i < cloud.points.size(); ++i) {
        const z32s x = z32s(i) % cloud.columns, y = z32s(i) / cloud.columns;
        // Right of the part, a point survives only where its column divides by 12 and its row by
        // 9, so its neighbours are missing.
        if (x > end && (x % 12 || y % 9)) cloud.points[i].z = none;
    }
    hand(cloud);
    ASSERT_EQ(resample(), 1);
    const RvoSurfaceDataFrame& frame = surface->frame();
    const auto heights = mapOf<z32s>(frame.HeightMap);
    const auto mask = mapOf<z16s>(frame.MaskMap);
    z32s valid = 0, beside = 0, outOfRange = 0;
    for (z64s y = 0; y < heights.rows; ++y)
        for (z64s x = 0; x < heights.columns; ++x) {
            if (!mask.at(y, x)) continue;
            ++valid;
            // One column of tolerance is left, because the weights of the part's last points reach
            // a little beyond it.
            beside += frame.Offset.x + z64f(x) * frame.Scale.x > offset.x + (end + 1) * pitch.x;
            // The range excludes ValidMinZ itself and includes ValidMaxZ. Pixels without data hold
            // ValidMinZ - 1 and are skipped above.
            outOfRange += heights.at(y, x) <= frame.ValidMinZ || heights.at(y, x) > frame.ValidMaxZ;
        }
    EXPECT_GT(valid, 60 * 50);
    EXPECT_EQ(beside, 0);
    EXPECT_EQ(outOfRange, 0);
}

// Above and below zero alike: planes whose heights come in coarse steps keep their mean.
TEST_F(SurfaceResampleRawTest, HeightsAreRounded) {
    // Along x, the height changes by 0.004 from point to point, half a step, so rounding occurs
    // all over the plane.
    constexpr z64f step = 0.008, slope = 0.04;
    for (const z64f level : {-0.8, -0.1, 0.1, 0.8}) {
        Cloud cloud;
        // The slope turns about the middle of the columns, so the planes at -0.8 and 0.8 stay on
        // one side of zero, and those at -0.1 and 0.1 cross it.
        const auto heightAt = [&](z64f x, z64f y) { return level + slope * (x - 7.5) + 0.3 * slope * y; };
        for (zPoint3d16s& point : cloud.points)
            point.z = z16s(std::lround(heightAt(point.x * scale.x, point.y * scale.y) / step));
        hand(cloud);
        // These two follow hand(), which sets them. With no offset, heightAt() can take raw
        // coordinates for the points and frame coordinates for the pixels.
        surface->sensor().CloudScale.z = step;
        surface->sensor().CloudOffset = {};
        ASSERT_EQ(resample(), 1);
        const RvoSurfaceDataFrame& frame = surface->frame();
        const auto heights = mapOf<z32s>(frame.HeightMap);
        const auto mask = mapOf<z16s>(frame.MaskMap);
        z64f error = 0, count = 0;
        for (z64s y = 0; y < heights.rows; ++y)
            for (z64s x = 0; x < heights.columns; ++x) {
                if (!mask.at(y, x)) continue;
                error += heights.at(y, x) * step - heightAt(frame.Offset.x + z64f(x) * frame.Scale.x,
                                                            frame.Offset.y + z64f(y) * frame.Scale.y);
                ++count;
            }
        // Cutting towards zero would move the mean by about half a step, 0.004, which is more than
        // ten times this bound, and in opposite directions above and below zero.
        EXPECT_LT(std::abs(error / count), 0.0003) << level;
    }
}

// They are lower than the mean around them by more than an outlier may be, or higher.
TEST_F(SurfaceResampleRawTest, FinsAndGroovesAsNarrowAsThePointsAreKept) {
    for (const z16s height : {400, -400, 2000}) {
        Cloud cloud;
        // One column in 15 stands out: 7, 22, 37 and so on. The point before and the point after
        // it are at 0.
        for (z32s i = 0; i < cloud.columns * cloud.rows; ++i)
            cloud.points[size_t(i)].z = i % cloud.columns % 15 == 7 ? height : z16s(0);
        hand(cloud);
        surface->sensor().CloudOffset = {};
        ASSERT_EQ(resample(), 1);
        const auto heights = itemsOf<z32s>(surface->frame().HeightMap.get());
        const auto mask = itemsOf<z16s>(surface->frame().MaskMap.get());
        z64f valid = 0, narrow = 0;
        // Dividing by the signed height makes one test do for fins and grooves: -390 / -400 passes
        // 0.9 just as 390 / 400 does.
        for (z64s i = 0; i < heights.count; ++i)
            if (mask[i]) ++valid, narrow += z64f(heights[i]) / height > 0.9;
        // One column in 15 is a share of 0.067. Averaging would flatten the columns below 0.9, and
        // spreading them would raise the share.
        EXPECT_NEAR(narrow / valid, 1 / 15.0, 0.015) << height;
    }
}

// The same, point by point.
struct Slow {
    // The surface must have been resampled already, because the size, scale and offset of its
    // frame define the grid used here.
    RVOElementSurfaceData* surface;
    const Cloud& cloud;
    Owned<RvoSubPixEllipseLut> table;
    Owned<zArray2> weights, inside; // away from empty pixels
    // These are sums of weight times value, not heights. They become heights in heightAt(), which
    // divides them by the weight.
    std::vector<z64s> heights, greys;
    std::vector<z64s> lowest, highest; // of the points that reach a pixel
    z32s reachX, reachY, width, rows;

    Slow(RVOElementSurfaceData* surface_, const Cloud& cloud_) : surface(surface_), cloud(cloud_) {
        const RvoSurfaceDataFrame& frame = surface->frame();
        width = frame.ImageSizeX;
        rows = frame.ImageSizeY;
        const z64f ratioX = pitch.x / frame.Scale.x, ratioY = pitch.y / frame.Scale.y;
        // A point reaches at least one pixel, and further where the grid is finer than the points:
        // 0.1 / 0.0657 = 1.52 gives 2.
        reachX = std::max(1, z32s(std::lround(ratioX)));
        reachY = std::max(1, z32s(std::lround(ratioY)));
        RvoSubPixEllipseLut_Construct(table.out(), nullptr);
        RvoSubPixEllipseLut_SetThickX(table, z16u(reachX));
        RvoSubPixEllipseLut_SetThickY(table, z16u(reachY));
        RvoSubPixEllipseLut_SetSigmaX(table, z32f(ratioX / 2));
        RvoSubPixEllipseLut_SetSigmaY(table, z32f(ratioY / 2));
        RvoSubPixEllipseLut_Setup(table, 1);
        makeMap<z32s>(weights, rows, width);
        heights.resize(size_t(width * rows));
        greys.resize(heights.size());
        // Both start outside the range of 16-bit heights, so the first point that reaches a pixel
        // replaces them.
        lowest.resize(heights.size(), 1 << 20);
        highest.resize(heights.size(), -(1 << 20));
        // The first pass adds each usable point, the second takes away those far from the mean
        // that has formed. It needs the complete sums, so the order matters.
        pass(1);
        pass(-1);
        makeMap<z32s>(inside, rows, width);
        // The shrinking works on a copy, because the full weights are still needed as divisors.
        zArray2_Assign(inside, weights);
        RvoGeomCommon_ShrinkWeightMap(inside, 1, reachX + 1, reachY + 1);
    }
    // Beside empty pixels the surface may end. Its height follows its slope there, and jumps show it.
    bool isNearRim(z64s i) const {
        // Looks twice as far as a point reaches. One pixel without inner weight, or the end of the
        // map, is enough for a rim.
        const Items<z32s> all = itemsOf<z32s>(inside.get());
        for (z64s y = -2 * reachY; y <= 2 * reachY; ++y)
            for (z64s x = -2 * reachX; x <= 2 * reachX; ++x) {
                const z64s at = i + y * width + x;
                if (at < 0 || at >= all.count || all[at] <= 1) return true;
            }
        return false;
    }
    bool isSurface(z64s i, bool isValid) const {
        // Well inside, the weights alone decide. In the band at the edge, the mask of the tested
        // code is followed, provided that some weight is there.
        return itemsOf<z32s>(inside.get())[i] > 1 || (isValid && itemsOf<z32s>(weights.get())[i] > 1);
    }
    z64s heightAt(z64s i) const { // halves away from zero
        // The weight must not be 0, so callers ask isSurface() or the mask first. A sum of -7 with
        // weight 2 becomes (-7 - 1) / 2 = -4, and 7 becomes 4.
        const z64s sum = heights[size_t(i)], weight = itemsOf<z32s>(weights.get())[i];
        return (sum < 0 ? sum - weight / 2 : sum + weight / 2) / weight;
    }
    // Where the surface jumps, pixels show one side instead of the mean.
    bool isOneSide(z64s i, z32s height) const {
        const Items<z16s> valid = itemsOf<z16s>(surface->frame().MaskMap.get());
        // The range starts with the points that reach this pixel and grows by the means of the
        // valid pixels around it.
        z64s low = lowest[size_t(i)], high = highest[size_t(i)];
        for (z64s y = -2 * reachY; y <= 2 * reachY; ++y)
            for (z64s x = -2 * reachX; x <= 2 * reachX; ++x) {
                const z64s at = i + y * width + x;
                if (at < 0 || at >= valid.count || !valid[at]) continue;
                low = std::min(low, heightAt(at)), high = std::max(high, heightAt(at));
            }
        // The height must lie in the lower or upper third of the range. Between 0 and 90, it may
        // be 30 or 60 but not 45, which would be a blend of both sides.
        return height >= low && height <= high && 3 * std::min(height - low, high - height) <= high - low;
    }
    // With sign 1, points are added; with -1, outliers are removed with the same weights, so that
    // nothing of them remains in the sums.
    void pass(z32s sign) {
        const RvoSurfaceDataFrame& frame = surface->frame();
        // The limit is ten pixels, expressed in height counts: 0.1095 / 0.005 * 10 is cut to 219.
        const z64f farthest = std::trunc(std::max(frame.Scale.x, frame.Scale.y) / frame.Scale.z * 10);
        const auto weight = mapOf<z32s>(weights);
        SensorPoints neighbours;
        neighbours.points = cloud.points.data();
        neighbours.columns = neighbours.stride = cloud.columns;
        neighbours.rows = cloud.rows;
        neighbours.scale = scale;
        neighbours.setSteepest(pitch);
        for (size_t i = 0; i < cloud.points.size(); ++i) {
            const zPoint3d16s point = cloud.points[i];
            if (point.x == none || point.y == none || point.z == none) continue;
            // Strays are skipped in both passes, so the second one takes away only what the first
            // has added.
            if (neighbours.isStray(z64s(i) / cloud.columns, z64s(i), {point.x, point.y, point.z})) continue;
            // Moves the count by the cloud's offset, 3 / 0.01 = 300 counts, scales it to pixels
            // and measures it from the frame's first column.
            const z64f x = -frame.Offset.x / frame.Scale.x +
                           (point.x + offset.x / scale.x) * (z32f(scale.x) / z32f(frame.Scale.x));
            const z64f y = -frame.Offset.y / frame.Scale.y +
                           (point.y + offset.y / scale.y) * (z32f(scale.y) / z32f(frame.Scale.y));
            const z32s z = point.z + z32s(std::round(offset.z / scale.z));
            const z32s column = z32s(std::round(x)), row = z32s(std::round(y));
            // The margin keeps the whole patch of weights inside the map. Columns 0 and 1 and the
            // last one get no weight at all.
            if (column <= reachX + 1 || column >= width - reachX - 1) continue;
            if (row <= reachY + 1 || row >= rows - reachY - 1) continue;
            const size_t pixel = size_t(row * width + column);
            const z64s centre = weight.at(row, column);
            // The mean is that of the pixel the point falls on. It changes as outliers leave, so
            // the order of the points counts here, and a weight of 0 must not divide.
            if (sign < 0 && !(centre > 0 && std::abs(heights[pixel] / centre - z) > farthest)) continue;
            // The place within the pixel is counted in 1/32: 0.25 gives 8 + 16 = 24. Exactly 0.5
            // would give 32 and is held at 31.
            const z32s stepX = std::clamp(z32s(std::lround((x - column) * 32)) + 16, 0, 31);
            const z32s stepY = std::clamp(z32s(std::lround((y - row) * 32)) + 16, 0, 31);
            // Each pair of steps has its own patch of weights. With a reach of 1 it has 9 entries,
            // so steps 16 down and 24 across start at (16 * 32 + 24) * 9 = 4824.
            const z16s* next = itemsOf<z16s>(RvoSubPixEllipseLut_Data(table, 0)).data +
                               (stepY * 32 + stepX) * (2 * reachX + 1) * (2 * reachY + 1);
            for (z32s dy = -reachY; dy <= reachY; ++dy)
                for (z32s dx = -reachX; dx <= reachX; ++dx, ++next) {
                    weight.at(row + dy, column + dx) += sign * *next;
                    heights[size_t((row + dy) * width + column + dx)] += sign * z * *next;
                    greys[size_t((row + dy) * width + column + dx)] += sign * cloud.intensity[i] * *next;
                    z64s &low = lowest[size_t((row + dy) * width + column + dx)],
                         &high = highest[size_t((row + dy) * width + column + dx)];
                    // Outliers that the second pass removes stay in this range, since the first
                    // pass has entered them.
                    low = std::min<z64s>(low, z), high = std::max<z64s>(high, z);
                }
        }
    }
};

// Small weights take a way of their own, and so do hundreds of points on one pixel.
TEST_F(SurfaceResampleRawTest, CloudsWithoutIntensityMatchTheSlowWay) {
    for (const bool isHeaped : {false, true}) {
        Cloud cloud;
        cloud.spoil();
        // 400 points get the same place and height, which pushes the weight of one pixel beyond 16
        // bits.
        for (size_t i = 0; isHeaped && i < 400; ++i) cloud.points[3000 + i] = cloud.points[3000];
        Owned<RvoJobQueue> queue;
        ASSERT_EQ(RvoJobQueue_Construct(queue.out(), 3, nullptr), 1);
        surface->JobQueue = queue;
        surface->OutputResampleRate = 1;
        hand(cloud);
        surface->sensor().setIntensity(nullptr);
        ASSERT_EQ(resample(), 1);
        // Built after the resampling, whose frame it reads.
        const Slow slow(surface, cloud);
        ASSERT_EQ(slow.reachX, 1);
        const auto weights = itemsOf<z32s>(slow.weights.get());
        const Map<z32s> heights = mapOf<z32s>(surface->frame().HeightMap);
        const auto mask = itemsOf<z16s>(surface->frame().MaskMap.get());
        // Makes sure that the two rounds differ as intended: only the heap leads to weights beyond
        // 65535.
        EXPECT_EQ(*std::max_element(weights.begin(), weights.end()) > 65535, isHeaped);
        z64s valid = 0, same = 0;
        for (z64s i = 0; i < heights.count(); ++i) {
            const bool isSurface = slow.isSurface(i, mask[i]);
            // A pixel without surface must hold ValidMinZ - 1, the value just below the range.
            const z64s mean = isSurface ? slow.heightAt(i) : surface->frame().ValidMinZ - 1;
            ASSERT_TRUE(heights.data[i] == mean || slow.isOneSide(i, heights.data[i]) ||
                        (isSurface && slow.isNearRim(i)))
                << i;
            valid += isSurface;
            same += isSurface && heights.data[i] == mean;
        }
        // The exceptions above mustn't hide a general difference: four fifths of the surface must
        // match the mean exactly.
        EXPECT_GT(same, 0.8 * z64f(valid));
        // The queue lives in the loop's body, so the surface must not keep its address beyond
        // that.
        surface->JobQueue = nullptr;
    }
}

TEST_F(SurfaceResampleRawTest, MatchesTheSlowWayForAnyNumberOfWorkers) {
    Cloud cloud;
    cloud.spoil();
    for (const z32s workers : {0, 1, 5}) {
        Owned<RvoJobQueue> queue;
        // With 0 workers no queue is made, and the handle that the surface gets stays empty.
        if (workers) RvoJobQueue_Construct(queue.out(), z64u(workers), nullptr);
        surface->JobQueue = queue;
        surface->OutputResampleRate = 0.6; // weights that reach two pixels far
        hand(cloud);
        ASSERT_EQ(resample(), 1);
        const Slow slow(surface, cloud);
        ASSERT_EQ(slow.reachX, 2);
        const RvoSurfaceDataFrame& frame = surface->frame();
        const auto heights = itemsOf<z32s>(frame.HeightMap.get());
        const auto mask = itemsOf<z16s>(frame.MaskMap.get());
        const auto intensity = itemsOf<z8u>(frame.IntensityMap.get());
        const auto weights = itemsOf<z32s>(slow.weights.get());
        for (z64s i = 0; i < heights.count; ++i) {
            const bool isSurface = slow.isSurface(i, mask[i]);
            const size_t pixel = size_t(i);
            // Unlike the test without intensity, this one also compares the mask with the weights
            // pixel by pixel.
            ASSERT_EQ(mask[i], isSurface) << i;
            const z64s mean = isSurface ? slow.heightAt(i) : frame.ValidMinZ - 1;
            ASSERT_TRUE(heights[i] == mean || slow.isOneSide(i, heights[i]) ||
                        (isSurface && slow.isNearRim(i)))
                << i;
            // Grey values are cut, not rounded, and pixels without surface are 0.
            ASSERT_EQ(intensity[i], isSurface ? std::clamp<z64s>(slow.greys[pixel] / weights[i], 0, 255) : 0)
                << i;
        }
        // The first call gives the map on the working grid, the second the array that came with
        // the cloud.
        EXPECT_EQ(RVOElementSurfaceData_RawSensorInputIntensity(surface, 0), intensity.data);
        EXPECT_EQ(RVOElementSurfaceData_RawSensorPointIntensity(surface, 0), cloud.intensity.data());
    }
    surface->JobQueue = nullptr;
}

TEST_F(SurfaceResampleRawTest, ChoosesThePitch) {
    const Cloud cloud;
    // Hands the cloud over anew for each choice, so that no result builds on the one before.
    const auto pitchWith = [&](z32s mode, z64f rate) {
        hand(cloud);
        surface->ResampleMode = mode;
        surface->OutputResampleRate = rate;
        EXPECT_EQ(resample(), 1);
        return surface->frame().Scale;
    };
    // Mode 1 takes the pitch of x for both axes, mode 2 that of y, and mode 3 keeps each axis its
    // own. The rate of 2 doubles them.
    EXPECT_DOUBLE_EQ(pitchWith(1, 2).y, 0.2);
    EXPECT_DOUBLE_EQ(pitchWith(2, 2).x, 0.24);
    EXPECT_DOUBLE_EQ(pitchWith(3, 2).x, 0.2);
    EXPECT_DOUBLE_EQ(pitchWith(3, 2).y, 0.24);
    EXPECT_DOUBLE_EQ(pitchWith(3, 2).z, scale.z);

    // A working scale that the user has set.
    RvoGlobalParams_SetWorkingScaleEditable(params, 1);
    // Shares of the cloud's pitch: 0.005 is ignored in favour of the pitch itself, 0.05 is raised
    // to 0.2, and 0.2 and 3 are taken as they are.
    const struct { z64f share, expected; } cases[] = {{0.005, 1}, {0.05, 0.2}, {0.2, 0.2}, {3, 3}};
    for (const auto& [share, expected] : cases) {
        RvoGlobalParams_SetWorkingScaleX(params, share * pitch.x);
        RvoGlobalParams_SetWorkingScaleY(params, share * pitch.y);
        EXPECT_NEAR(pitchWith(4, 1).x, expected * pitch.x, 1e-12) << share;
        EXPECT_NEAR(pitchWith(4, 1).y, expected * pitch.y, 1e-12) << share;
    }

    // Points as far apart as their counts: these tell the pitch, also where they lie to one side.
    hand(cloud);
    // Claims that neighbours are just one count apart, 0.01 and 0.02, so the true pitch has to
    // come from the points.
    surface->sensor().InputScale = scale;
    surface->ResampleMode = 0;
    surface->OutputResampleRate = 1;
    ASSERT_EQ(resample(), 1);
    EXPECT_NEAR(surface->frame().Scale.x, std::sqrt(pitch.x * pitch.y), 1e-6);

    // Rows may run in any direction,
    Cloud turned = cloud;
    for (const z64f degrees : {37, 90}) {
        const zPoint3d64f along = vectorToOuter(aboutZ(degrees * radiansPerDegree), {0.1, 0, 0}),
                          across = vectorToOuter(aboutZ(degrees * radiansPerDegree), {0, 0.12, 0});
        for (z32s i = 0; i < z32s(turned.points.size()); ++i) {
            // Each point is its column times one turned step plus its row times the other.
            // Rounding to whole counts blurs the distances, hence the wider bound below.
            const zPoint3d64f at = z64f(i % turned.columns) * along + z64f(i / turned.columns) * across;
            turned.points[z64u(i)].x = z16s(std::lround(at.x / scale.x));
            turned.points[z64u(i)].y = z16s(std::lround(at.y / scale.y));
        }
        hand(turned);
        surface->sensor().InputScale = scale;
        ASSERT_EQ(resample(), 1);
        EXPECT_NEAR(surface->frame().Scale.x, std::sqrt(pitch.x * pitch.y), 0.002) << degrees;
    }
    // and columns around a part that turns.
    for (z32s i = 0; i < z32s(turned.points.size()); ++i) {
        // Columns run outwards from 10 to 24.9 mm and rows are 6 degrees apart, so neighbouring
        // rows are 1.05 to 2.6 mm from each other.
        const z64f radius = 10 + 0.1 * (i % turned.columns),
                   angle = 2 * std::numbers::pi * (i / turned.columns) / turned.rows;
        turned.points[z64u(i)].x = z16s(std::lround(radius * std::cos(angle) / scale.x));
        turned.points[z64u(i)].y = z16s(std::lround(radius * std::sin(angle) / scale.y));
    }
    hand(turned);
    surface->sensor().InputScale = scale;
    ASSERT_EQ(resample(), 1);
    // Rows spread with the radius and have no single pitch, so the test only asks for more than
    // the 0.1 mm between columns.
    EXPECT_GT(surface->frame().Scale.x, 0.1);
}

TEST_F(SurfaceResampleRawTest, CloudsWithoutExtent) {
    Cloud cloud;
    for (auto& point : cloud.points) point = {none, 5, 5};
    hand(cloud);
    ASSERT_EQ(resample(), 1);
    EXPECT_EQ(RVOElementSurfaceData_ValidPixelCount(surface, 0), 0);
    // The region still gets a size when no point is usable: (10 * 0.01 + 3) * 2.01 = 6.231.
    EXPECT_NEAR(surface->InputRegion.size.x, (10 * scale.x + offset.x) * 2.01, 1e-12);

    // A sensor that stood still: the heights at one place are averaged, however many there are.
    for (size_t i = 0; i < cloud.points.size(); ++i) cloud.points[i] = {300, 40, z16s(30000 + i % 3)};
    hand(cloud);
    ASSERT_EQ(resample(), 1);
    const auto mask = itemsOf<z16s>(surface->frame().MaskMap.get());
    const auto heights = itemsOf<z32s>(surface->frame().HeightMap.get());
    for (z64s i = 0; i < mask.count; ++i) ASSERT_TRUE(!mask[i] || heights[i] == 30101) << heights[i];

    // Counts can't be turned into a length along x with a scale of 0, so the cloud is refused.
    surface->sensor().CloudScale = {0, 0.02, 0.005};
    EXPECT_EQ(resample(), -997);
    surface->sensor().PointCloud = nullptr;
    EXPECT_EQ(resample(), -997);
}

}
