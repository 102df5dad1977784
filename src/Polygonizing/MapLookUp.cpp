// A tilted sensor sees a cell at another pixel for each height of the surface. The cell above tells about how
// high it is; what is left of the error goes away with one step along the slope between the four pixels
// around.
//
// Rows are done in blocks whose size doesn't depend on the number of workers, so that the result doesn't
// either.
#include "Polygonizing/MapLookUp.h"

#include <cstring>

namespace {

// Each block starts its heights afresh, and a chunk is how many cells of a row pass through the
// arrays of Seen at a time.
constexpr z64s blockRows = 64, chunk = 128;
constexpr z32s mostSensors = 16;

// Linear in column and row of the output and the raw height.
struct Linear {
    z64f u = 0, v = 0, h = 0, constant = 0;
    z64f at(z64f column, z64f row) const { return u * column + v * row + constant; }
};

// What one sensor can give to the map, worked out once and then only read. It points into the
// sensor's own data, so the sensors must outlive it.
struct View {
    const SensorPoints* input = nullptr;
    const z16s* heights = nullptr; // of its first pixel
    const z8u* intensities = nullptr;
    // One for each column of the output; null counts as 1 in each cell.
    const z32s* shares = nullptr;
    // Counted from the first used pixel, as heights and intensities are, and not from the start of
    // the input.
    Linear column, row;                                            // of the pixel that sees a cell
    Linear height;                                                 // in the output
    z64s firstColumn = 0, endColumn = 0, firstRow = 0, endRow = 0; // of the output, that it may see
    z32f meanHeight = 0;
};

// Of some of the pixels.
z32f meanOf(const View& view) {
    // The step is rounded down, so there can be more samples than this: 1000 columns are read at
    // every 31st, which makes 33.
    constexpr z64s parts = 32; // in each direction
    const z64s stepX = std::max<z64s>(view.input->columns / parts, 1),
               stepY = std::max<z64s>(view.input->rows / parts, 1);
    z64f sum = 0;
    z64s count = 0;
    for (z64s y = 0; y < view.input->rows; y += stepY)
        for (z64s x = 0; x < view.input->columns; x += stepX) {
            const z16s height = view.heights[y * view.input->stride + x];
            if (height == SensorPoints::missing) continue;
            sum += height;
            ++count;
        }
    return count ? z32f(sum / z64f(count)) : 0;
}

// Turns the mapping from pixels to cells round. With u = r00 * x + r01 * y + r02 * h + tx, and v
// likewise, the two equations are solved for x and y while h stays free. This needs an area that
// isn't 0.
View viewOf(const StitchedSensor& sensor, const StitchGrid& grid) {
    const SensorPoints& input = sensor.input;
    const RvoTransform3D m = sensor.toCells(grid);
    const z64f area = m.r00 * m.r11 - m.r01 * m.r10;
    const z64f a = m.r11 / area, b = -m.r01 / area, c = -m.r10 / area, d = m.r00 / area;
    View view = {.input = &input};
    const z64s first = input.firstRow * input.stride + input.firstColumn;
    view.heights = input.heights + first;
    view.intensities = input.intensities ? input.intensities + first : nullptr;
    view.shares = sensor.shares.empty() ? nullptr : sensor.shares.data();
    Linear x = {a, b, -a * m.r02 - b * m.r12, -a * m.tx - b * m.ty};
    Linear y = {c, d, -c * m.r02 - d * m.r12, -c * m.tx - d * m.ty};
    // This is r20 * x + r21 * y + r22 * h + tz with the x and y above put in. It has to come
    // before the shift below, since m takes pixels counted from the start of the input.
    view.height = {m.r20 * x.u + m.r21 * y.u, m.r20 * x.v + m.r21 * y.v, m.r20 * x.h + m.r21 * y.h + m.r22,
                   m.r20 * x.constant + m.r21 * y.constant + m.tz};
    x.constant -= z64f(input.firstColumn);
    y.constant -= z64f(input.firstRow);
    view.column = x;
    view.row = y;
    view.meanHeight = meanOf(view);

    // The corners of a box one pixel wider than the used pixels, and as high as 16-bit heights
    // reach, bound the cells that the sensor may see. The mapping is linear, so nothing inside the
    // box lands beyond them.
    constexpr z64f highest = 32768;
    z64f lowU = 1e9, highU = -1e9, lowV = 1e9, highV = -1e9;
    for (const z64s column : {input.firstColumn - 1, input.firstColumn + input.columns})
        for (const z64s row : {input.firstRow - 1, input.firstRow + input.rows})
            for (const z64f height : {-highest, highest}) {
                const zPoint3d64f corner = pointToOuter(m, {z64f(column), z64f(row), height});
                lowU = std::min(lowU, corner.x);
                highU = std::max(highU, corner.x);
                lowV = std::min(lowV, corner.y);
                highV = std::max(highV, corner.y);
            }
    // Both ends are held to the map, so a sensor wholly beside it gets an empty range.
    const auto limit = [](z64f cell, z64s count) { return std::clamp<z64s>(clampToInt32(cell), 0, count); };
    view.firstColumn = limit(lowU, grid.columns);
    view.endColumn = limit(highU + 2, grid.columns);
    view.firstRow = limit(lowV, grid.rows);
    view.endRow = limit(highV + 2, grid.rows);
    return view;
}

// ---- cells beside gaps and jumps

// The surface of the nearest valid pixel, continued to the cell. False when that is more than a pixel away.
bool findHeight(const View& view, z64f u, z64f v, z32f& height) {
    constexpr z64f farthest = 1.01, settled = 0.3;
    const SensorPoints& input = *view.input;
    const z64f column = view.column.at(u, v), row = view.row.at(u, v);
    z64f guess = height;
    // The pixel depends on the height and the height on the pixel, so they are found in turn. If
    // they don't settle, or no valid pixel is near, height stays as it was.
    for (z32s i = 0; i < 5; ++i) {
        const z64f x = column + view.column.h * guess, y = row + view.row.h * guess;
        z64s nearest = -1, nearestX = 0, nearestY = 0;
        // The square of 2 pixels: a valid pixel that far off or farther isn't taken.
        z64f least = 4;
        const z64s left = z64s(std::floor(x)) - 1, top = z64s(std::floor(y)) - 1;
        for (z64s py = std::max<z64s>(top, 0); py < std::min(top + 4, input.rows); ++py)
            for (z64s px = std::max<z64s>(left, 0); px < std::min(left + 4, input.columns); ++px) {
                const z64f dx = x - z64f(px), dy = y - z64f(py), distance = dx * dx + dy * dy;
                if (distance >= least || view.heights[py * input.stride + px] == SensorPoints::missing)
                    continue;
                least = distance;
                // Counts from the start of the input, while nearestX and nearestY count from the
                // first used pixel, as column and row do.
                nearest = (input.firstRow + py) * input.stride + input.firstColumn + px;
                nearestX = px;
                nearestY = py;
            }
        if (nearest < 0) return false;
        const zPoint3d32s point = {z32s(input.firstColumn + nearestX), z32s(input.firstRow + nearestY),
                                   input.heights[nearest]};
        const zPoint3d32s across = input.stepAcross(nearestY, nearest, point);
        const zPoint3d32s along = input.stepAlong(nearestY, nearest, point);
        const z64f slopeX = z64f(across.z) / across.x, slopeY = z64f(along.z) / along.y;
        const z64f dx = column - z64f(nearestX), dy = row - z64f(nearestY);
        // How much the plane through the nearest pixel rises when the height goes up by 1 and so
        // moves the pixel. Solving z = point.z + slopeX * (dx + column.h * z) + slopeY * (dy +
        // row.h * z) for z gives the division by 1 - tilt.
        const z64f tilt = slopeX * view.column.h + slopeY * view.row.h;
        const z64f found = (point.z + slopeX * dx + slopeY * dy) / (1 - tilt);
        // In pixels: how far the last change of the height moves the place looked at.
        const z64f error = std::max(std::abs(view.column.h), std::abs(view.row.h)) * std::abs(found - guess);
        guess = found;
        if (!(error < settled)) continue;
        // Set even if the place then proves too far away; the caller may still use it as a guess
        // for the next row.
        height = z32f(found);
        return std::hypot(dx + view.column.h * found, dy + view.row.h * found) <= farthest;
    }
    return false;
}

// ---- all others

// What a sensor sees in a part of a row of the output.
struct Seen {
    z32f height[chunk];              // at first about, then exactly
    z32f x[chunk], y[chunk];         // from the first of the four pixels around the cell
    z32s index[chunk];               // of that pixel
    z32s upper[chunk], lower[chunk]; // its two rows: two heights each
    z32s isInside[chunk], isSmooth[chunk];
};

// Positions count from the whole pixel at or below the first cell, so that 32-bit floats keep
// their fraction even far out in a wide input. The count must not exceed a chunk.
void findPixels(const View& view, z64f u, z64f v, z32s count, Seen& seen) {
    constexpr z32f border = 0.5;
    const z64f column = view.column.at(u, v), row = view.row.at(u, v);
    const z64f firstX = std::floor(column), firstY = std::floor(row);
    const z32f x0 = z32f(column - firstX), xu = z32f(view.column.u), xh = z32f(view.column.h);
    const z32f y0 = z32f(row - firstY), yu = z32f(view.row.u), yh = z32f(view.row.h);
    const z32f left = z32f(-firstX), right = z32f(z64f(view.input->columns - 1) - firstX);
    const z32f top = z32f(-firstY), bottom = z32f(z64f(view.input->rows - 1) - firstY);
    const z32s stride = z32s(view.input->stride);
    for (z32s i = 0; i < count; ++i) {
        const z32f x = x0 + xu * z32f(i) + xh * seen.height[i], y = y0 + yu * z32f(i) + yh * seen.height[i];
        seen.isInside[i] =
            (x >= left - border) & (x <= right + border) & (y >= top - border) & (y <= bottom + border);
        // The first pixel is at most the last but one in each direction, so all four exist for
        // each cell, inside or not, and readPixels needs no test. With 100 columns a cell at 99.3
        // gets pixel 98 and x = 1.3, and its height is extrapolated. This needs two columns and
        // two rows at least.
        z32f insideX = x < right - 1 ? x : right - 1, insideY = y < bottom - 1 ? y : bottom - 1;
        insideX = insideX > left ? insideX : left;
        insideY = insideY > top ? insideY : top;
        const z32s pixelX = z32s(insideX - left), pixelY = z32s(insideY - top);
        seen.x[i] = x - (z32f(pixelX) + left);
        seen.y[i] = y - (z32f(pixelY) + top);
        seen.index[i] = pixelY * stride + pixelX;
    }
}

void readPixels(const z16s* heights, z64s stride, z32s count, Seen& seen) {
    for (z32s i = 0; i < count; ++i) {
        // Reads two neighbouring heights at once. On a little-endian machine the left one is in
        // the lower half, where interpolate expects it.
        std::memcpy(&seen.upper[i], heights + seen.index[i], sizeof(z32s));
        std::memcpy(&seen.lower[i], heights + seen.index[i] + stride, sizeof(z32s));
    }
}

// Smooth are cells whose four pixels belong to one surface, and whose height was about right.
void interpolate(const View& view, z32s count, Seen& seen) {
    constexpr z32f settled = 0.5; // pixels
    const z32f xh = z32f(view.column.h), yh = z32f(view.row.h);
    const z32f shift = std::max(std::abs(xh), std::abs(yh));
    const z32s steepest = view.input->steepest;
    for (z32s i = 0; i < count; ++i) {
        // Shifting up and down again spreads the sign of the lower half: 0x0005FFFE gives a = -2
        // and b = 5.
        const z32s a = z32s(z32u(seen.upper[i]) << 16) >> 16, b = seen.upper[i] >> 16;
        const z32s c = z32s(z32u(seen.lower[i]) << 16) >> 16, d = seen.lower[i] >> 16;
        const z32s lowAB = a < b ? a : b, lowCD = c < d ? c : d, low = lowAB < lowCD ? lowAB : lowCD;
        const z32s highAB = a > b ? a : b, highCD = c > d ? c : d, high = highAB > highCD ? highAB : highCD;
        const z32f x = seen.x[i], y = seen.y[i];
        // The surface is a + across * x + along * y + twist * x * y, and the slopes are its
        // derivatives at the cell.
        const z32f across = z32f(b - a), along = z32f(c - a), twist = z32f(d - c - b + a);
        const z32f slopeX = across + twist * y, slopeY = along + twist * x;
        const z32f height = z32f(a) + across * x + slopeY * y;
        const z32f tilt = slopeX * xh + slopeY * yh, about = seen.height[i];
        // One Newton step. With about = 100, a height of 110 at that pixel and a tilt of 0.2 it
        // gives (110 - 20) / 0.8 = 112.5. A sensor that isn't tilted has tilt 0 and takes the
        // height as it is.
        const z32f found = (height - tilt * about) / (1 - tilt);
        const z32f error = found > about ? found - about : about - found;
        // The lowest of the four tells whether one is missing. The error is turned into pixels,
        // because a guess too far off has picked the wrong four.
        const z32s isSmooth =
            (low > SensorPoints::missing) & (high - low < steepest) & (error * shift < settled);
        seen.isSmooth[i] = isSmooth & seen.isInside[i];
        // A cell that fails keeps its guess, from which findHeight starts.
        seen.height[i] = seen.isSmooth[i] ? found : about;
    }
}

// ---- rows

// Sums of all sensors for a row of the output. They are whole numbers.
struct Sums {
    // A z64f adds whole numbers exactly up to 2 to the 53rd, so the order of the sensors doesn't
    // change a sum.
    Buffer<z64f> heights, shares, intensities;

