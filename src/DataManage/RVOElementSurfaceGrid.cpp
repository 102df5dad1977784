// The grid of a point cloud, and the sensors that lie side by side in one.
//
// The host says what a count of the points means, but not how far apart the points are. That is the mean step
// from each point to its right neighbour (x) and to the one below it (y), in the direction that most steps
// have. Where only every third point of a row is known, the third one is the neighbour.
#include "DataManage/RVOElementSurfaceData.x.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/Maps/EvenlySpread.h"

#include <algorithm>
#include <cmath>

namespace {

// The steps along an axis, in counts: [0] rising ones, [1] falling ones.
struct Steps {
    z64s sum[2] = {};
    z64s count[2] = {};
    z64f length[2] = {}; // along the surface, mm

    void add(z32s step, z64f lengthOfStep = 0) {
        if (step == 0) return;
        const bool falls = step < 0;
        sum[falls] += step;
        count[falls] += 1;
        length[falls] += lengthOfStep;
    }
    void add(const Steps& other) {
        for (const z32s i : {0, 1}) {
            sum[i] += other.sum[i];
            count[i] += other.count[i];
            length[i] += other.length[i];
        }
    }
    bool hasDirection() const { return count[0] != count[1]; }
    // Signed, in counts. Without a direction it is the mean size of all steps, 0 when there are none.
    z64f mean() const {
        if (hasDirection()) return z64f(sum[falls()]) / z64f(count[falls()]);
        return count[0] ? z64f(sum[0] - sum[1]) / z64f(count[0] + count[1]) : 0;
    }
    z64f meanLength() const {
        if (hasDirection()) return length[falls()] / z64f(count[falls()]);
        return count[0] ? (length[0] + length[1]) / z64f(count[0] + count[1]) : 0;
    }

private:
    bool falls() const { return count[1] > count[0]; }
};

struct GridSteps {
    Steps x, y;
    z32s minX = 32767, maxX = -32767;

    void add(const GridSteps& other) {
        x.add(other.x);
        y.add(other.y);
        minX = std::min(minX, other.minX);
        maxX = std::max(maxX, other.maxX);
    }
};

// Which coordinates a point needs to count. A step needs the coordinate that it is taken from.
struct Lateral {
    static bool has(zPoint3d16s p) { return p.x != noHeight && p.y != noHeight; }
    static bool hasX(zPoint3d16s p) { return p.x != noHeight; }
    static bool hasY(zPoint3d16s p) { return p.y != noHeight; }
};
struct Complete {
    static bool has(zPoint3d16s p) { return Lateral::has(p) && p.z != noHeight; }
    static bool hasX(zPoint3d16s p) { return has(p); }
    static bool hasY(zPoint3d16s p) { return has(p); }
};

Map<const zPoint3d16s> cloudOf(const RvoSurfaceDataStream& stream) {
    return {stream.RawInput, stream.RawSizeY, stream.RawSizeX};
}

// The sums over all rows but the last two, row by row and then in order, so that they don't depend on the
// number of workers. addRow(row, below, sums) adds one row, with the one `distance` rows below it.
template <class AddRow>
zResult sumRows(RVOElementSurfaceData* surface, const RvoSurfaceDataStream& stream, AddRow&& addRow,
                GridSteps& sums, z64s distance = 1) {
    const Map<const zPoint3d16s> cloud = cloudOf(stream);
    const z64s count = std::max<z64s>(cloud.rows - 1 - distance, 0);
    Buffer<GridSteps> rows;
    TRY(rows.allocate(count));
    TRY(runInBands(surface->JobQueue, count, [&](z64s begin, z64s end) -> zResult {
        for (z64s y = begin; y < end; ++y) {
            GridSteps row;
            addRow(cloud.row(y), cloud.row(y + distance), row);
            rows[y] = row;
        }
        return 1;
    }));
    for (const GridSteps& row : rows) sums.add(row);
    return 1;
}

// How many places further most known points have their next one, along the rows or along the columns.
z64s distanceOfNeighbours(const Map<const zPoint3d16s>& cloud, bool isAlongRows) {
    constexpr z64s lines = 64, farthest = 16, seldom = 20;
    const z64s length = isAlongRows ? cloud.columns : cloud.rows,
               count = isAlongRows ? cloud.rows : cloud.columns;
    z64s counts[farthest + 1] = {}, all = 0;
    for (z64s i = 0; i < lines && count > 0; ++i) {
        const z64s line = z64s(evenlySpread(i, 0) * z64f(count)); // in step with no pattern
        for (z64s place = 0, last = -1; place < length; ++place) {
            if (!Complete::has(isAlongRows ? cloud.at(line, place) : cloud.at(place, line))) continue;
            if (last >= 0 && place - last <= farthest) ++counts[place - last], ++all;
            last = place;
        }
    }
    if (all <= seldom * counts[1]) return 1;
    return std::max_element(counts, counts + farthest + 1) - counts;
}

}

