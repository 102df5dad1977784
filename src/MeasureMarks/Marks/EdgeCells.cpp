// Edges are found by their contrast relative to the brightness, so that those in the shade count like others.
#include "MeasureMarks/ImageNoise.h"
#include "MeasureMarks/Marks/ImageContours.x.h"
#include "Utilities/BandSums.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {

constexpr z64s reach = 3;   // pixels at either side that a contrast is taken from, and averaged over
constexpr z64s border = 11; // without edges
constexpr z32s mostMagnitude = 2500;

struct EdgeMap {
    Buffer<z16s> magnitudes;
    Buffer<Sector> sectors;
    z64s rows = 0, columns = 0;
};

// The contrast of the sums of three pixels ahead and behind; 250 at most.
z16s contrastOf(z32s ahead, z32s behind) {
    return z16s(z32f((ahead - behind) * 256) / z32f(ahead + behind + 18));
}

void findContrasts(const z8u* row, z64s step, z64s begin, z64s end, z16s* contrasts) {
    for (z64s x = begin; x < end; ++x) {
        const z8u* p = row + x;
        contrasts[x] =
            contrastOf(p[step] + p[2 * step] + p[3 * step], p[-step] + p[-2 * step] + p[-3 * step]);
    }
}

void findGradients(const z16s* across, const z16s* down, z32s deadZone, z64s count, z16s* magnitudes,
                   Sector* sectors) {
    constexpr z32f steep = 0.41421356f; // the tangent of 22.5 degrees
    for (z64s x = 0; x < count; ++x) {
        const z32f gx = across[x], gy = down[x], width = std::abs(gx), height = std::abs(gy);
        const bool isEdge = (width > z32f(deadZone)) | (height > z32f(deadZone));
        magnitudes[x] = z16s(isEdge ? std::sqrt(gx * gx + gy * gy) : 0.0f);
        const z32s eighth = height < steep * width ? 0 : width <= steep * height ? 2 : 1;
        const z32s half = gx < 0 ? 4 - eighth : eighth;
        sectors[x] = Sector(gy < 0 ? (8 - half) & 7 : half);
    }
}

// Rows begin to end - 1; nothing is found within four pixels of the border.
zResult findEdges(const Map<z8u>& image, z32s deadZone, z64s begin, z64s end, EdgeMap& edges) {
    const z64s columns = image.columns;
    Buffer<z16s> contrasts, across, down;
    TRY(contrasts.allocate((end - begin + 2 * reach) * columns));
    TRY(across.allocate(columns));
    TRY(down.allocate(columns));
    const auto contrastRow = [&](z64s y) { return contrasts.data() + (y - begin + reach) * columns; };
    for (z64s y = std::max<z64s>(begin - reach, 0); y < std::min(end + reach, image.rows); ++y)
        findContrasts(image.row(y), 1, reach, columns - reach, contrastRow(y));

    Buffer<z16s> rowDown;
    TRY(rowDown.allocate(columns));
    for (z64s y = std::max(begin, reach + 1); y < std::min(end, image.rows - reach - 1); ++y) {
        std::fill(across.begin(), across.end(), z16s(0));
        std::fill(down.begin(), down.end(), z16s(0));
        findContrasts(image.row(y), columns, 0, columns, rowDown.data());
        for (z64s i = -reach; i <= reach; ++i) {
            const z16s *row = contrastRow(y + i), *shifted = rowDown.data() + i;
            z16s *sumAcross = across.data(), *sumDown = down.data();
            for (z64s x = reach; x < columns - reach; ++x) {
                sumAcross[x] = z16s(sumAcross[x] + row[x]);
                sumDown[x] = z16s(sumDown[x] + shifted[x]);
            }
        }
        const z64s first = y * columns + reach + 1;
        findGradients(across.data() + reach + 1, down.data() + reach + 1, deadZone, columns - 2 * (reach + 1),
                      edges.magnitudes.data() + first, edges.sectors.data() + first);
    }
    return 1;
}

// From the histogram of the magnitudes: the higher the threshold, the stronger the edges.
zResult findMagnitudes(const ContourSettings& settings, const EdgeMap& map, EdgeCells& edges) {
    struct Histogram {
        std::array<z64s, mostMagnitude> counts{};
        void operator+=(const Histogram& other) {
            for (z64u i = 0; i < counts.size(); ++i) counts[i] += other.counts[i];
        }
    } histogram;
    TRY(sumInBands(settings.queue, map.rows, histogram, [&](z64s begin, z64s end, Histogram& band) {
        for (z64s i = begin * map.columns; i < end * map.columns; ++i) ++band.counts[z64u(map.magnitudes[i])];
    }));
    histogram.counts[0] = 0; // no edges
    z64s total = 0;
    for (const z64s count : histogram.counts) total += count;
    const auto magnitudeAt = [&](z64f share) { // the largest that this many edges don't exceed
        z64s below = 0;
        z32s magnitude = 0;
        for (z32s i = 1; i < mostMagnitude && total > 0; ++i) {
            below += histogram.counts[z64u(i)];
            if (below > z64s(share * z64f(total))) break;
            magnitude = i;
        }
        return magnitude;
    };
    const z64f weak = 1 - 0.5 * 0.04 / (0.04 + settings.threshold);
    edges.lowMagnitude = magnitudeAt(weak) / 2;
    edges.seedMagnitudes[0] = magnitudeAt(weak + (1 - weak) / 1.5);
    edges.seedMagnitudes[1] = magnitudeAt(weak + (1 - weak) / 2.5);
    edges.seedMagnitudes[2] = edges.lowMagnitude;
    return 1;
}

