// Fits planes to segments and decides which pixels belong to them.
//
// A plane rests on pixels near it only: some rounds of fitting narrow the limit. In the end a segment gets
// back what lies within five deviations, without another fit.
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "SurfaceGeometry/MainPlane.h"
#include "SurfaceGeometry/Planes/RvoSegmentPlanes.x.h"
#include "Utilities/Geometry/RvoGeomMath.h"
#include "Utilities/Geometry/Vector.h"

namespace {

struct Deviations {
    z64s pixels, squares;

    Deviations& operator+=(const Deviations& other) {
        pixels += other.pixels;
        squares += other.squares;
        return *this;
    }
};

// The heights of a plane along a row of the map.
struct PlaneRow {
    PlaneRow(const FittedPlane& plane, z64s y) : start(plane.at(0, z64f(y))), slope(plane.slopeX) {}
    // Rounded to the nearest step: heights are whole steps. Cut off, those a step beyond a limit would count
    // on the side that a plane leans to, and pull it further there.
    z32s above(z32s x, z32s height) const {
        const z64f distance = height - (start + slope * x);
        return clampToInt32(distance + (distance > 0 ? 0.5 : -0.5));
    }

    z64f start, slope;
};

// Calls work(segment, y, begin, end, job) for each stretch of a row that has the labels of one segment.
template <class Work> zResult visitSegments(const SegmentRun& run, z64s jobs, Work&& work) {
    const z64s columns = run.labels.columns;
    return runInBands(run.queue, jobs, 0, run.labels.rows, [&](z64s first, z64s last, z64s job) -> zResult {
        for (z64s y = first; y < last; ++y) {
            const z16s* const labels = run.labels.row(y);
            for (z64s begin = 0, end; begin < columns; begin = end) {
                const z32s owner = std::abs(labels[begin]);
                for (end = begin + 1; end < columns && std::abs(labels[end]) == owner;) ++end;
                if (owner < run.segments.size() && run.segments[owner].valid)
                    work(z16s(owner), y, begin, end, job);
            }
        }
        return 1;
    });
}

// Adds up work(segment, y, begin, end) for each segment. Totals of whole numbers are the same for any number
// of workers.
template <class Total, class Work>
zResult sumSegments(const SegmentRun& run, Buffer<Total>& totals, Work&& work) {
    const z64s count = run.segments.size(), jobs = std::max<z64s>(RvoJobQueue_ThreadCount(run.queue), 1);
    Buffer<Total> parts;
    TRY(parts.allocate(jobs * count));
    TRY(totals.allocate(count));
    TRY(visitSegments(run, jobs, [&](z16s segment, z64s y, z64s begin, z64s end, z64s job) {
        parts[job * count + segment] += work(segment, y, begin, end);
    }));
    for (z64s i = 0; i < parts.size(); ++i) totals[i % count] += parts[i];
    return 1;
}

// Of the pixels that belong to a segment, not of those that it has rejected.
PixelSums sumsOf(const SegmentRun& run, z64s y, z64s begin, z64s end) {
    const z16s* const labels = run.labels.row(y);
    const z32s* const heights = run.heights.row(y);
    z32s count = 0;
    z64s x = 0, xx = 0, z = 0, xz = 0;
    for (z32s i = z32s(begin); i < end; ++i) {
        const z32s in = labels[i] > 0 ? -1 : 0, column = i & in, height = heights[i] & in;
        count -= in;
        x += column;
        xx += z64s(column) * i;
        z += height;
        xz += z64s(height) * i;
    }
    const z64u n = z64u(count), row = z64u(y);
    return {n, z64u(x), row * n, z64u(z), z64u(xx), row * z64u(x), row * row * n, z64u(xz), row * z64u(z)};
}

zResult sumPixels(const SegmentRun& run, Buffer<PixelSums>& sums) {
    return sumSegments(run, sums,
                       [&](z16s, z64s y, z64s begin, z64s end) { return sumsOf(run, y, begin, end); });
}

// The ellipse with the moments of the pixels.
void describeShape(const SegmentRun& run, const PixelSums& pixels, Segment& segment) {
    const zPoint3d64f& scale = run.scale;
    const PlaneSums sums = pixels.toPlaneSums();
    const z64f n = sums.count, meanX = sums.x / n, meanY = sums.y / n;
    const z64f x = (sums.xx / n - meanX * meanX) * scale.x * scale.x;
    const z64f y = (sums.yy / n - meanY * meanY) * scale.y * scale.y;
    const z64f xy = (sums.xy / n - meanX * meanY) * scale.x * scale.y;
    const z64f root = std::hypot(x - y, 2 * xy); // the squares of the half axes are 2 (x + y +- root)
    segment.majorAxis = std::sqrt(8 * (x + y + root));
    segment.minorAxis = std::sqrt(8 * std::max(x + y - root, 0.0));
    const z64f angle = RvoGeomMath_Atan2InDeg(2 * xy, x - y) / 2;
    segment.angle = angle < 0 && angle + 180 < 180 ? angle + 180 : std::max(angle, 0.0);
}

// Long narrow segments are edges between planes, unless the map is narrow itself or they lie along its axes.
bool isEdge(const SegmentRun& run, const Segment& segment) {
    constexpr z64f narrowest = 12, slimmest = 0.04; // pixels, and of the length
    const zPoint3d64f& scale = run.scale;
    const z64f mapWidth = std::min(z64f(run.labels.columns) * scale.x, z64f(run.labels.rows) * scale.y);
    const PixelSums& sums = segment.sums;
    if (segment.minorAxis > mapWidth / 2 || sums.count * sums.xy == sums.x * sums.y) return false;
    return segment.minorAxis <= narrowest * std::min(scale.x, scale.y) ||
           segment.minorAxis <= slimmest * segment.majorAxis;
}

// The planes are closer to each other than the noise, everywhere in the smaller segment. Others may have
// joined that since its plane was fitted.
bool liesIn(const Segment& small, const Segment& large) {
    const PlaneSums sums = small.sums.toPlaneSums();
    const z64f slopeX = small.plane.slopeX - large.plane.slopeX,
               slopeY = small.plane.slopeY - large.plane.slopeY;
    const zPoint64f centre = {sums.x / sums.count, sums.y / sums.count};
    const z64f distance = small.plane.at(centre.x, centre.y) - large.plane.at(centre.x, centre.y);
    const z64f square = slopeX * slopeX * (sums.xx / sums.count - centre.x * centre.x) +
                        slopeY * slopeY * (sums.yy / sums.count - centre.y * centre.y) +
                        2 * slopeX * slopeY * (sums.xy / sums.count - centre.x * centre.y);
    const z64f noise = std::max(std::min(small.deviation, large.deviation), 1.0);
    return distance * distance + square < noise * noise;
}

zPoint3d64f positionOf(const SegmentRun& run, const zPoint3d64f& pixel) { // mm
    return run.offset + zPoint3d64f{pixel.x * run.scale.x, pixel.y * run.scale.y, pixel.z * run.scale.z};
}

void fitPlanes(SegmentRun& run) {
    for (Segment& segment : run.segments) {
        const zPoint3d64f& scale = run.scale;
        FittedPlane& plane = segment.plane;
        segment.valid = segment.valid && z64s(segment.sums.count) > run.fewestInside() &&
                        segment.sums.toPlaneSums().solve({}, &plane);
        if (!segment.valid) continue;
        segment.normal =
            normalized({-plane.slopeX * scale.z / scale.x, -plane.slopeY * scale.z / scale.y, 1});
        segment.centre = positionOf(run, plane.centre);
    }
}

// Finds how far the pixels lie from their planes. Segments that are much rougher than the others are no
// planes.
zResult measureDeviations(SegmentRun& run) {
    constexpr z32s farthest = 1 << 18; // 2^27 pixels don't overflow
    constexpr z64f roughest = 5;       // times the deviation of all
    Buffer<Deviations> found;
    TRY(sumSegments(run, found, [&](z16s segment, z64s y, z64s begin, z64s end) {
        Deviations total = {};
        const PlaneRow plane(run.segments[segment].plane, y);
        const z16s* const labels = run.labels.row(y);
        const z32s* const heights = run.heights.row(y);
        for (z32s x = z32s(begin); x < end; ++x) {
            const z32s in = labels[x] > 0 ? -1 : 0;
            const z64s deviation = clampAround0(plane.above(x, heights[x]), farthest) & in;
            total.pixels -= in;
            total.squares += deviation * deviation;
        }
        return total;
    }));
    Deviations all = {};
    const auto deviationOf = [](const Deviations& d) { return std::sqrt(z64f(d.squares) / z64f(d.pixels)); };
    for (Segment& segment : run.segments) {
        const Deviations& own = found[&segment - run.segments.data()];
        segment.valid = segment.valid && own.pixels > run.fewestInside();
        if (!segment.valid) continue;
        all += own;
        segment.pixels = own.pixels;
        segment.deviation = deviationOf(own);
    }
    if (!all.pixels) return 1;
    const z64f common = deviationOf(all);
    for (Segment& segment : run.segments) {
        segment.valid = segment.valid && segment.deviation < std::max(roughest * common, 1.0);
        segment.limit = clampToInt32((segment.deviation + common) / 2 * run.outlierRate);
    }
    return 1;
}

struct Box {
    z64s x0, y0, x1, y1; // empty when x1 is 0

