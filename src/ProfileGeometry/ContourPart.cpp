// Which pixels the part is, and what lies beside it.
#include "DataManage/RVOElementSurfaceData.x.h"
#include "ProfileGeometry/RvoBandContour.x.h"

#include <algorithm>

namespace {

// Gives pixels without a label that of the neighbours, if most of them agree; where there is data, two do.
zResult closeLabels(const BandRun& run, const Map<z16s>& from, const Map<z16s>& to) {
    constexpr z64s ofGap = 5, ofData = 2; // neighbours
    const z64s columns = from.columns;
    return runInBands(run.queue, from.rows, [&](z64s row) {
        std::copy_n(from.row(row), columns, to.row(row));
        if (row == 0 || row == from.rows - 1) return;
        const z16s *above = from.row(row - 1), *own = from.row(row), *below = from.row(row + 1);
        for (z64s x = 1; x < columns - 1; ++x) {
            if (own[x] || !(own[x - 1] | own[x + 1] | above[x] | below[x])) continue;
            const z16s around[] = {own[x - 1],   own[x + 1],   above[x - 1], above[x],
                                   above[x + 1], below[x - 1], below[x],     below[x + 1]};
            z64s most = (run.mask.at(row, x) > 0 ? ofData : ofGap) - 1;
            for (const z16s label : around) {
                const z64s count = std::count(around, std::end(around), label);
                if (count == most && label != to.at(row, x)) to.at(row, x) = 0; // no side is preferred
                if (label && count > most) to.at(row, x) = label, most = count;
            }
        }
    });
}

// What the sensor has looked at, without a few pixels that are often missing at its ends. The map of a cloud
// ends anywhere around its points.
MapRegion fieldOf(const BandRun& run) {
    constexpr z32s widest = 4, ragged = 2;
    const MapRegion whole = {0, 0, z32s(run.mask.columns), z32s(run.mask.rows)},
                    seen = measuredPart(run.mask, whole);
    RVOElementSurfaceData* const surface = run.item->links.Surface;
    if (surface && surface->sensor().PointCloud) {
        const auto& endsAt = surface->sensor().CloudEndsAt;
        return {endsAt[0] ? seen.x0 + ragged : -1, endsAt[2] ? seen.y0 + ragged : -1,
                endsAt[1] ? seen.x1 - ragged : whole.x1 + 1, endsAt[3] ? seen.y1 - ragged : whole.y1 + 1};
    }
    return {seen.x0 <= widest ? seen.x0 : 0, seen.y0 <= widest ? seen.y0 : 0,
            seen.x1 >= whole.x1 - widest ? seen.x1 : whole.x1,
            seen.y1 >= whole.y1 - widest ? seen.y1 : whole.y1};
}

constexpr z16s surroundings = -1; // a label

// A level that most of the map's border lies on is no part, but what parts stand on. `ground` is its label.
zResult setSurroundingsApart(const BandRun& run, const MapRegion& field, const Map<z16s>& labels,
                             z16s& ground) {
    constexpr z64s quarter = 4;
    ConnectedAreas areas;
    Buffer<z64s> borders; // how many pixels of each area lie on that of the field
    TRY(areas.find(
        labels.rows, labels.columns, [&](z64s row, z64s column) { return labels.at(row, column); },
        run.queue));
    TRY(borders.allocate(areas.count()));
    areas.forEachStretch(0, labels.rows, [&](z64s row, z64s begin, z64s end, z64s area) {
        const bool isEdge = row == field.y0 || row == field.y1 - 1;
        borders[area] += isEdge ? end - begin : (begin <= field.x0) + (end >= field.x1);
    });
    const auto isGround = [&](z64s area) {
        return quarter * borders[area] > 2 * (field.width() + field.height());
    };
    for (z64s area = 0; area < areas.count(); ++area)
        if (isGround(area)) ground = z16s(areas.classOf(area));
    return runInBands(run.queue, labels.rows, [&](z64s first, z64s last) -> zResult {
        areas.forEachStretch(first, last, [&](z64s row, z64s begin, z64s end, z64s area) {
            if (isGround(area)) std::fill(labels.row(row) + begin, labels.row(row) + end, surroundings);
        });
        return 1;
    });
}

// Takes the labels off everything but the largest part. Cells of a few pixels make out what hangs together:
// data may be missing across a part.
zResult keepLargestPart(const BandRun& run, const Map<z16s>& labels) {
    constexpr z64s cell = 8, fewest = 8;
    const z64s rows = (labels.rows + cell - 1) / cell, columns = (labels.columns + cell - 1) / cell;
    Owned<zArray2> made;
    TRY(makeMap<z8u>(made, rows, columns));
    const Map<z8u> isFilled = mapOf<z8u>(made);
    const auto forEachPixel = [&](z64s y, z64s x, auto&& visit) {
        for (z64s row = y * cell; row < std::min((y + 1) * cell, labels.rows); ++row)
            for (z64s column = x * cell; column < std::min((x + 1) * cell, labels.columns); ++column)
                visit(labels.at(row, column));
    };
    TRY(runInBands(run.queue, rows, [&](z64s y) {
        for (z64s x = 0; x < columns; ++x) {
            z64s count = 0;
            forEachPixel(y, x, [&](z16s label) { count += label > 0; });
            isFilled.at(y, x) = count >= fewest;
        }
    }));
    ConnectedAreas parts;
    Buffer<z32s> ranks;
    TRY(parts.find(rows, columns, [&](z64s y, z64s x) { return isFilled.at(y, x); }));
    TRY(parts.rank(0, ranks));
    parts.forEachStretch(0, rows, [&](z64s y, z64s begin, z64s end, z64s part) {
        for (z64s x = begin; x < end; ++x) isFilled.at(y, x) = ranks[part] == 1;
    });
    return runInBands(run.queue, rows, [&](z64s y) {
        for (z64s x = 0; x < columns; ++x)
            if (!isFilled.at(y, x)) forEachPixel(y, x, [](z16s& label) { label = std::min<z16s>(label, 0); });
    });
}

}

