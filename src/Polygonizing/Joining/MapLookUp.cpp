// A tilted sensor sees a cell at another pixel for each height of the surface. The cell above tells about how
// high it is; what is left of the error goes away with one step along the slope between the four pixels
// around.
//
// Rows are done in blocks of one size, so that the number of workers doesn't change the result.
#include "Polygonizing/Joining/MapLookUp.h"

#include "Platform/WideLoops.h"
#include "Utilities/Geometry/PointBox.h"

#include <bit>
#include <cstring>

namespace {

constexpr z64s blockRows = 64, chunk = 128;
constexpr z64f highest = 32768; // heights have 16 bits

// Linear in column and row of the output and the raw height.
struct Linear {
    z64f u = 0, v = 0, h = 0, constant = 0;
    z64f at(z64f column, z64f row) const { return u * column + v * row + constant; }
};

struct View {
    const SensorPoints* input = nullptr;
    const z16s* heights = nullptr; // of its first pixel
    const z8u* intensities = nullptr;
    const z32s* shares = nullptr;
    Linear column, row;                                            // of the pixel that sees a cell
    Linear height;                                                 // in the output
    z64s firstColumn = 0, endColumn = 0, firstRow = 0, endRow = 0; // of the output, that it may see
    z32f meanHeight = 0;
    z64f farthest = 0; // height in the output from 0
};

// Of some of the pixels.
z32f meanOf(const View& view) {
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
    view.height = {m.r20 * x.u + m.r21 * y.u, m.r20 * x.v + m.r21 * y.v, m.r20 * x.h + m.r21 * y.h + m.r22,
                   m.r20 * x.constant + m.r21 * y.constant + m.tz};
    x.constant -= z64f(input.firstColumn);
    y.constant -= z64f(input.firstRow);
    view.column = x;
    view.row = y;
    view.meanHeight = meanOf(view);

    PointBox seen;
    seen.include({{z64f(input.firstColumn - 1), z64f(input.firstRow - 1), -highest},
                  {z64f(input.firstColumn + input.columns), z64f(input.firstRow + input.rows), highest}},
                 m);
    view.farthest = std::max(std::abs(seen.low.z), std::abs(seen.high.z));
    const auto limit = [](z64f cell, z64s count) { return std::clamp<z64s>(clampToInt32(cell), 0, count); };
    view.firstColumn = limit(seen.low.x, grid.columns);
    view.endColumn = limit(seen.high.x + 2, grid.columns);
    view.firstRow = limit(seen.low.y, grid.rows);
    view.endRow = limit(seen.high.y + 2, grid.rows);
    return view;
}

// ---- cells beside gaps and jumps

struct Pixel {
    z64s x = 0, y = 0;
    z64f distance = 4; // squared; none lies that far away
};
struct Step {
    z64s x, y;
};

bool isInside(const View& view, z64s x, z64s y) {
    return x >= 0 && x < view.input->columns && y >= 0 && y < view.input->rows;
}
z32s heightOf(const View& view, z64s x, z64s y) { return view.heights[y * view.input->stride + x]; }
bool isMissing(const View& view, z64s x, z64s y) { return heightOf(view, x, y) == SensorPoints::missing; }

// The nearest valid one of `count` by `count` pixels, of which `before` lie left of the position and above
// it.
Pixel findNearest(const View& view, z64f x, z64f y, z64s before, z64s count) {
    const z64s left = z64s(std::floor(x)) - before, top = z64s(std::floor(y)) - before;
    const z64s right = std::min(left + count, view.input->columns),
               bottom = std::min(top + count, view.input->rows);
    Pixel nearest;
    for (z64s py = std::max<z64s>(top, 0); py < bottom; ++py)
        for (z64s px = std::max<z64s>(left, 0); px < right; ++px) {
            const z64f dx = x - z64f(px), dy = y - z64f(py), distance = dx * dx + dy * dy;
            if (distance < nearest.distance && !isMissing(view, px, py)) nearest = {px, py, distance};
        }
    return nearest;
}

// Single pixels are missing everywhere. A missing one belongs to a hole when three by three are missing with
// it.
bool isInHole(const View& view, Step pixel) {
    constexpr z64s reach = 2, across = 2 * reach + 1;
    if (view.input->columns < across || view.input->rows < across) return true;
    const z64s left = std::clamp<z64s>(pixel.x - reach, 0, view.input->columns - across),
               top = std::clamp<z64s>(pixel.y - reach, 0, view.input->rows - across);
    const auto threeIn = [&](z64s row) { // bit i: those from column i on
        z32u missing = 0;
        for (z64s i = 0; i < across; ++i) missing |= z32u(isMissing(view, left + i, top + row)) << i;
        return missing & missing >> 1 & missing >> 2;
    };
    const z32u three = threeIn(reach);
    if (!three) return false; // most end here
    const z32u above = threeIn(1), below = threeIn(3);
    return three & ((threeIn(0) & above) | (above & below) | (below & threeIn(4)));
}

Step nearestPixel(const View& view, z64f x, z64f y) {
    return {std::clamp<z64s>(z64s(std::floor(x + 0.5)), 0, view.input->columns - 1),
            std::clamp<z64s>(z64s(std::floor(y + 0.5)), 0, view.input->rows - 1)};
}
bool isInHole(const View& view, z64f u, z64f v, z64f height) {
    const Step pixel = nearestPixel(view, view.column.at(u, v) + view.column.h * height,
                                    view.row.at(u, v) + view.row.h * height);
    return isInHole(view, pixel);
}

// Where a surface or a hole ends between a pixel and the next one. Pixels tell it to half a pixel only, and
// cells that went with the nearest one would move a whole contour by as much. So the edge is followed to both
// sides, and a parabola through its steps tells where it really runs.
struct Edge {
    z64s length = 0;                // pixels that it was followed to each side
    z64f distance = 0.5, slope = 0; // from the pixel; and how that changes along the edge
};

bool isSame(z32s a, z32s b, z32s steepest) {
    constexpr z32s missing = SensorPoints::missing;
    return a == missing || b == missing ? a == b : std::abs(a - b) < steepest;
}

// From the last pixel before the edge to that beside it. False where the edge turns away or the map ends.
bool follow(const View& view, Step beside, Step across, z64s& depth, z32s& height) {
    constexpr z64s mostSteps = 2; // steeper edges are followed across
    const z64s start = depth;
    bool isKnown = false;
    const auto belongs = [&](z64s at) {
        const z64s x = beside.x + at * across.x, y = beside.y + at * across.y;
        isKnown = isInside(view, x, y);
        if (!isKnown || !isSame(heightOf(view, x, y), height, view.input->steepest)) return false;
        height = heightOf(view, x, y);
        return true;
    };
    if (belongs(depth)) {
        while (belongs(depth + 1))
            if (++depth > start + mostSteps) return false;
        return isKnown;
    }
    while (isKnown && depth > start - mostSteps)
        if (belongs(--depth)) return true;
    return false;
}

Edge findEdge(const View& view, Step pixel, Step across) {
    constexpr z64s farthest = 8;
    z64s depths[2 * farthest + 1] = {};
    Edge edge = {.length = farthest};
    for (const z64s side : {-1, 1}) {
        z64s depth = 0;
        z32s height = heightOf(view, pixel.x, pixel.y);
        for (z64s i = 1; i <= edge.length; ++i) {
            const z64s way = side * i;
            const Step beside = {pixel.x + way * std::abs(across.y), pixel.y + way * std::abs(across.x)};
            if (!follow(view, beside, across, depth, height)) edge.length = i - 1;
            depths[farthest + way] = depth;
        }
    }
    const z64s n = edge.length;
    z64s sum = 0, moment = 0, squares = 0;
    for (z64s i = -n; i <= n; ++i) {
        const z64s depth = depths[farthest + i];
        sum += depth * 3 * (3 * n * n + 3 * n - 1 - 5 * i * i);
        moment += depth * i;
        squares += i * i;
    }
    edge.distance += z64f(sum) / z64f((2 * n + 3) * (2 * n + 1) * (2 * n - 1));
    if (n > 0) edge.slope = z64f(moment) / z64f(squares);
    return edge;
}

// The pixel whose surface is seen at a position; `distance` is 4 when there is none.
Pixel findPixel(const View& view, z64f x, z64f y) {
    Step pixel = nearestPixel(view, x, y);
    const bool isHole = isMissing(view, pixel.x, pixel.y);
    if (isHole && !isInHole(view, pixel)) {
        const Pixel nearest = findNearest(view, x, y, 0, 2);
        return nearest.distance > 1 ? findNearest(view, x, y, 1, 4) : nearest;
    }
    const z64f dx = x - z64f(pixel.x), dy = y - z64f(pixel.y);
    const auto endsBefore = [&](Step next) {
        if (!isInside(view, next.x, next.y)) return false;
        if (!isHole && isMissing(view, next.x, next.y)) return isInHole(view, next);
        return !isSame(heightOf(view, pixel.x, pixel.y), heightOf(view, next.x, next.y),
                       view.input->steepest);
    };
    const Step acrossX = {dx < 0 ? -1 : 1, 0}, acrossY = {0, dy < 0 ? -1 : 1};
    const Step nextX = {pixel.x + acrossX.x, pixel.y}, nextY = {pixel.x, pixel.y + acrossY.y};
    const bool endsX = endsBefore(nextX), endsY = endsBefore(nextY);
    if (endsX || endsY) {
        const Edge edgeX = endsX ? findEdge(view, pixel, acrossX) : Edge{.length = -1};
        const Edge edgeY = endsY ? findEdge(view, pixel, acrossY) : Edge{.length = -1};
        const bool isX = edgeX.length != edgeY.length ? edgeX.length > edgeY.length
                                                      : std::abs(edgeX.slope) < std::abs(edgeY.slope);
        const bool isBeyond = isX ? std::abs(dx) > edgeX.distance + edgeX.slope * dy
                                  : std::abs(dy) > edgeY.distance + edgeY.slope * dx;
        if (isBeyond) pixel = endsX && (!endsY || std::abs(dx) > std::abs(dy)) ? nextX : nextY;
    }
    if (isMissing(view, pixel.x, pixel.y)) return {};
    const z64f restX = x - z64f(pixel.x), restY = y - z64f(pixel.y);
    return {pixel.x, pixel.y, restX * restX + restY * restY};
}

// The surface that the cell belongs to, continued to it. False when there is none, or none within a pixel.
bool findHeight(const View& view, z64f u, z64f v, z32f& height) {
    constexpr z64f farthest = 1.01, settled = 0.3; // pixels
    const SensorPoints& input = *view.input;
    const z64f column = view.column.at(u, v), row = view.row.at(u, v);
    const z64f shift = std::max(std::abs(view.column.h), std::abs(view.row.h));
    z64f guess = height;
    for (z32s i = 0; i < 5; ++i) {
        const z64f x = column + view.column.h * guess, y = row + view.row.h * guess;
        const Pixel nearest = findPixel(view, x, y);
        if (nearest.distance >= 4) return false;
        const z64s index = (input.firstRow + nearest.y) * input.stride + input.firstColumn + nearest.x;
        const zPoint3d32s point = {z32s(input.firstColumn + nearest.x), z32s(input.firstRow + nearest.y),
                                   input.heights[index]};
        const zPoint3d32s across = input.stepAcross(nearest.y, index, point);
        const zPoint3d32s along = input.stepAlong(nearest.y, index, point);
        const z64f slopeX = z64f(across.z) / across.x, slopeY = z64f(along.z) / along.y;
        const z64f dx = column - z64f(nearest.x), dy = row - z64f(nearest.y);
        const z64f tilt = slopeX * view.column.h + slopeY * view.row.h;
        const z64f found = (point.z + slopeX * dx + slopeY * dy) / (1 - tilt);
        const z64f error = shift * std::abs(found - guess);
        guess = found;
        if (!(error < settled)) continue;
        const z64f restX = dx + view.column.h * found, restY = dy + view.row.h * found;
        height = z32f(found);
        return restX * restX + restY * restY <= farthest * farthest;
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

struct Cell {
    z32f height;
    z32s isSmooth; // -1 when it would be, but for the nearest pixel, which is missing
};

// Between pixels a and b, and c and d of the row below. Smooth are cells whose four pixels belong to one
// surface, and whose height was about right.
[[gnu::always_inline]] inline Cell interpolate(z32s a, z32s b, z32s c, z32s d, z32f x, z32f y, z32f about,
                                               z32s isInside, z32f xh, z32f yh, z32f shift, z32s steepest) {
    constexpr z32f settled = 0.5; // pixels
    constexpr z32s missing = SensorPoints::missing;
    const z32s noA = a == missing, noB = b == missing, noC = c == missing, noD = d == missing;
    const z32s forA = b + c - d, forB = a + d - c, forC = a + d - b, forD = b + c - a;
    a = noA ? forA : a;
    b = noB ? forB : b;
    c = noC ? forC : c;
    d = noD ? forD : d;
    const z32s lowAB = a < b ? a : b, lowCD = c < d ? c : d, low = lowAB < lowCD ? lowAB : lowCD;
    const z32s highAB = a > b ? a : b, highCD = c > d ? c : d, high = highAB > highCD ? highAB : highCD;
    const z32f across = z32f(b - a), along = z32f(c - a), twist = z32f(d - c - b + a);
    const z32f slopeX = across + twist * y, slopeY = along + twist * x;
    const z32f height = z32f(a) + across * x + slopeY * y;
    const z32f tilt = slopeX * xh + slopeY * yh;
    const z32f part = 1 - tilt > 0.5F ? 1 - tilt : 0.5F; // less only at jumps
    const z32f error = (height - about) / part;
    const z32s noUpper = x < 0.5F ? noA : noB, noLower = x < 0.5F ? noC : noD;
    const z32s noNearest = y < 0.5F ? noUpper : noLower;
    const z32s isSmooth = isInside & (noA + noB + noC + noD < 2) & (high - low < steepest) &
                          (std::abs(error) * shift < settled);
    return {isSmooth ? about + error : about, isSmooth - 2 * (isSmooth & noNearest)};
}

// The usual case: each cell sees the pixel after that of the cell before it. Gives the number of cells that
// aren't smooth, or -1 when the pixels don't follow each other.
template <bool keepsPlaces>
WIDEST_LOOPS z32s lookAlong(const View& view, z64f u, z64f v, z32s count, const z32f* given, Seen& seen) {
    constexpr z32f border = 1.0F / 1024; // closer to the next pixel, rounding decides which one it is
    const z64f column = view.column.at(u, v), row = view.row.at(u, v);
    const z64f firstX = std::floor(column), firstY = std::floor(row);
    const z32f xu = z32f(view.column.u), xh = z32f(view.column.h), x0 = z32f(column - firstX);
    const z32f yu = z32f(view.row.u), yh = z32f(view.row.h), y0 = z32f(row - firstY);
    const z32s left = z32s(std::floor(x0 + xh * given[0])), top = z32s(std::floor(y0 + yh * given[0]));
    const z64s pixelX = z64s(firstX) + left, pixelY = z64s(firstY) + top;
    if (pixelX < 0 || pixelX + count >= view.input->columns || pixelY < 0 || pixelY + 1 >= view.input->rows)
        return -1;

    const z32f shift = std::max(std::abs(xh), std::abs(yh));
    const z32s steepest = view.input->steepest;
    const z16s* const upper = view.heights + pixelY * view.input->stride + pixelX;
    const z16s* const lower = upper + view.input->stride;
    [[maybe_unused]] const z32s first = z32s(upper - view.heights);
    z32s farthest = 0, smooth = 0;
    for (z32s i = 0; i < count; ++i) {
        const z32f about = given[i];
        const z32f x = x0 + xu * z32f(i) + xh * about - z32f(left + i);
        const z32f y = y0 + yu * z32f(i) + yh * about - z32f(top);
        // Of floats that aren't negative, the larger one has the larger bits.
        const z32s offX = std::bit_cast<z32s>(std::abs(x - 0.5F)),
                   offY = std::bit_cast<z32s>(std::abs(y - 0.5F));
        const z32s off = offX > offY ? offX : offY;
        farthest = off > farthest ? off : farthest;
        const Cell cell = interpolate(upper[i], upper[i + 1], lower[i], lower[i + 1], x, y, about, 1, xh, yh,
                                      shift, steepest);
        seen.height[i] = cell.height;
        seen.isSmooth[i] = cell.isSmooth;
        smooth += cell.isSmooth;
        if constexpr (keepsPlaces) {
            seen.x[i] = x;
            seen.y[i] = y;
            seen.index[i] = first + i;
        }
    }
    return std::bit_cast<z32f>(farthest) > 0.5F - border ? -1 : count - smooth;
}

WIDEST_LOOPS void findPixels(const View& view, z64f u, z64f v, z32s count, Seen& seen) {
    constexpr z32f border = 0.5; // pixels: half of one stands beyond its middle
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
        std::memcpy(&seen.upper[i], heights + seen.index[i], sizeof(z32s));
        std::memcpy(&seen.lower[i], heights + seen.index[i] + stride, sizeof(z32s));
    }
}

// Returns how many cells that the sensor may see aren't smooth.
WIDEST_LOOPS z32s interpolateAll(const View& view, z32s count, Seen& seen) {
    const z32f xh = z32f(view.column.h), yh = z32f(view.row.h);
    const z32f shift = std::max(std::abs(xh), std::abs(yh));
    const z32s steepest = view.input->steepest;
    z32s open = 0;
    for (z32s i = 0; i < count; ++i) {
        const z32s upper = seen.upper[i], lower = seen.lower[i];
        const Cell cell = interpolate(z32s(z32u(upper) << 16) >> 16, upper >> 16,
                                      z32s(z32u(lower) << 16) >> 16, lower >> 16, seen.x[i], seen.y[i],
                                      seen.height[i], seen.isInside[i], xh, yh, shift, steepest);
        seen.height[i] = cell.height;
        seen.isSmooth[i] = cell.isSmooth;
        open += seen.isInside[i] - cell.isSmooth;
    }
    return open;
}

// A leaning sensor sees walls. Where the row above has the height of one, it leads nowhere, but that of the
// cell beside this one may.
bool findFromBeside(const View& view, z64f u, z64f v, z32f beside, z32f& height) {
    constexpr z32f other = 0.5; // pixels
    const z32f shift = z32f(std::max(std::abs(view.column.h), std::abs(view.row.h)));
    if (shift * std::abs(beside - height) < other || !findHeight(view, u, v, beside)) return false;
    height = beside;
    return true;
}

// One by one those that aren't smooth. `about` has the heights of this row before the first cell, and those
// of the row above after the last one.
void findOpen(const View& view, z64s u, z64s v, z32s count, const z32f* about, Seen& seen) {
    const auto heightAt = [&](z32s i) {
        return i >= 0 && i < count ? seen.height[i]
                                   : about[std::clamp(u + i, view.firstColumn, view.endColumn - 1)];
    };
    const auto isOpen = [&](z32s i) { return seen.isInside[i] > seen.isSmooth[i]; };
    constexpr z32s group = 16;
    z32s lost = 0;
    for (z32s first = 0; first < count; first += group) {
        const z32s end = std::min(first + group, count);
        z32s anyOpen = 0; // all at once: most groups have no open cell
        for (z32s i = first; i < end; ++i) anyOpen |= isOpen(i);
        for (z32s i = first; anyOpen && i < end; ++i) {
            if (!isOpen(i)) continue;
            const z64f x = z64f(u + i), y = z64f(v);
            seen.isSmooth[i] = (seen.isSmooth[i] < 0 && !isInHole(view, x, y, seen.height[i])) ||
                               findHeight(view, x, y, seen.height[i]) ||
                               findFromBeside(view, x, y, heightAt(i - 1), seen.height[i]);
            lost += !seen.isSmooth[i];
        }
    }
    for (z32s i = count - 1; lost > 0 && i >= 0; --i)
        if (isOpen(i))
            seen.isSmooth[i] = findFromBeside(view, z64f(u + i), z64f(v), heightAt(i + 1), seen.height[i]);
}

// ---- rows

// Sums of all sensors for a row of the output. They are whole numbers: z32s will do for a few heights that
// count alike.
template <class Sum> struct Sums {
    Buffer<Sum> heights, shares, intensities;

    zResult allocate(z64s columns) {
        TRY(heights.allocate(columns));
        TRY(shares.allocate(columns));
        return intensities.allocate(columns);
    }
    void clear() {
        for (Buffer<Sum>* sums : {&heights, &shares, &intensities})
            std::fill(sums->begin(), sums->end(), Sum(0));
    }
};

template <class Sum>
WIDEST_LOOPS void addHeights(const View& view, z64s u, z64s v, z32s count, const Seen& seen,
                             Sums<Sum>& sums) {
    const z64f first = view.height.at(z64f(u), z64f(v));
    const z64f whole = std::floor(first);
    const z32f rest = z32f(first - whole), perCell = z32f(view.height.u), perStep = z32f(view.height.h);
    const z32s base = z32s(whole);
    Sum* const heights = sums.heights.data() + u;
    Sum* const shares = sums.shares.data() + u;
    const auto add = [&](auto shareAt) {
        for (z32s i = 0; i < count; ++i) {
            const z32f height = rest + perCell * z32f(i) + perStep * seen.height[i];
            const z32s share = shareAt(i) * seen.isSmooth[i];
            heights[i] += Sum(share) * Sum(base + z32s(height + std::copysign(0.5F, height)));
            shares[i] += Sum(share);
        }
    };
    if (const z32s* const given = view.shares ? view.shares + u : nullptr)
        add([=](z32s i) { return given[i]; });
    else
        add([](z32s) { return 1; });
    if (!view.intensities) return;
    for (z32s i = 0; i < count; ++i) {
        if (!seen.isSmooth[i]) continue;
        const z8u* const pixel =
            view.intensities + seen.index[i] + (seen.y[i] > 0.5F ? view.input->stride : 0);
        sums.intensities[u + i] += Sum((view.shares ? view.shares[u + i] : 1) * pixel[seen.x[i] > 0.5F]);
    }
}

// `about` has the heights of the row above, and gets those of this one. Beside what the sensor sees, the last
// height goes on.
template <class Sum> void lookAtRow(const View& view, z64s v, z32f* about, Sums<Sum>* sums) {
    Seen seen;
    z64s firstKnown = view.endColumn, lastKnown = -1;
    for (z64s u = view.firstColumn; u < view.endColumn; u += chunk) {
        const z32s count = z32s(std::min(chunk, view.endColumn - u));
        const auto look = view.intensities ? lookAlong<true> : lookAlong<false>;
        z32s open = look(view, z64f(u), z64f(v), count, about + u, seen);
        if (open >= 0) {
            if (open > 0) std::fill_n(seen.isInside, count, 1);
        } else {
            std::copy_n(about + u, count, seen.height);
            findPixels(view, z64f(u), z64f(v), count, seen);
            readPixels(view.heights, view.input->stride, count, seen);
            open = interpolateAll(view, count, seen);
        }
        if (open > 0) findOpen(view, u, v, count, about, seen);
        std::copy_n(seen.height, count, about + u);
        if (sums) addHeights(view, u, v, count, seen, *sums);

        const z32s* const end = seen.isSmooth + count;
        const z32s* const known = std::find(std::cbegin(seen.isSmooth), end, 1);
        if (known == end) continue;
        firstKnown = std::min(firstKnown, u + (known - seen.isSmooth));
        lastKnown = u + count - 1;
        while (!seen.isSmooth[lastKnown - u]) --lastKnown;
    }
    if (lastKnown < 0) return;
    std::fill(about + view.firstColumn, about + firstKnown, about[firstKnown]);
    std::fill(about + lastKnown, about + view.endColumn, about[lastKnown]);
}

template <class Sum>
WIDEST_LOOPS void writeRow(const Sums<Sum>& sums, z32s* heights, z8u* intensities, z64s columns,
                           MeanRange& range) {
    constexpr z32s noMean = SampleSpreader::noMean;
    const Sum *const sumOf = sums.heights.data(), *const shareOf = sums.shares.data();
    z32s low = std::numeric_limits<z32s>::max(), high = noMean, count = 0;
    for (z64s i = 0; i < columns; ++i) { // without branches, so that it is vectorised
        const z64f share = z64f(shareOf[i]), mean = z64f(sumOf[i]) / (share > 1 ? share : 1);
        const z32s isKnown = share > 0;
        const z32s height = z32s(mean + std::copysign(0.5, mean)) * isKnown + noMean * (1 - isKnown);
        const z32s known = z32s(z32u(height) - z32u(1 - isKnown)); // below the lowest number is the highest
        heights[i] = height;
        low = known < low ? known : low;
        high = height > high ? height : high;
        count += isKnown;
    }
    range.include({low, high, count});
    if (!intensities) return;
    for (z64s i = 0; i < columns; ++i)
        intensities[i] = sums.shares[i] > 0 ? z8u(sums.intensities[i] / sums.shares[i]) : 0;
}

struct Output {
    Map<z32s> heights;
    Map<z8u> intensities;
};

// Rows `first` to `last` - 1. `about` is work space: a row for each sensor.
template <class Sum>
void lookAtBlock(Items<View> views, z64s first, z64s last, const Output& output, Buffer<z32f>& about,
                 Sums<Sum>& sums, MeanRange& range) {
    const z64s columns = output.heights.columns;
    for (z64s v = first; v < last; ++v) {
        sums.clear();
        for (z64s s = 0; s < views.count; ++s) {
            const View& view = views[s];
            if (v < view.firstRow || v >= view.endRow) continue;
            z32f* const row = about.data() + s * columns;
            if (v == std::max(first, view.firstRow)) {
                std::fill_n(row, columns, view.meanHeight);
                lookAtRow<Sum>(view, v, row, nullptr);
            }
            lookAtRow(view, v, row, &sums);
        }
        writeRow(sums, output.heights.row(v), output.intensities ? output.intensities.row(v) : nullptr,
                 columns, range);
    }
}

template <class Sum>
zResult lookAtAll(RvoJobQueue* queue, Items<View> views, const Output& output, MeanRange& range) {
    constexpr z64s mostJobs = 32;
    const z64s jobs = std::clamp<z64s>(RvoJobQueue_ThreadCount(queue), 1, mostJobs);
    const z64s rows = output.heights.rows, columns = output.heights.columns;
    MeanRange ranges[mostJobs];
    TRY(runInBands(queue, jobs, 0, (rows + blockRows - 1) / blockRows,
                   [&](z64s begin, z64s end, z64s job) -> zResult {
                       Sums<Sum> sums;
                       Buffer<z32f> about;
                       TRY(sums.allocate(columns));
                       TRY(about.allocate(views.count * columns));
                       for (z64s block = begin; block < end; ++block)
                           lookAtBlock(views, block * blockRows, std::min((block + 1) * blockRows, rows),
                                       output, about, sums, ranges[job]);
                       return 1;
                   }));
    range = {};
    for (const MeanRange& part : ranges) range.include(part);
    return 1;
}

}

bool canLookUp(Items<StitchedSensor> sensors, const StitchGrid& grid) {
    constexpr z64f mostTilt = 0.15, leastPixel = 0.7; // cells
    constexpr z64f farthest = 1 << 20;                // pixels: positions are exact in 32 bits up to there
    for (const StitchedSensor& sensor : sensors) {
        const SensorPoints& input = sensor.input;
        if (!input.heights || sensor.heightCorrection || input.columns < 2 || input.rows < 2) return false;
        if (z64f(input.stride) > farthest || z64f(input.firstRow + input.rows) > farthest) return false;
        if (input.stride * (input.firstRow + input.rows) > std::numeric_limits<z32s>::max()) return false;
        const RvoTransform3D& m = sensor.pose;
        const z64f pixel = std::min(input.scale.x, input.scale.y), tilt = std::hypot(m.r02, m.r12);
        if (!(m.r22 > 0 && tilt <= mostTilt * m.r22) || !(tilt * highest * input.scale.z < farthest * pixel))
            return false;
        if (input.scale.x < leastPixel * grid.scale.x || input.scale.y < leastPixel * grid.scale.y)
            return false;
    }
    return sensors.count <= mostSensors;
}

zResult lookUpMaps(RvoJobQueue* queue, Items<StitchedSensor> sensors, const StitchGrid& grid,
                   Map<z32s> heights, Map<z8u> intensities, MeanRange& range) {
    View views[mostSensors];
    z64f farthest = 0;
    bool isShared = false;
    for (z64s s = 0; s < sensors.count; ++s) {
        views[s] = viewOf(sensors[s], grid);
        farthest += views[s].farthest;
        isShared = isShared || views[s].shares;
    }
    const Items<View> all = {views, sensors.count};
    const bool isSmall = !isShared && farthest < std::numeric_limits<z32s>::max();
    return isSmall ? lookAtAll<z32s>(queue, all, {heights, intensities}, range)
                   : lookAtAll<z64f>(queue, all, {heights, intensities}, range);
}