    zResult allocate(z64s columns) {
        TRY(heights.allocate(columns));
        TRY(shares.allocate(columns));
        return intensities.allocate(columns);
    }
    void clear() {
        for (Buffer<z64f>* sums : {&heights, &shares, &intensities}) std::fill(sums->begin(), sums->end(), 0);
    }
};

void addHeights(const View& view, z64s u, z64s v, z32s count, const Seen& seen, Sums& sums) {
    const z64f first = view.height.at(z64f(u), z64f(v)), perCell = view.height.u, perStep = view.height.h;
    z64f* const heights = sums.heights.data() + u;
    z64f* const shares = sums.shares.data() + u;
    const auto add = [&](auto shareAt) {
        for (z32s i = 0; i < count; ++i) {
            const z64f height = first + perCell * i + perStep * z64f(seen.height[i]);
            // Cells without a height take part with a share of 0 instead of a branch.
            const z64f share = seen.isSmooth[i] ? shareAt(i) : 0.0;
            // Rounded before it is weighted, halves away from 0, which keeps the sums whole.
            heights[i] += share * z64f(z32s(height < 0 ? height - 0.5 : height + 0.5));
            shares[i] += share;
        }
    };
    if (const z32s* const given = view.shares ? view.shares + u : nullptr)
        add([=](z32s i) { return z64f(given[i]); });
    else
        add([](z32s) { return 1.0; });
    if (!view.intensities) return;
    const z64s stride = view.input->stride;
    for (z32s i = 0; i < count; ++i) {
        if (!seen.isSmooth[i]) continue;
        // Taken from the nearest of the four pixels, not mixed: x = 0.7 and y = 0.2 give the right
        // one of the upper row.
        const z8u* const pixel = view.intensities + seen.index[i] + (seen.y[i] > 0.5F ? stride : 0);
        sums.intensities[u + i] += (view.shares ? view.shares[u + i] : 1) * pixel[seen.x[i] > 0.5F];
    }
}

// `about` has the heights of the row above, and gets those of this one. Beside what the sensor sees, the last
// height goes on.
void lookAtRow(const View& view, z64s v, z32f* about, Sums* sums) {
    Seen seen;
    z64s firstKnown = view.endColumn, lastKnown = -1;
    for (z64s u = view.firstColumn; u < view.endColumn; u += chunk) {
        const z32s count = z32s(std::min(chunk, view.endColumn - u));
        std::copy_n(about + u, count, seen.height);
        findPixels(view, z64f(u), z64f(v), count, seen);
        readPixels(view.heights, view.input->stride, count, seen);
        interpolate(view, count, seen);
        // The slower search is left for cells that the sensor covers but whose four pixels failed.
        // From here on isSmooth means that the cell has a height.
        for (z32s i = 0; i < count; ++i)
            if (seen.isInside[i] && !seen.isSmooth[i])
                seen.isSmooth[i] = findHeight(view, z64f(u + i), z64f(v), seen.height[i]);
        std::copy_n(seen.height, count, about + u);
        // Without sums the call only improves about.
        if (sums) addHeights(view, u, v, count, seen, *sums);

        const z32s* const end = seen.isSmooth + count;
        const z32s* const known = std::find(std::cbegin(seen.isSmooth), end, 1);
        if (known == end) continue;
        // Chunks go from left to right, so firstKnown stays with the first known cell while
        // lastKnown moves on.
        firstKnown = std::min(firstKnown, u + (known - seen.isSmooth));
        lastKnown = u + count - 1;
        while (!seen.isSmooth[lastKnown - u]) --lastKnown;
    }
    if (lastKnown < 0) return;
    // If 40 and 90 are the outermost known cells, those before 40 get the height of 40 and those
    // after 90 that of 90. Gaps in between keep their own guesses.
    std::fill(about + view.firstColumn, about + firstKnown, about[firstKnown]);
    std::fill(about + lastKnown, about + view.endColumn, about[lastKnown]);
}

void writeRow(const Sums& sums, z32s* heights, z8u* intensities, z64s columns, MeanRange& range) {
    for (z64s i = 0; i < columns; ++i) {
        // Without any share this is 0 / 0, a NaN, which the next line replaces by noMean.
        const z64f mean = sums.heights[i] / sums.shares[i];
        heights[i] = sums.shares[i] > 0 ? z32s(mean < 0 ? mean - 0.5 : mean + 0.5) : SampleSpreader::noMean;
    }
    for (z64s i = 0; i < columns; ++i)
        if (heights[i] != SampleSpreader::noMean) range.include({heights[i], heights[i], 1});
    if (!intensities) return;
    for (z64s i = 0; i < columns; ++i)
        intensities[i] = sums.shares[i] > 0 ? z8u(sums.intensities[i] / sums.shares[i] + 0.5) : 0;
}

}

