#include "MeasureMarks/BoardLines.h"

#include "MeasureMarks/CornerPosition.h"
#include "Utilities/RvoJobQueue.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr z32s partsOfEdge = 3, longestReach = 7;

// A stretch of an edge: its middle, its direction and the direction to the next line.
struct Stretch {
    z64f x, y, alongX, alongY, normalX, normalY, length;
};

// The mean grey values at places from `reach` before the edge to `reach` behind it.
bool readProfile(const Map<z8u>& image, const Stretch& edge, z64f shift, z32s reach, z64f* profile) {
    constexpr z32s mostRows = 48;
    const z32s rows = std::clamp(z32s(edge.length + 0.5), 1, mostRows);
    const z64f x = edge.x + shift * edge.normalX, y = edge.y + shift * edge.normalY;
    const z64f farX = std::abs(edge.alongX) * edge.length / 2 + std::abs(edge.normalX) * reach;
    const z64f farY = std::abs(edge.alongY) * edge.length / 2 + std::abs(edge.normalY) * reach;
    if (!(x - farX >= 0 && y - farY >= 0 && x + farX < z64f(image.columns - 1) &&
          y + farY < z64f(image.rows - 1)))
        return false;
    std::fill_n(profile, 2 * reach + 1, 0.0);
    for (z32s i = 0; i < rows; ++i) {
        const z64f along = ((i + 0.5) / rows - 0.5) * edge.length;
        const z64f rowX = x + along * edge.alongX, rowY = y + along * edge.alongY;
        for (z32s k = -reach; k <= reach; ++k)
            profile[k + reach] += greyValueAt(image, rowX + k * edge.normalX, rowY + k * edge.normalY) / rows;
    }
    return true;
}

// Moves the window until as much grey lacks on one side as there is too much on the other. This holds for
// edges of any blur. Gives the step of the grey values, 0 when there is no edge.
z64f centreEdge(const Map<z8u>& image, const Stretch& edge, z32s reach, z64f& shift) {
    constexpr z32s mostSteps = 6;
    constexpr z64f closeEnough = 0.01, leastStep = 4; // pixels; grey levels
    z64f profile[2 * longestReach + 1];
    const z32s last = 2 * reach;
    for (z32s step = 0; step < mostSteps; ++step) {
        if (!readProfile(image, edge, shift, reach, profile)) return 0;
        const z64f before = (profile[0] + profile[1]) / 2, behind = (profile[last - 1] + profile[last]) / 2;
        if (std::abs(behind - before) < leastStep) return 0;
        z64f sum = 0;
        for (z32s k = 0; k <= last; ++k) sum += profile[k] - (before + behind) / 2;
        const z64f miss = -sum / (behind - before);
        shift += std::clamp(miss, -0.5 * reach, 0.5 * reach);
        if (std::abs(shift) > reach) return 0;
        if (std::abs(miss) < closeEnough) return behind - before;
    }
    return 0;
}

// Measures the edge that leads from a corner by `along`, with the next line by `across` beside it.
void measureEdge(const Map<z8u>& image, const CheckerCorner& corner, zPoint64f along, zPoint64f across,
                 bool isOutward, const LinePlace& line, LinePlace* places) {
    constexpr z64f margin = 0.15; // of the edge, beside each corner
    const z32s reach = std::clamp(z32s(0.3 * line.width + 0.5), 2, longestReach);
    const z64f length = std::hypot(along.x, along.y);
    Stretch edge;
    edge.alongX = along.x / length;
    edge.alongY = along.y / length;
    const z64f sign = across.x * edge.alongY - across.y * edge.alongX > 0 ? 1 : -1;
    edge.normalX = sign * edge.alongY;
    edge.normalY = -sign * edge.alongX;
    edge.length = (1 - 2 * margin) * length / partsOfEdge;
    z64f shift = 0;
    for (z32s i = 0; i < partsOfEdge; ++i) {
        const z64f t = margin + (1 - 2 * margin) * (i + 0.5) / partsOfEdge;
        edge.x = corner.x + t * along.x;
        edge.y = corner.y + t * along.y;
        if (!isOutward) shift = 0;
        const bool isEdge = centreEdge(image, edge, reach, shift) * line.side > 0;
        if (!isEdge && isOutward) return;
        if (!isEdge) continue;
        places[i] = line;
        places[i].x = edge.x + shift * edge.normalX;
        places[i].y = edge.y + shift * edge.normalY;
        places[i].weight = edge.length;
    }
}

}

zResult findLinePlaces(RvoJobQueue* queue, const Map<z8u>& image, const CheckerGrid& grid,
                       Buffer<LinePlace>& places) {
    // For both lines through a corner: the corner itself, the edge to the next corner, and outermost edges.
    constexpr z64s slotsOfLine = 2 * partsOfEdge + 1, slots = 2 * slotsOfLine;
    TRY(places.allocate(grid.corners.size() * slots));
    TRY(runInBands(queue, grid.corners.size(), [&](z64s i) {
        const z32s row = z32s(i / grid.columns), column = z32s(i % grid.columns);
        if (!grid.has(row, column)) return;
        const CheckerCorner& corner = grid.at(row, column);
        // To the next corner down or to the right, or else from the last one.
        const auto stepTo = [&](bool isDown) {
            const z32s r = isDown, c = !isDown;
            const bool hasNext = grid.has(row + r, column + c), hasLast = grid.has(row - r, column - c);
            if (!hasNext && !hasLast) return zPoint64f{};
            const CheckerCorner& to = hasNext ? grid.at(row + r, column + c) : corner;
            const CheckerCorner& from = hasNext ? corner : grid.at(row - r, column - c);
            return zPoint64f{to.x - from.x, to.y - from.y};
        };
        for (const bool isColumn : {false, true}) {
            const zPoint64f along = stepTo(isColumn), across = stepTo(!isColumn);
            const z64f area = std::abs(along.x * across.y - along.y * across.x);
            if (!(area > 0)) continue;
            LinePlace* const place = places.data() + i * slots + isColumn * slotsOfLine;
            LinePlace line = {.x = corner.x,
                              .y = corner.y,
                              .line = z64f(isColumn ? column : row),
                              .width = area / std::hypot(along.x, along.y),
                              .weight = 1,
                              .isColumn = isColumn};
            place[0] = line;
            line.weight = 0;
            for (const bool isForward : {true, false}) {
                const z32s way = isForward ? 1 : -1;
                const bool isOutward = !grid.has(row + way * isColumn, column + way * !isColumn);
                if (!isForward && !isOutward) continue;                   // the other corner's
                const bool isEven = (row + column - !isForward) % 2 == 0; // the square behind the edge
                line.side = grid.firstIsBright == isEven ? 1 : -1;
                measureEdge(image, corner, {way * along.x, way * along.y}, across, isOutward, line,
                            place + 1 + !isForward * partsOfEdge);
            }
        }
    }));
    z64s count = 0;
    for (const LinePlace& place : places)
        if (place.weight > 0) places[count++] = place;
    return places.resize(count);
}