zResult RVOElementSurfaceData_CheckPointCloudInputScale(RVOElementSurfaceData* surface, z32s index) {
    CHECK(surface);
    RvoSurfaceDataStream* stream = checked(surface->streams, index);
    if (!stream || !stream->RawInput) return 1;
    constexpr z64f steepest = 10; // rise over run within a surface
    const zPoint3d64f scale = stream->RawScale;
    const z64s next = distanceOfNeighbours(cloudOf(*stream), true);
    GridSteps sums;
    TRY(sumRows(
        surface, *stream,
        [&](const zPoint3d16s* row, const zPoint3d16s* below, GridSteps& steps) {
            for (z64s x = 0; x + next < stream->RawSizeX; ++x) {
                const zPoint3d16s point = row[x], right = row[x + next];
                if (!Lateral::has(point)) continue;
                if (Lateral::hasX(right)) {
                    const bool hasHeights = point.z != noHeight && right.z != noHeight;
                    const z32s dx = right.x - point.x, dz = hasHeights ? right.z - point.z : 0;
                    const z64f width = std::abs(dx * scale.x), rise = std::abs(dz * scale.z);
                    const bool isJump = rise > steepest * width; // to a stray, or down a wall
                    steps.x.add(dx, isJump ? width : std::sqrt(width * width + rise * rise));
                }
                if (Lateral::hasY(below[x])) steps.y.add(below[x].y - point.y);
            }
        },
        sums, distanceOfNeighbours(cloudOf(*stream), false)));

    // Without steps the host's scale has to do.
    const z64f stepX = (std::abs(sums.x.mean() * scale.x) + sums.x.meanLength()) / 2;
    const z64f stepY = std::abs(sums.y.mean() * scale.y);
    stream->UniformScale = {stepX > 0 ? stepX : stream->UniformScale.x,
                            stepY > 0 ? stepY : stream->UniformScale.y, scale.z};
    surface->sensors[index].InputScale = stream->UniformScale;
    return 1;
}

// ---- sensors side by side

namespace {

// The columns at which sensors begin. The first one begins at 0.
struct Parts {
    z32s start[surfaceParts + 1] = {};
    z32s count = 1;

