// The plane of a closed contour in cells: what lies inside, the vertices of a mesh over it, and for each cell
// the vertex that it belongs to. Vertices are the contour's samples, the cells beside them and a sparse
// lattice within.
#include "InfoManage/Items/ContourItem.h"
#include "Platform/Numbers.h"
#include "ProfileGeometry/RvoDrawingContour.x.h"

namespace {

struct Cell {
    z32s index;  // of the vertex's cell
    z32s vertex; // or one of the following
    z32s level;  // how far a rounded rim lies back
};
static_assert(sizeof(Cell) == sizeof(zPoint3d32s));
constexpr z32s outside = -3, unreached = -2, besideContour = -1;
constexpr z32s frameWidth = 4; // cells that are outside in any case
constexpr z64s mostCells = 50000000;

// The means of neighbours, so that normals turn evenly at corners.
zResult smoothNormals(Items<RvoProfilePoint> samples) {
    const z64s count = samples.count;
    Buffer<zPoint32f> old;
    TRY(old.allocate(count));
    const auto keepOld = [&] {
        for (z64s i = 0; i < count; ++i) old[i] = {samples[i].nx, samples[i].ny};
    };
    keepOld();
    for (z64s i = 0; i < count; ++i) {
        const zPoint32f a = old[(i + count - 1) % count], b = old[i];
        samples[i].nx = (a.x + b.x) / 2;
        samples[i].ny = (a.y + b.y) / 2;
    }
    keepOld();
    for (z64s i = 0; i < count; ++i) {
        const zPoint32f a = old[(i + count - 1) % count], b = old[i], c = old[(i + 1) % count];
        const zPoint3d64f normal = normalized({a.x + b.x + c.x, a.y + b.y + c.y, 0});
        samples[i].nx = z32f(normal.x);
        samples[i].ny = z32f(normal.y);
        samples[i].nz = 0;
    }
    return 1;
}

// The line between two samples, in cells. Each half belongs to the nearer sample.
void drawLine(Map<Cell> map, zPoint64f from, zPoint64f to, z32s first, z32s second, z32s level) {
    // No step is longer than a cell: the outline has no gaps.
    const z32s steps = 1 + z32s(std::max(std::abs(to.x - from.x), std::abs(to.y - from.y)));
    for (z32s i = 0; i <= steps; ++i) {
        const z64f share = z64f(i) / steps;
        const z32s column = roundInt32(from.x + share * (to.x - from.x)),
                   row = roundInt32(from.y + share * (to.y - from.y));
        if (column < 2 || column >= map.columns - 2 || row < 2 || row >= map.rows - 2) continue;
        Cell& cell = map.at(row, column);
        cell.vertex = share > 0.5 ? second : first;
        cell.level = level;
    }
}

// From the frame inwards, until the contour stops it. Its cells may touch at corners only: no way leads
// through there.
zResult floodOutside(Map<Cell> map) {
    Buffer<z32s> open;
    const auto take = [&](z64s row, z64s column) -> zResult {
        Cell& cell = map.at(row, column);
        if (cell.vertex != unreached) return 1;
        cell.vertex = outside;
        return open.append(cell.index);
    };
    for (z64s row = frameWidth; row < map.rows - frameWidth; ++row)
        for (const z64s column : {z64s(frameWidth), map.columns - frameWidth - 1}) TRY(take(row, column));
    for (z64s column = frameWidth; column < map.columns - frameWidth; ++column)
        for (const z64s row : {z64s(frameWidth), map.rows - frameWidth - 1}) TRY(take(row, column));
    while (!open.empty()) {
        const z32s index = open[open.size() - 1];
        TRY(open.resize(open.size() - 1));
        const z64s row = index / map.columns, column = index % map.columns;
        for (const z64s next : {row - 1, row + 1}) TRY(take(next, column));
        for (const z64s next : {column - 1, column + 1}) TRY(take(row, next));
    }
    return 1;
}

void markBesideContour(Map<Cell> map) {
    for (z64s row = frameWidth; row < map.rows - frameWidth; ++row)
        for (z64s column = frameWidth; column < map.columns - frameWidth; ++column) {
            if (map.at(row, column).vertex < 0) continue;
            for (z64s j = row - 1; j <= row + 1; ++j)
                for (z64s i = column - 1; i <= column + 1; ++i)
                    if (map.at(j, i).vertex == unreached) map.at(j, i).vertex = besideContour;
        }
}

// The level is highest at the contour and falls off inwards, over a band whose cells are averaged again and
// again.
zResult setLevels(Map<Cell> map, z32s highest, z32s bandCells) {
    constexpr z32s passes = 10;
    const z64s reach = bandCells / 5, area = (2 * reach + 1) * (2 * reach + 1);
    Buffer<z64s> sums; // of all cells above and to the left
    TRY(sums.allocate(map.count()));
    const auto isRim = [](const Cell& cell) { return cell.vertex == outside || cell.vertex >= 0; };
    const auto setRim = [&](z32s level) {
        for (z64s i = 0; i < map.count(); ++i)
            if (isRim(map.data[i])) map.data[i].level = level;
    };
    for (z64s i = 0; i < map.count(); ++i) map.data[i].level = 0;
    for (z32s pass = 0; pass < passes; ++pass) {
        setRim(z32s(highest * (1 + (pass - 10) * 0.01)));
        for (z64s row = 0; row < map.rows; ++row) {
            z64s sum = 0;
            for (z64s column = 0; column < map.columns; ++column) {
                sum += std::min(map.at(row, column).level, highest);
                const z64s at = row * map.columns + column;
                sums[at] = sum + (row > 0 ? sums[at - map.columns] : 0);
            }
        }
        for (z64s row = reach + 1; row < map.rows - reach; ++row)
            for (z64s column = reach + 1; column < map.columns - reach; ++column) {
                const z64s* const last = sums.data() + (row + reach) * map.columns + column;
                const z64s* const before = sums.data() + (row - reach - 1) * map.columns + column;
                map.at(row, column).level =
                    z32s((last[reach] + before[-reach - 1] - last[-reach - 1] - before[reach]) / area);
            }
    }
    setRim(highest);
    return 1;
}

// Inner cells beside the contour are vertices, and every fourth of the others, in rows that are shifted by
// turns.
z32s numberVertices(Map<Cell> map, z32s count) {
    for (z64s row = 0; row < map.rows; ++row)
        for (z64s column = 0; column < map.columns; ++column) {
            Cell& cell = map.at(row, column);
            const bool isOnLattice = row % 2 == 0 && (column + row / 2 % 2) % 2 == 0;
            if (cell.vertex == besideContour || (cell.vertex == unreached && isOnLattice))
                cell.vertex = count++;
        }
    return count;
}

// The other inner cells take their neighbour's vertex.
void assignCells(Map<Cell> map) {
    const auto take = [](Cell& cell, const Cell& neighbour) {
        if (cell.vertex != unreached) return;
        cell.index = neighbour.index;
        cell.vertex = neighbour.vertex;
    };
    for (z32s pass = 0; pass < 2; ++pass) {
        for (z64s row = 0; row < map.rows; ++row) {
            for (z64s c = 1; c < map.columns; ++c) take(map.at(row, c - 1), map.at(row, c));
            for (z64s c = map.columns - 2; c >= 0; --c) take(map.at(row, c + 1), map.at(row, c));
        }
        for (z64s row = 1; row < map.rows; ++row)
            for (z64s c = 0; c < map.columns; ++c) take(map.at(row - 1, c), map.at(row, c));
        for (z64s row = map.rows - 2; row >= 0; --row)
            for (z64s c = 0; c < map.columns; ++c) take(map.at(row + 1, c), map.at(row, c));
    }
}

}

