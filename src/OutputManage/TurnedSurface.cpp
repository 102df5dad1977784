// The pixels of the window become points of the turned frame, and a new grid is laid over these.
//
// Neighbouring points are joined by straight lines, in two passes. The first one joins the points of each old
// row and keeps where the lines cross the columns of the new grid. The second one joins the crossings of
// neighbouring old rows along each column. After a turn that makes the old rows run along the new columns,
// rows and columns change places. Where the surface lies above itself, the highest part is seen.
//
// Neighbours that are far apart lie at both ends of a flank that nobody has seen, or at an edge that hides
// what is behind it: they aren't joined. Where a surface ends, it goes on for half a pixel, as in the old
// map.
#include "OutputManage/TurnedSurface.x.h"

#include "DataManage/Smears.h"
#include "DataManage/Strays.h"
#include "Platform/Class.h"
#include "Utilities/Geometry/PointBox.h"

#include <cmath>
#include <utility>

namespace {

constexpr z32f nowhere = std::numeric_limits<z32f>::lowest();

// Half the way to the next point, on both sides of a surface. A new pixel right between two counts once.
constexpr z32f halfBefore = 0.51F, halfBehind = 0.49F;

// ---- points

class Points {
public:
    Points(const RvoSurfaceDataFrame& frame, const MapWindow& window, const RvoTransform3D& turned)
        : frame_(frame),
          window_(window),
          turned_(turned),
          heights_(mapOf<z32s>(frame.HeightMap)),
          mask_(mapOf<z16s>(frame.MaskMap)),
          neighbours_(neighboursIn(frame)),
          smears_(neighbours_, rigidInverse(turned)) {}

    z64s rows() const { return window_.height(); }
    z64s columns() const { return window_.width(); }
    // x is `nowhere` for pixels without data and for strays.
    void fillRow(z64s row, zPoint3d32f* points) const {
        constexpr zPoint3d32f none = {nowhere, nowhere, nowhere};
        const z64s y = window_.y0 + row;
        const z32s* heights = heights_.row(y);
        const z16s* mask = mask_.row(y);
        const zPoint3d64f scale = frame_.Scale, offset = frame_.Offset;
        const zPoint3d64f start = pointToInner(turned_, {offset.x, z64f(y) * scale.y + offset.y, offset.z}),
                          alongRow = vectorToInner(turned_, {scale.x, 0, 0}),
                          up = vectorToInner(turned_, {0, 0, scale.z});
        for (z64s x = window_.x0; x < window_.x1; ++x)
            points[x - window_.x0] =
                mask[x] ? toFloat(start + z64f(x) * alongRow + z64f(heights[x]) * up) : none;
        const z64s first = y * heights_.columns + window_.x0;
        forEachStray(neighbours_, y, window_.x0, window_.x1, [&](z64s i) { points[i - first] = none; });
    }
    // What smeared edges show in the air, between points that were seen.
    void leaveOutSmears(z64s row, zPoint3d32f* points) const {
        if (!smears_.canFind()) return;
        smears_.forEach(window_.y0 + row, window_.x0, window_.x1,
                        [&](z64s x) { points[x - window_.x0].x = nowhere; });
    }

private:
    static SensorPoints neighboursIn(const RvoSurfaceDataFrame& frame) {
        SensorPoints points;
        points.workingHeights = mapOf<z32s>(frame.HeightMap).data;
        points.mask = mapOf<z16s>(frame.MaskMap).data;
        points.columns = points.stride = mapOf<z32s>(frame.HeightMap).columns;
        points.rows = mapOf<z32s>(frame.HeightMap).rows;
        points.scale = frame.Scale;
        points.setSteepest(frame.Scale);
        return points;
    }

    const RvoSurfaceDataFrame& frame_;
    const MapWindow& window_;
    const RvoTransform3D& turned_;
    const Map<z32s> heights_;
    const Map<z16s> mask_;
    const SensorPoints neighbours_;
    const SmearFinder smears_;
};

zResult findBox(RVOElementSurfaceData* surface, const Points& points, PointBox& box) {
    Buffer<PointBox> boxes; // of the rows
    TRY(boxes.allocate(points.rows()));
    TRY(runInBands(surface->JobQueue, points.rows(), [&](z64s begin, z64s end) -> zResult {
        Buffer<zPoint3d32f> row;
        TRY(row.allocate(points.columns()));
        for (z64s y = begin; y < end; ++y) {
            boxes[y] = {};
            points.fillRow(y, row.data());
            for (const zPoint3d32f& p : row) {
                if (p.x != nowhere) boxes[y].include(toDouble(p));
            }
        }
        return 1;
    }));
    box = {};
    for (const PointBox& row : boxes) box += row;
    return 1;
}

// ---- the new grid

struct Axis {
    z64f origin = 0, pitch = 1;
    z64s size;
    z64s step; // from one pixel to the next in the map
    z32f gap;  // pixels between neighbouring points of a surface, at most; more is a flank