    Box& operator+=(const Box& other) {
        if (!x1) return *this = other;
        if (other.x1)
            *this = {std::min(x0, other.x0), std::min(y0, other.y0), std::max(x1, other.x1),
                     std::max(y1, other.y1)};
        return *this;
    }
};

// A segment that is much rougher than its heights are noisy may hold two planes. It starts from the larger
// one.
zResult findMainPlanes(SegmentRun& run) {
    constexpr z64f rough = 2, sharp = 3; // times the noise
    constexpr z64f deviations = 3.5;     // a step of ten lies outside
    const auto isRough = [&](const Segment& s) { return s.valid && s.deviation > rough * run.noise; };
    if (std::none_of(run.segments.begin(), run.segments.end(), isRough)) return 1;
    Buffer<Box> boxes;
    TRY(sumSegments(run, boxes, [](z16s, z64s y, z64s begin, z64s end) {
        return Box{begin, y, end, y + 1};
    }));
    const auto findPlane = [&](z64s number) -> zResult {
        Segment& segment = run.segments[number];
        if (!isRough(segment)) return 1;
        const Box& box = boxes[number];
        const z64s width = box.x1 - box.x0;
        const auto pointAt = [&](z64s place, zPoint3d64f* point) {
            const z64s x = box.x0 + place % width, y = box.y0 + place / width;
            *point = {z64f(x), z64f(y), z64f(run.heights.at(y, x))};
            return run.labels.at(y, x) == number;
        };
        MainPlane main;
        bool found = false;
        TRY(findMainPlane(width * (box.y1 - box.y0), pointAt, &main, found));
        if (!found || main.deviation > sharp * run.noise) return 1; // bent, it is one plane nevertheless
        segment.plane = main.plane;
        segment.limit = clampToInt32(deviations * std::max(main.deviation, 1.0));
        return 1;
    };
    return runInBands(run.queue, run.segments.size(), 1, run.segments.size(),
                      [&](z64s begin, z64s end) -> zResult {
                          for (z64s number = begin; number < end; ++number) TRY(findPlane(number));
                          return 1;
                      });
}

// Segments lose what lies beyond their limit, and get back what lies well within it.
zResult exchangePixels(SegmentRun& run) {
    constexpr z64f wellWithin = 0.6; // of the limit; between the two, pixels stay as they are
    Buffer<PixelSums> sums;
    TRY(sumSegments(run, sums, [&](z16s number, z64s y, z64s begin, z64s end) {
        const Segment& segment = run.segments[number];
        const PlaneRow plane(segment.plane, y);
        const z32s loses = segment.limit, regains = z32s(std::ceil(wellWithin * segment.limit)) - 1;
        z16s* const labels = run.labels.row(y);
        const z32s* const heights = run.heights.row(y);
        for (z32s x = z32s(begin); x < end; ++x) {
            const bool belongs = std::abs(plane.above(x, heights[x])) <= (labels[x] > 0 ? loses : regains);
            labels[x] = belongs ? number : z16s(-number);
        }
        return sumsOf(run, y, begin, end);
    }));
    for (Segment& segment : run.segments) segment.sums = sums[&segment - run.segments.data()];
    return 1;
}

zResult restorePixels(SegmentRun& run) {
    for (Segment& segment : run.segments) {
        segment.limit = std::max(clampToInt32(5 * segment.deviation + 1), 2); // rounding may miss a step
        if (run.tolerance > run.scale.z)
            segment.limit =
                std::max(segment.limit,
                         clampToInt32((run.tolerance + std::min(run.scale.x, run.scale.y)) / run.scale.z));
    }
    const z64s jobs = RvoJobQueue_ThreadCount(run.queue);
    return visitSegments(run, jobs, [&](z16s number, z64s y, z64s begin, z64s end, z64s) {
        const z32s limit = run.segments[number].limit;
        const PlaneRow plane(run.segments[number].plane, y);
        z16s* const labels = run.labels.row(y);
        const z32s* const heights = run.heights.row(y);
        for (z32s x = z32s(begin); x < end; ++x)
            labels[x] = std::abs(plane.above(x, heights[x])) < limit ? number : labels[x];
    });
}

// ---- the whole surface

// Lets segments spread into the pixels beside them. Over a step the smoothed normals show a narrow slope:
// such segments only keep what no plane beside them takes. Faces that aren't much wider lie in their planes.
zResult grow(SegmentRun& run) {
    constexpr z64f rough = 1.5; // times the noise
    const z64s columns = run.labels.columns, rows = run.labels.rows;
    const z64f narrowest = run.blur * std::min(run.scale.x, run.scale.y), narrow = 2 * narrowest;
    const auto isSlope = [&](const Segment& s) {
        return s.minorAxis < narrowest ||
               (s.minorAxis < narrow && s.deviation > rough * std::max(run.noise, 1.0));
    };
    TRY(runInBands(run.queue, run.heights.rows, [&](z64s begin, z64s end) -> zResult {
        std::transform(run.labels.row(begin), run.labels.row(end), run.labels.row(begin), [&](z16s label) {
            if (!label || label == noSegment) return label;
            const Segment& segment = run.segments[std::abs(label)];
            if (!segment.valid) return noSegment;
            return isSlope(segment) ? z16s(-std::abs(label)) : label;
        });
        return 1;
    }));
    Buffer<z32s> open; // columns of the pixels without a segment, row by row
    Buffer<z64s> ends; // of the rows
    TRY(ends.allocate(rows + 1));
    for (z64s y = 0; y < rows; ++y) {
        const z16s* const labels = run.labels.row(y);
        for (z32s x = 0; x < columns; ++x)
            if (labels[x] < 0) TRY(open.append(x));
        ends[y + 1] = open.size();
    }
    // Along the rows and columns in steps of 1 or -1. The neighbours are those that the sweep comes from.
    const auto sweep = [&](z64s stepX, z64s stepY) {
        const z64s before[] = {-stepX, -stepY * columns, -stepY * columns - stepX};
        for (z64s y = stepY > 0 ? 1 : rows - 2; y >= 0 && y < rows; y += stepY)
            for (z64s i = 0, count = ends[y + 1] - ends[y]; i < count; ++i) {
                const z32s x = open[stepX > 0 ? ends[y] + i : ends[y + 1] - 1 - i];
                z16s* const label = &run.labels.at(y, x);
                if (*label >= 0 || x - stepX < 0 || x - stepX >= columns) continue;
                z16s last = 0;
                for (const z64s neighbour : before) {
                    const z16s other = label[neighbour];
                    if (other <= 0 || other == last) continue;
                    last = other;
                    const Segment& segment = run.segments[other];
                    if (std::abs(PlaneRow(segment.plane, y).above(x, run.heights.at(y, x))) >= segment.limit)
                        continue;
                    *label = other;
                    break;
                }
            }
    };
    sweep(1, 1);
    sweep(-1, -1);
    sweep(-1, 1);
    sweep(1, -1);
    return restorePixels(run);
}

// Segments that touch each other and lie in one plane become one.
zResult joinParts(SegmentRun& run) {
    Buffer<z16s> joined; // the segment that each one has become a part of
    TRY(joined.allocate(run.segments.size()));
    for (z64s i = 0; i < joined.size(); ++i) joined[i] = z16s(i);
    const auto join = [&](z16s a, z16s b) {
        while (joined[a] != a) a = joined[a];
        while (joined[b] != b) b = joined[b];
        Segment *large = &run.segments[a], *small = &run.segments[b];
        if (small->pixels > large->pixels) std::swap(large, small);
        if (a == b || !liesIn(*small, *large)) return;
        joined[small - run.segments.data()] = z16s(large - run.segments.data());
        large->sums += small->sums;
        large->pixels += small->pixels;
        small->valid = false;
    };
    for (z64s y = 0; y + 1 < run.labels.rows; ++y) {
        const z16s *const labels = run.labels.row(y), *const below = run.labels.row(y + 1);
        for (z64s x = 0; x + 1 < run.labels.columns; ++x)
            for (const z16s other : {labels[x + 1], below[x]})
                if (other != labels[x] && other > 0 && labels[x] > 0) join(labels[x], other);
    }
    return runInBands(run.queue, run.heights.rows, [&](z64s begin, z64s end) -> zResult {
        std::transform(run.labels.row(begin), run.labels.row(end), run.labels.row(begin), [&](z16s label) {
            while (label > 0 && joined[label] != label) label = joined[label];
            return label;
        });
        return 1;
    });
}

}