zResult keepPart(const BandRun& run, const Map<z16s>& labels, MapRegion* field) {
    constexpr z32s closings = 2; // twice each
    z16s ground = 0;
    *field = fieldOf(run);
    TRY(setSurroundingsApart(run, *field, labels, ground));
    TRY(keepLargestPart(run, labels));
    // Missing pixels would shift the radii: they belong to the area around them.
    Owned<zArray2> made;
    TRY(makeMap<z16s>(made, labels.rows, labels.columns));
    const Map<z16s> others = mapOf<z16s>(made);
    for (z32s i = 0; i < closings; ++i) {
        TRY(closeLabels(run, labels, others));
        TRY(closeLabels(run, others, labels));
    }
    return runInBands(run.queue, labels.rows, [&](z64s row) {
        for (z16s& label : Items<z16s>{labels.row(row), labels.columns})
            label = label <= 0 ? 0 : label == ground ? partHole : partSurface;
    });
}

zResult setSlopesApart(const BandRun& run, const Map<z16s>& hasHeight, const FittedPlane& plane, z64f noise,
                       const Map<z16s>& labels) {
    constexpr z64f steep = 1.2, wall = 4; // heights by widths, over three pixels and over two
    constexpr z64f deviations = 6;        // of the noise, within which nine pixels lie
    const z64f width = std::max(run.scale.x, run.scale.y) / run.scale.z;
    const z64f leastSlope = std::max(steep * width, deviations * noise),
               leastWall = std::max(wall * width, deviations * noise);
    const auto heightAt = [&](z64s row, z64s column) {
        return run.heights.at(row, column) - plane.at(z64f(column), z64f(row));
    };
    return runInBands(run.queue, 2, labels.rows - 2, [&](z64s row) {
        for (z64s column = 2; column < labels.columns - 2; ++column) {
            z16s& label = labels.at(row, column);
            if (label != partSurface) continue;
            const bool isSeen = hasHeight.at(row, column) > 0;
            const z64s reach = isSeen ? 1 : 2; // surfaces don't join where some of a step is missing
            z64f lowest = 1e30, highest = -1e30;
            for (z64s y = row - reach; y <= row + reach; ++y)
                for (z64s x = column - reach; x <= column + reach; ++x) {
                    if (hasHeight.at(y, x) <= 0) continue;
                    lowest = std::min(lowest, heightAt(y, x)), highest = std::max(highest, heightAt(y, x));
                }
            if (highest - lowest > z64f(reach) * leastSlope) label = partSlope;
            if (isSeen && highest - heightAt(row, column) > leastWall) label = 0;
        }
    });
}