struct Gradient {
    z32s across = 0, down = 0;
};
Gradient gradientSums(const Map<z8u>& image, z64s x, z64s y) {
    Gradient sums;
    if (x < 4 || y < 4 || x >= image.columns - 4 || y >= image.rows - 4) return sums;
    for (z64s i = -3; i <= 3; ++i)
        for (z64s j = 1; j <= 3; ++j) {
            sums.across += image.at(y + i, x + j) - image.at(y + i, x - j);
            sums.down += image.at(y + j, x + i) - image.at(y - j, x + i);
        }
    return sums;
}

// How much of a gradient belongs to light that rises on both sides of the edge as well.
z64f lightAround(const Map<z8u>& image, z64s x, z64s y, zPoint32s step) {
    constexpr z64f away = 9; // pixels
    const z64f length = std::hypot(step.x, step.y);
    const z64s steps = std::lround(away / length);
    const auto riseAt = [&](z64s t) {
        const Gradient sums = gradientSums(image, x + t * step.x, y + t * step.y);
        return (sums.across * step.x + sums.down * step.y) / length;
    };
    return std::max(std::min(riseAt(steps), riseAt(-steps)), 0.0);
}

// Each cell of a row takes the strongest edge that is the highest along its own direction, and stands out of
// the noise.
void fillCells(const Map<z8u>& image, const EdgeMap& map, z64f leastGradient, z64s cellRow,
               EdgeCells& edges) {
    z64s steps[8];
    for (z64s s = 0; s < 8; ++s) steps[s] = sectorSteps[s].y * map.columns + sectorSteps[s].x;
    for (z64s y = std::max(cellRow * contourCell, border);
         y < std::min((cellRow + 1) * contourCell, map.rows - border); ++y)
        for (z64s x = border; x < map.columns - border; ++x) {
            const z16s* p = map.magnitudes.data() + y * map.columns + x;
            if (*p <= edges.lowMagnitude) continue;
            const Sector sector = map.sectors[p - map.magnitudes.data()];
            const z64s step = steps[sector];
            if (*p < p[step] || *p < p[-step] || *p < p[2 * step] || *p < p[-2 * step]) continue;
            EdgeCell& cell = edges.cells[cellRow * edges.columns + x / contourCell];
            if (*p > cell.magnitude &&
                gradientAt(image, x, y) > leastGradient + lightAround(image, x, y, sectorSteps[sector]))
                cell = {.magnitude = *p, .sector = sector};
        }
}

// ---- tracing

// The next cells along an edge, the nearest first, for edges whose brightness rises in sectors 0 and 4, 1 and
// 5, ...
constexpr zPoint32s walks[4][10] = {
    {{0, 1}, {1, 1}, {-1, 1}, {0, 2}, {1, 2}, {-1, 2}, {0, 3}, {1, 3}, {-1, 3}, {0, 4}},
    {{-1, 1}, {0, 1}, {-1, 0}, {-2, 2}, {-1, 2}, {-2, 1}, {-3, 3}, {-2, 3}, {-3, 2}, {-4, 4}},
    {{1, 0}, {1, 1}, {1, -1}, {2, 0}, {2, 1}, {2, -1}, {3, 0}, {3, 1}, {3, -1}, {4, 0}},
    {{1, 1}, {1, 0}, {0, 1}, {2, 2}, {2, 1}, {1, 2}, {3, 3}, {2, 3}, {3, 2}, {4, 4}}};

class ChainTracer {
public:
    explicit ChainTracer(EdgeCells& edges) : edges_(edges) {}

    // Both ways from a seed. Chains that are too short or weak are dropped, and their cells stay used.
    zResult trace(z64s seed, z32s threshold, CellChains& traced) {
        const zPoint32s along = walks[edges_.cells[seed].sector & 3][0];
        strength_ = 0;
        TRY(walk(seed, along, threshold, ahead_));
        behind_.clear();
        if (ahead_.size() <= leastCells || !isBack(seed, ahead_[ahead_.size() - 1]))
            TRY(walk(seed, {-along.x, -along.y}, threshold, behind_));
        edges_.cells[seed].isUsed = true;
        const z64s count = ahead_.size() + behind_.size() + 1;
        if (count <= leastCells || strength_ <= 8 * edges_.lowMagnitude) return 1;
        TRY(traced.chains.append({traced.indexes.size(), count}));
        for (z64s i = behind_.size() - 1; i >= 0; --i) TRY(traced.indexes.append(behind_[i]));
        TRY(traced.indexes.append(z32s(seed)));
        for (const z32s cell : ahead_) TRY(traced.indexes.append(cell));
        return 1;
    }

private:
    static constexpr z64s leastCells = 8;