PlaneSums PixelSums::toPlaneSums() const {
    const auto number = [](z64u sum) { return z64f(z64s(sum)); }; // those of heights may be below zero
    return {number(count), number(x),  number(y),  number(z), number(xx),
            number(xy),    number(yy), number(xz), number(yz)};
}

zResult refinePlanes(SegmentRun& run) {
    constexpr z32s rounds = 3;
    Buffer<PixelSums> sums;
    TRY(sumPixels(run, sums));
    for (Segment& segment : run.segments) {
        segment.sums = sums[&segment - run.segments.data()];
        segment.valid = segment.valid && z64s(segment.sums.count) > run.fewestInside();
        if (!segment.valid) continue;
        describeShape(run, segment.sums, segment);
        segment.valid = !isEdge(run, segment);
    }
    for (z32s round = 0; round < rounds; ++round) {
        fitPlanes(run);
        TRY(measureDeviations(run));
        if (round == 0) TRY(findMainPlanes(run));
        TRY(exchangePixels(run));
    }
    return finishPlanes(run);
}

zResult finishPlanes(SegmentRun& run) {
    fitPlanes(run);
    TRY(measureDeviations(run));
    return restorePixels(run);
}

zResult spreadPlanes(SegmentRun& run) {
    TRY(grow(run));
    TRY(joinParts(run));
    return finishPlanes(run);
}

zResult findPlanes(SegmentRun& run, z32s smoothWidth) {
    bool found = false;
    TRY(findSegments(run, smoothWidth, found));
    if (!found) return 1;
    TRY(refinePlanes(run));
    return spreadPlanes(run);
}

zResult describeAreas(SegmentRun& run) {
    Buffer<PixelSums> sums;
    TRY(sumPixels(run, sums));
    for (Segment& segment : run.segments) {
        const PixelSums& area = sums[&segment - run.segments.data()];
        segment.valid = segment.valid && z64s(area.count) > run.minPixels;
        if (!segment.valid) continue;
        describeShape(run, area, segment);
        segment.pixels = z64s(area.count);
        const z64f x = z64f(area.x) / z64f(area.count), y = z64f(area.y) / z64f(area.count);
        segment.centre = positionOf(run, {x, y, segment.plane.at(x, y)});
    }
    return runInBands(run.queue, run.heights.rows, [&](z64s begin, z64s end) -> zResult {
        std::transform(run.labels.row(begin), run.labels.row(end), run.labels.row(begin),
                       [&](z16s label) { return label > 0 && run.segments[label].valid ? label : z16s(0); });
        return 1;
    });
}