    z64f perPitch = 1 / pitch;

    z32f position(z64f length) const { return z32f((length - origin) * perPitch); }
    bool areJoined(z32f a, z32f b) const { return std::abs(a - b) < gap; }
    z32f farthest() const { return z32f(gap * pitch); } // of joined points, mm
};

struct Grid {
    zPoint3d64f offset, scale, range;
    Axis x, y;
};

zResult layGrid(RVOElementSurfaceData* surface, const RvoTransform3D& turned, PointBox box, Grid& grid) {
    constexpr z64f mostHeights = 65500, margin = 2; // steps, of 65535 in 16 bits; pixels
    const zPoint3d64f scale = surface->frame().Scale;
    if (!(box.low.z < box.high.z)) { // level: heights count from 0 if they can
        const z64f middle = std::abs(box.low.z) < mostHeights / 2 * scale.z ? 0 : box.low.z;
        box.low.z = middle - 10 * scale.z;
        box.high.z = middle + 10 * scale.z;
    }
    z64f columns = 16, rows = 16;
    if (box.low.x < box.high.x && box.low.y < box.high.y) {
        const auto room = [&](z64f alongX, z64f alongY, z64f pitch) { // for half a step past the last point
            return std::max(margin * pitch, pitch + std::hypot(alongX * scale.x, alongY * scale.y) / 2);
        };
        const zPoint3d64f around = {room(turned.r00, turned.r10, scale.x),
                                    room(turned.r01, turned.r11, scale.y), 0};
        box.low = box.low - around;
        box.high = box.high + around;
        columns = std::round((box.high.x - box.low.x) / scale.x);
        rows = std::round((box.high.y - box.low.y) / scale.y);
    } else { // a line, of which nothing is seen
        box.low.x = -8 * scale.x;
        box.low.y = -8 * scale.y;
    }
    if (!(columns >= 1 && rows >= 1 && columns * rows <= std::numeric_limits<z32s>::max()))
        return refuseInput(surface);

    const z64f height = box.high.z - box.low.z;
    grid.offset = {box.low.x, box.low.y, (box.low.z + box.high.z) / 2};
    grid.scale = {scale.x, scale.y, height / scale.z > mostHeights ? height / mostHeights : scale.z};
    grid.range = {box.high.x - box.low.x, box.high.y - box.low.y, 65535 * grid.scale.z};
    const auto gap = [&](zPoint3d64f axis, z64f pitch) {
        constexpr z64f steepest = 3, least = 2.5, slanting = 1.5; // lines of the grid cross old rows
        const z64f level = std::abs(axis.x) * scale.x + std::abs(axis.y) * scale.y,
                   rise = steepest * std::abs(axis.z) * std::max(scale.x, scale.y);
        return z32f(std::max(slanting * (level + rise) / pitch, least));
    };
    grid.x = {box.low.x, scale.x, z64s(columns), 1, gap(axisX(turned), scale.x)};
    grid.y = {box.low.y, scale.y, z64s(rows), z64s(columns), gap(axisY(turned), scale.y)};
    return 1;
}

// ---- lines

// Calls put(pixel, share) for the pixels between two points, with the share of the way from a to b.
template <class Put> [[gnu::always_inline]] inline void span(z32f a, z32f b, const Axis& axis, Put&& put) {
    const z32f low = std::min(a, b), high = std::max(a, b);
    if (!(low >= 0 && high > low && high + 0.5F < z32f(axis.size))) return;
    for (z32s pixel = z32s(std::ceil(low)); pixel <= z32s(high); ++pixel)
        put(pixel, (z32f(pixel) - a) / (b - a));
}

// Where the joined points of an old row cross a line of the new grid.
struct Crossing {
    z32f position; // along that line, in pixels; negative for none
    z32f height;
};

struct Crossings {
    Buffer<Crossing> crossings;
    Buffer<z8u> intensities; // when the frame has some
    z64s width = 0;          // lines of the grid
};

zResult crossLines(RVOElementSurfaceData* surface, const Points& points, const MapWindow& window,
                   const Grid& grid, bool isSwapped, Crossings& result) {
    const auto intensity = mapOf<z8u>(surface->frame().IntensityMap);
    const Axis &across = isSwapped ? grid.y : grid.x, &along = isSwapped ? grid.x : grid.y;
    const z32f farthestX = grid.x.farthest(), farthestY = grid.y.farthest(); // of joined points
    result.width = across.size;
    TRY(result.crossings.allocate(points.rows() * result.width));
    if (intensity) TRY(result.intensities.allocate(result.crossings.size()));
    return runInBands(surface->JobQueue, points.rows(), [&](z64s begin, z64s end) -> zResult {
        Buffer<zPoint3d32f> row;
        TRY(row.allocate(points.columns()));
        for (z64s y = begin; y < end; ++y) {
            Crossing* crossings = &result.crossings[y * result.width];
            std::fill_n(crossings, result.width, Crossing{-1, nowhere});
            z8u* greys = intensity ? &result.intensities[y * result.width] : nullptr;
            const z8u* grey = intensity ? intensity.row(window.y0 + y) + window.x0 : nullptr;
            points.fillRow(y, row.data());
            points.leaveOutSmears(y, row.data());
            const auto positionOf = [&](zPoint3d32f p) { return across.position(isSwapped ? p.y : p.x); };
            const auto draw = [&](zPoint3d32f a, zPoint3d32f b, z64s greyA, z64s greyB) {
                span(positionOf(a), positionOf(b), across, [&](z64s line, z32f share) {
                    const z32f height = z32f((between(a.z, b.z, share) - grid.offset.z) / grid.scale.z);
                    if (!(height > crossings[line].height)) return;
                    const z32f position = isSwapped ? between(a.x, b.x, share) : between(a.y, b.y, share);
                    crossings[line] = {along.position(position), height};
                    if (greys) greys[line] = z8u(between<z32f>(grey[greyA], grey[greyB], share));
                });
            };
            const auto extend = [&](z64s x, z64s inside, z32f half) {
                const zPoint3d64f p = toDouble(row[x]), step = p - toDouble(row[inside]);
                if (std::abs(step.z) < std::hypot(step.x, step.y))
                    draw(row[x], toFloat(p + half * step), x, x);
            };
            const auto isKnown = [&](z64s x) { return x < row.size() && row[x].x != nowhere; };
            bool goesOn = false; // from the last point to this one
            for (z64s x = 0; x < row.size(); ++x) {
                const bool cameHere = goesOn;
                goesOn = isKnown(x) && isKnown(x + 1) && std::abs(row[x + 1].x - row[x].x) < farthestX &&
                         std::abs(row[x + 1].y - row[x].y) < farthestY;
                if (goesOn && !cameHere) extend(x, x + 1, halfBefore);
                if (goesOn) draw(row[x], row[x + 1], x, x + 1);
                if (cameHere && !goesOn) extend(x, x - 1, halfBehind);
            }
        }
        return 1;
    });
}

// Each worker has lines of its own. It goes through the old rows for some of them at a time, so that what it
// reads and writes lies together.
zResult joinCrossings(RVOElementSurfaceData* surface, const Crossings& source, const Axis& across,
                      const Axis& along, z32f steepest, z16s* heights, z8u* texture) {
    constexpr z64s linesAtATime = 64;
    const z64s rows = source.crossings.size() / source.width;
    // From crossing i to b, which has the intensity of crossing `next`.
    const auto draw = [&](z64s line, z64s i, Crossing b, z64s next) {
        const Crossing a = source.crossings[i];
        span(a.position, b.position, along, [&](z64s pixel, z32f share) {
            const z16s height = outputHeight(roundInt32(between(a.height, b.height, share)));
            const z64s target = line * across.step + pixel * along.step;
            if (height <= heights[target]) return;
            heights[target] = height;
            if (texture)
                texture[target] =
                    z8u(roundInt32(between<z32f>(source.intensities[i], source.intensities[next], share)));
        });
    };
    const auto areJoined = [&](z64s i, z64s next) {
        const Crossing a = source.crossings[i], b = source.crossings[next];
        return a.position >= 0 && b.position >= 0 && along.areJoined(a.position, b.position);
    };
    const auto extend = [&](z64s line, z64s i, z64s inside, z32f half) {
        const Crossing last = source.crossings[i], before = source.crossings[inside];
        const z32f way = last.position - before.position, rise = last.height - before.height;
        if (std::abs(rise) < steepest * std::abs(way))
            draw(line, i, {last.position + half * way, last.height + half * rise}, i);
    };
    return runInBands(surface->JobQueue, source.width, [&](z64s begin, z64s end) -> zResult {
        for (z64s first = begin; first < end; first += linesAtATime) {
            bool goOn[linesAtATime] = {}; // from the last row to this one
            for (z64s y = 0; y < rows; ++y)
                for (z64s line = first; line < std::min(first + linesAtATime, end); ++line) {
                    const z64s i = y * source.width + line, next = i + source.width;
                    const bool goesOn = y + 1 < rows && areJoined(i, next);
                    const bool cameHere = std::exchange(goOn[line - first], goesOn);
                    if (goesOn && !cameHere) extend(line, i, next, halfBefore);
                    if (goesOn) draw(line, i, source.crossings[next], next);
                    if (cameHere && !goesOn) extend(line, i, i - source.width, halfBehind);
                }
        }
        return 1;
    });
}

// ---- spikes and holes of one pixel

// No further outside of its neighbours' range than the tolerance allows, else at its border.
z16s limited(z16s value, z16s a, z16s b, z32s tolerance) {
    const z16s low = std::min(a, b), high = std::max(a, b);
    return value > high + tolerance ? high : value < low - tolerance ? low : value;
}

// Along the columns, between neighbours that have been evened out along their rows. Missing heights count as
// very low ones: so they are filled, too, and single heights vanish.
zResult evenOut(RVOElementSurfaceData* surface, const Map<z16s>& map, z32s tolerance) {
    Buffer<z16s> rows;
    TRY(rows.allocate(map.count()));
    const Map<z16s> even = {rows.data(), map.rows, map.columns};
    TRY(runInBands(surface->JobQueue, map.rows, [&](z64s begin, z64s end) -> zResult {
        for (z64s y = begin; y < end; ++y) {
            const z16s* from = map.row(y);
            z16s* to = even.row(y);
            std::copy_n(from, map.columns, to);
            for (z64s x = 1; x + 1 < map.columns; ++x)
                to[x] = limited(from[x], from[x - 1], from[x + 1], tolerance);
        }
        return 1;
    }));
    return runInBands(surface->JobQueue, map.rows, [&](z64s begin, z64s end) -> zResult {
        for (z64s y = std::max<z64s>(begin, 1); y < std::min(end, map.rows - 1); ++y) {
            z16s* row = map.row(y);
            const z16s *above = even.row(y - 1), *below = even.row(y + 1);
            for (z64s x = 0; x < map.columns; ++x) row[x] = limited(row[x], above[x], below[x], tolerance);
        }
        return 1;
    });
}

}