    // Until the edge ends, or has come back to the seed: from there, the way leads to other edges.
    zResult walk(z64s seed, zPoint32s direction, z32s threshold, Buffer<z32s>& cells) {
        cells.clear();
        for (z64s cell = seed;;) {
            const z64s next = nextOf(cell, &direction, threshold);
            edges_.cells[cell].isUsed = true;
            if (next < 0) return 1;
            if (cells.size() > leastCells && isBack(seed, cell) &&
                squaredDistance(seed, next) >= squaredDistance(seed, cell))
                return 1;
            strength_ += edges_.cells[cell].magnitude;
            TRY(cells.append(z32s(next)));
            cell = next;
        }
    }
    bool isBack(z64s seed, z64s cell) const {
        const z32s turn = (edges_.cells[cell].sector - edges_.cells[seed].sector) & 7;
        return squaredDistance(seed, cell) <= 8 && std::min(turn, 8 - turn) <= 1;
    }
    z64s squaredDistance(z64s a, z64s b) const {
        const z64s x = a % edges_.columns - b % edges_.columns, y = a / edges_.columns - b / edges_.columns;
        return x * x + y * y;
    }
    // First among cells of nearly the same sector, then among weaker ones that turn more.
    z64s nextOf(z64s from, zPoint32s* direction, z32s threshold) const {
        const EdgeCell& cell = edges_.cells[from];
        const auto& steps = walks[cell.sector & 3];
        const z32s side = direction->x * steps[0].x + direction->y * steps[0].y >= 1 ? 1 : -1;
        for (const z32s mostTurn : {1, 2}) {
            const z32s least = std::max(threshold / mostTurn, edges_.lowMagnitude);
            if (cell.magnitude <= least) continue;
            for (const zPoint32s& step : steps) {
                const z64s x = from % edges_.columns + side * step.x,
                           y = from / edges_.columns + side * step.y;
                if (x < 1 || y < 1 || x >= edges_.columns - 1 || y >= edges_.rows - 1) continue;
                const EdgeCell& next = edges_.cells[y * edges_.columns + x];
                const z32s turn = (next.sector - cell.sector) & 7;
                if (next.isUsed || next.magnitude <= least || std::min(turn, 8 - turn) > mostTurn) continue;
                const auto [weaker, stronger] = std::minmax(next.magnitude, cell.magnitude);
                if (4 * weaker < stronger) continue; // noise beside an edge
                *direction = {side * step.x, side * step.y};
                return y * edges_.columns + x;
            }
        }
        return -1;
    }

    EdgeCells& edges_;
    Buffer<z32s> ahead_, behind_;
    z64s strength_ = 0;
};

}

// The gradient at a pixel, from the sums of 3 x 7 pixels at either side. In absolute terms it is the highest
// where the edge is; relative to the brightness, on its dark side.
z64f gradientAt(const Map<z8u>& image, z64s x, z64s y) {
    const Gradient sums = gradientSums(image, x, y);
    return std::hypot(z64f(sums.across), z64f(sums.down));
}

zResult findEdgeCells(const ContourSettings& settings, const Map<z8u>& image, EdgeCells& edges) {
    EdgeMap map{.rows = image.rows, .columns = image.columns};
    TRY(map.magnitudes.allocate(image.count()));
    TRY(map.sectors.allocate(image.count()));
    TRY(runInBands(settings.queue, image.rows, [&](z64s begin, z64s end) -> zResult {
        constexpr z64s blockRows = 64; // stays in the cache
        for (z64s y = begin; y < end; y += blockRows)
            TRY(findEdges(image, settings.deadZone, y, std::min(y + blockRows, end), map));
        return 1;
    }));
    TRY(findMagnitudes(settings, map, edges));
    edges.rows = image.rows / contourCell + 2;
    edges.columns = image.columns / contourCell + 2;
    TRY(edges.cells.allocate(edges.rows * edges.columns));
    const z64f leastGradient = 4 * std::sqrt(42.0) * std::max(noiseOf(image), 1.0); // of sums of 42 pixels
    TRY(runInBands(settings.queue, edges.rows,
                   [&](z64s row) { fillCells(image, map, leastGradient, row, edges); }));
    return 1;
}

zResult traceChains(EdgeCells& edges, CellChains& traced) {
    constexpr z64s margin = 4;
    ChainTracer tracer(edges);
    for (const z32s threshold : edges.seedMagnitudes)
        for (z64s y = margin; y < edges.rows - margin; ++y)
            for (z64s x = margin; x < edges.columns - margin; ++x) {
                const z64s seed = y * edges.columns + x;
                const EdgeCell& cell = edges.cells[seed];
                if (!cell.isUsed && cell.magnitude > threshold) TRY(tracer.trace(seed, threshold, traced));
            }
    return 1;
}