zResult RvoDrawingContour_CreateMarkenMap(RvoDrawingContour* drawing) {
    CHECK(drawing);
    if (!drawing->contour) return 0;
    drawing->MaskenMap.reset();
    drawing->VertexCount = 0;
    ContourOutline outline;
    TRY(outline.read(drawing->contour));
    const Items<RvoProfilePoint> samples = outline.samples;
    if (samples.count < 3) return 0;

    z64f minX = samples[0].x, maxX = minX, minY = samples[0].y, maxY = minY;
    for (const RvoProfilePoint& p : samples) {
        minX = std::min<z64f>(minX, p.x);
        maxX = std::max<z64f>(maxX, p.x);
        minY = std::min<z64f>(minY, p.y);
        maxY = std::max<z64f>(maxY, p.y);
    }
    const z64f finest = std::hypot(maxX - minX, maxY - minY) / 1000;
    const z64f step = std::min(std::max(outline.step, finest), 10 * finest),
               band = contourItem::rimWidth.of(outline.item);
    if (!(finest > 0) || !(band >= 0)) return zFailure_BadArgument;
    contourItem::step.in(outline.item->block) = step;
    const z64f scale = step / 2, margin = 20 * scale + 4 * band;
    const z64f columns = (maxX - minX + 2 * margin) / scale, rows = (maxY - minY + 2 * margin) / scale;
    if (!(columns * rows < mostCells)) return zFailure_BadArgument;
    drawing->MapScale = scale;
    drawing->Resolution = scale / 100;
    drawing->MapMinimumX = minX - margin;
    drawing->MapMinimumY = minY - margin;

    TRY(makeMap<zPoint3d32s>(drawing->MaskenMap, z64s(rows), z64s(columns)));
    const Map<Cell> map = mapOf<Cell>(drawing->MaskenMap);
    for (z64s row = 0; row < map.rows; ++row)
        for (z64s column = 0; column < map.columns; ++column) {
            const bool isFrame =
                std::min({row, column, map.rows - 1 - row, map.columns - 1 - column}) < frameWidth;
            map.at(row, column) = {z32s(row * map.columns + column), isFrame ? outside : unreached, 0};
        }

    TRY(smoothNormals(samples));
    const z32s highest = z32s(band / drawing->Resolution), bandCells = 2 * z32s(band / scale);
    const auto cellOf = [&](const RvoProfilePoint& p) {
        return zPoint64f{(p.x - drawing->MapMinimumX) / scale, (p.y - drawing->MapMinimumY) / scale};
    };
    for (z64s i = 0; i < samples.count; ++i) {
        const z64s next = (i + 1) % samples.count;
        drawLine(map, cellOf(samples[i]), cellOf(samples[next]), z32s(i), z32s(next), highest);
    }
    TRY(floodOutside(map));
    markBesideContour(map);
    if (bandCells > 4) TRY(setLevels(map, highest, bandCells));
    drawing->VertexCount = numberVertices(map, z32s(samples.count));
    assignCells(map);
    return 1;
}