zResult outputTurned(RVOElementSurfaceData* surface, const MapWindow& window, const RvoTransform3D& frame,
                     z32s slot) {
    const Points points(surface->frame(), window, frame);
    PointBox box;
    TRY(findBox(surface, points, box));
    if (box.isEmpty()) return zFailure_NoInput;
    Grid grid;
    TRY(layGrid(surface, frame, box, grid));

    const bool isSwapped =
        std::abs(frame.r00) + std::abs(frame.r11) < std::abs(frame.r01) + std::abs(frame.r10);
    Crossings crossings;
    TRY(crossLines(surface, points, window, grid, isSwapped, crossings));
    Owned<zArray2> output, texture;
    TRY(blankOutput(surface, output, grid.y.size, grid.x.size));
    if (surface->IntensityUsed && surface->frame().IntensityMap)
        TRY(makeMap<z8u>(texture, grid.y.size, grid.x.size));
    const auto heights = mapOf<z16s>(output);
    const Axis &across = isSwapped ? grid.y : grid.x, &along = isSwapped ? grid.x : grid.y;
    TRY(joinCrossings(surface, crossings, across, along, z32f(along.pitch / grid.scale.z), heights.data,
                      mapOf<z8u>(texture).data));
    TRY(evenOut(surface, heights, roundInt32((grid.scale.x + grid.scale.y) / grid.scale.z)));

    TRY(RVOElementSurfaceData_SetSurfaceOutputMap(surface, output.release(), slot));
    TRY(RVOElementSurfaceData_SetIntensityOutputMap(surface, texture.release(), slot));
    TRY(RVOElementSurfaceData_SetOutputOffset(surface, grid.offset, slot));
    TRY(RVOElementSurfaceData_SetOutputScale(surface, grid.scale, slot));
    return RVOElementSurfaceData_SetOutputRange(surface, grid.range, slot);
}