    void endAt(z32s column) {
        if (count < surfaceParts) start[count++] = column;
    }
};

template <class Has>
void addSteps(const zPoint3d16s* row, const zPoint3d16s* below, z64s width, GridSteps& steps) {
    for (z64s x = 0; x < width; ++x) {
        const zPoint3d16s point = row[x];
        if (!Has::has(point)) continue;
        steps.minX = std::min<z32s>(steps.minX, point.x);
        steps.maxX = std::max<z32s>(steps.maxX, point.x);
        if (x + 1 < width && Has::hasX(row[x + 1])) steps.x.add(row[x + 1].x - point.x);
        if (Has::hasY(below[x])) steps.y.add(below[x].y - point.y);
    }
}

// Each boundary lies at the mean of its entries that say something.
void splitByTable(const zArray2* table, z32s width, Parts& parts) {
    const auto ends = mapOf<z32s>(table);
    z32s previous = 0;
    for (z64s t = 0; t < ends.columns; ++t) {
        z64s sum = 0, count = 0;
        for (z64s y = 0; y < ends.rows; ++y)
            if (const z32s end = ends.at(y, t); end > 0) {
                sum += end;
                ++count;
            }
        previous = z32s(std::clamp<z64s>(count ? sum / count : 0, previous, width));
        parts.endAt(previous);
    }
}

struct Column {
    z64s x = 0;     // the sum, then the mean of its points
    z64s count = 0; // of its points
    bool valid = false;
};

zResult meanColumns(RVOElementSurfaceData* surface, const RvoSurfaceDataStream& stream,
                    Buffer<Column>& columns) {
    TRY(columns.allocate(stream.RawSizeX));
    TRY(runInBands(surface->JobQueue, columns.size(), [&](z64s begin, z64s end) -> zResult {
        const zPoint3d16s* row = stream.RawInput;
        for (z64s y = 0; y + 2 < stream.RawSizeY; ++y, row += stream.RawSizeX)
            for (z64s x = begin; x < end; ++x) {
                const bool counts = Complete::has(row[x]);
                columns[x].x += counts ? row[x].x : 0;
                columns[x].count += counts;
            }
        return 1;
    }));
    const z64s fewest = std::max((stream.RawSizeY - 1) / 100, 5);
    for (Column& column : columns) {
        column.valid = column.count > fewest;
        column.x = column.valid ? column.x / column.count : 0;
    }
    return 1;
}

void fillColumns(Buffer<Column>& columns, z64s step) {
    for (z64s x = 1; x < columns.size(); ++x)
        if (!columns[x].valid && columns[x - 1].valid) columns[x] = {columns[x - 1].x + step, 0, true};
    for (z64s x = columns.size() - 2; x >= 0; --x)
        if (!columns[x].valid && columns[x + 1].valid) columns[x] = {columns[x + 1].x - step, 0, true};
}

// Sensors begin where the mean x of the columns jumps. A single column that stands out on both sides is
// noise.
void splitByJumps(const Buffer<Column>& columns, const GridSteps& sums, Parts& parts) {
    const z64s jump = (sums.maxX - sums.minX) / 6;
    const z64s spike = toInt32(20 * std::abs(sums.x.mean()));
    const auto distance = [&](z64s a, z64s b) { return std::abs(columns[a].x - columns[b].x); };
    for (z64s x = 5; x < columns.size() - 5; ++x) {
        if (distance(x, x - 1) <= jump) continue;
        if (distance(x, x + 1) >= spike && distance(x - 1, x - 2) >= spike) continue;
        parts.endAt(z32s(x));
    }
}

}

zResult RVOElementSurfaceData_CheckOffsetXPointCloudSensorCount(RVOElementSurfaceData* surface, z32s index,
                                                                z32s* sensor) {
    CHECK(surface);
    RvoSurfaceDataStream* stream = checked(surface->streams, index);
    if (!stream || !sensor || *sensor < 0) return zFailure_BadArgument;
    TRY(RVOElementSurfaceData_SetSensorCoordinate(surface, RvoGeomCommon_ZeroTransformCoordinate()));
    if (!stream->RawInput || stream->RawSizeX <= 0) return 0;

    const z64s width = stream->RawSizeX;
    const bool hasTable = stream->PartEnds && mapOf<z32s>(stream->PartEnds).rows == stream->RawSizeY;
    const auto addRow = hasTable ? addSteps<Lateral> : addSteps<Complete>;
    GridSteps sums;
    TRY(sumRows(
        surface, *stream,
        [&](const zPoint3d16s* row, const zPoint3d16s* below, GridSteps& steps) {
            addRow(row, below, width, steps);
        },
        sums));
    if (!sums.x.hasDirection() || !sums.y.hasDirection()) return 0;

    Parts parts;
    if (hasTable) {
        splitByTable(stream->PartEnds, stream->RawSizeX, parts);
    } else {
        Buffer<Column> columns;
        TRY(meanColumns(surface, *stream, columns));
        for (z32s round = 0; round < 2; ++round) fillColumns(columns, toInt32(std::round(sums.x.mean())));
        splitByJumps(columns, sums, parts);
    }

    const zPoint3d64f scale = stream->RawScale;
    stream->UniformScale = {std::abs(sums.x.mean() * scale.x), std::abs(sums.y.mean() * scale.y), scale.z};
    parts.start[parts.count] = stream->RawSizeX;
    for (z32s i = 0; i < parts.count && *sensor < surfaceSensors; ++i, ++*sensor)
        TRY(feedCloud(surface, *stream, *sensor, parts.start[i], parts.start[i + 1] - parts.start[i]));
    return 1;
}