// Has to be asked before lookUpMaps, which relies on these limits without testing them.
bool canLookUp(Items<StitchedSensor> sensors, const StitchGrid& grid) {
    constexpr z64f mostTilt = 0.15, leastPixel = 0.7; // cells
    for (const StitchedSensor& sensor : sensors) {
        const SensorPoints& input = sensor.input;
        if (!input.heights || input.columns < 2 || input.rows < 2) return false;
        // Seen holds pixel indices as z32s.
        if (input.stride * (input.firstRow + input.rows) > std::numeric_limits<z32s>::max()) return false;
        const RvoTransform3D& m = sensor.pose;
        // Written so that a NaN is refused too. With r22 = 1, r02 = r12 = 0.1 lean by 0.141 and
        // pass.
        if (!(m.r22 > 0) || std::hypot(m.r02, m.r12) > mostTilt * m.r22) return false;
        // A cell reads only four pixels, so much finer ones would go unused. On a grid of 0.1 an
        // input of 0.06 is refused, being below 0.07.
        if (input.scale.x < leastPixel * grid.scale.x || input.scale.y < leastPixel * grid.scale.y)
            return false;
    }
    return sensors.count <= mostSensors;
}

zResult lookUpMaps(RvoJobQueue* queue, Items<StitchedSensor> sensors, const StitchGrid& grid,
                   Map<z32s> heights, Map<z8u> intensities, MeanRange& range) {
    View views[mostSensors];
    for (z64s s = 0; s < sensors.count; ++s) views[s] = viewOf(sensors[s], grid);
    // Not more jobs than ranges has entries.
    const z64s jobs = std::clamp<z64s>(RvoJobQueue_ThreadCount(queue), 1, 32);
    // Rounded up: 130 rows make 3 blocks, the last of 2 rows.
    const z64s blocks = (grid.rows + blockRows - 1) / blockRows;
    MeanRange ranges[32];
    TRY(runInBands(queue, jobs, 0, blocks, [&](z64s begin, z64s end, z64s job) -> zResult {
        // Each job has its own buffers and writes its own rows and its own entry of ranges, so no
        // lock is needed.
        Sums sums;
        Buffer<z32f> about; // a row for each sensor
        TRY(sums.allocate(grid.columns));
        TRY(about.allocate(sensors.count * grid.columns));
        for (z64s block = begin; block < end; ++block) {
            const z64s first = block * blockRows, last = std::min(first + blockRows, grid.rows);
            for (z64s v = first; v < last; ++v) {
                sums.clear();
                for (z64s s = 0; s < sensors.count; ++s) {
                    const View& view = views[s];
                    if (v < view.firstRow || v >= view.endRow) continue;
                    z32f* const row = about.data() + s * grid.columns;
                    // Here the sensor has no row above in this block. The row is done twice: first
                    // from the mean height and without sums, to get good guesses, then for the
                    // result. A sensor that sees rows from 70 on starts at 70 and again at 128.
                    // Guesses carried over from another block would make the result depend on how
                    // blocks are shared out.
                    if (v == std::max(first, view.firstRow)) {
                        std::fill_n(row, grid.columns, view.meanHeight);
                        lookAtRow(view, v, row, nullptr);
                    }
                    lookAtRow(view, v, row, &sums);
                }
                // Rows that no sensor sees are written too, with noMean and an intensity of 0.
                writeRow(sums, heights.row(v), intensities ? intensities.row(v) : nullptr, grid.columns,
                         ranges[job]);
            }
        }
        return 1;
    }));
    range = {};
    for (const MeanRange& part : ranges) range.include(part);
    return 1;
}
