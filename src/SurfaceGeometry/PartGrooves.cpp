#include "SurfaceGeometry/PartGrooves.h"

#include "Filtering/ConnectedAreas.h"
#include "Filtering/LabelGrowth.h"
#include "SurfaceGeometry/PartNoise.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

namespace {

constexpr z16s groove = -1;

struct Line { // what the pixels of a groove add up to
    z64f pixels = 0, x = 0, y = 0, xx = 0, xy = 0, yy = 0;
    zPoint64f start = {}, end = {}, way = {}; // places count in pixels
    z64f length = 0, width = 0;

    void add(z64f u, z64f v) {
        pixels += 1, x += u, y += v;
        xx += u * u, xy += u * v, yy += v * v;
    }
    void fit() {
        const z64f u = x / pixels, v = y / pixels, a = xx / pixels - u * u, b = yy / pixels - v * v,
                   c = xy / pixels - u * v, root = std::hypot(a - b, 2 * c),
                   angle = std::atan2(2 * c, a - b) / 2;
        length = std::sqrt(6 * (a + b + root));
        width = std::sqrt(6 * std::max(a + b - root, 0.0));
        way = {std::cos(angle), std::sin(angle)};
        start = {u - length / 2 * way.x, v - length / 2 * way.y};
        end = {u + length / 2 * way.x, v + length / 2 * way.y};
    }
};

class Grooves {
public:
    Grooves(RvoJobQueue* queue, const Map<z32s>& heights, const PartSearch& search, const Map<z16s>& labels)
        : queue_(queue), heights_(heights), search_(search), labels_(labels) {
        const z64f rowsPerColumn = search.scale.x / search.scale.y;
        for (z32s scale = 0; scale < scales; ++scale)
            for (z32s i = 0; i < directions; ++i) {
                const z64f angle = i * std::numbers::pi / directions;
                const z64s x = std::lround(reaches[scale] * std::cos(angle)),
                           y = std::lround(reaches[scale] * std::sin(angle) * rowsPerColumn);
                away_[scale][i] = y * labels.columns + x;
            }
        farthest_ = z64s(2 * reaches[scales - 1] * std::max(rowsPerColumn, 1.0)) + 2;
    }

    zResult split(z32s& count) {
        TRY(pixels_.allocate(count + 1));
        for (z64s i = 0; i < labels_.count(); ++i) ++pixels_[labels_.data[i]];
        TRY(measurePartNoise(heights_, labels_, noise_));
        TRY(makeMap<z16s>(coreMap_, labels_.rows, labels_.columns));
        core_ = mapOf<z16s>(coreMap_);
        TRY(runInBands(queue_, labels_.rows, [&](z64s y) {
            std::copy_n(labels_.row(y), labels_.columns, core_.row(y));
            if (y >= farthest_ && y < labels_.rows - farthest_) markRow(y);
        }));
        Buffer<z64s> grooves;
        TRY(grooves.allocate(count + 1));
        for (z64s i = 0; i < core_.count(); ++i)
            if (core_.data[i] == groove) ++grooves[labels_.data[i]];
        bool exists = false;
        for (z32s i = 1; i <= count; ++i) exists |= z64f(grooves[i]) >= shortest * sizeOf(i);
        if (!exists) return 1;
        closeGaps();
        TRY(extendLines());
        return separate(count);
    }

private:
    static constexpr z32s scales = 3, directions = 8;
    static constexpr z64f reaches[scales] = {2, 4, 8}; // from the middle of a groove to its side, pixels
    static constexpr z64f shortest = 0.15;             // groove, of the size of a part

    z64f sizeOf(z32s part) const { return std::sqrt(z64f(pixels_[part])); }

    void markRow(z64s y) const {
        for (z64s x = farthest_; x < labels_.columns - farthest_; ++x)
            if (const z64s i = y * labels_.columns + x; labels_.data[i] > 0 && isGroove(i))
                core_.data[i] = groove;
    }
    // Whether the part is level on both sides, and a little lower between them.
    bool isGroove(z64s i) const {
        constexpr z64f widest = 0.05, steepest = 1.3, shallowest = 0.25, leastSteps = 2.5;
        const z64f pitch = search_.scale.x / search_.scale.z;
        const z16s own = labels_.data[i];
        for (z32s scale = 0; scale < scales; ++scale) {
            const z64f reach = reaches[scale];
            if (scale > 0 && reach > widest * sizeOf(own)) break;
            const z64f least = std::max({shallowest * reach * pitch, 5 * noise_, leastSteps}),
                       most = steepest * reach * pitch;
            for (const z64s away : away_[scale]) {
                const z64s a = i - away, b = i + away, c = a - away, d = b + away;
                const z64f depth = std::min(heights_.data[a], heights_.data[b]) - z64f(heights_.data[i]);
                if (depth < least || depth > most) continue;
                if (labels_.data[a] == own && labels_.data[b] == own && labels_.data[c] == own &&
                    labels_.data[d] == own &&
                    std::abs(z64f(heights_.data[c]) - heights_.data[a]) < depth / 2 &&
                    std::abs(z64f(heights_.data[d]) - heights_.data[b]) < depth / 2)
                    return true;
            }
        }
        return false;
    }

    // Then the pixels of a groove hang together along rows and columns.
    void closeGaps() const {
        constexpr z64s widest = 3;
        constexpr z16s closed = -2;
        const z64s columns = labels_.columns;
        const auto close = [&](z64s from, z64s direction) {
            z64s away = 1;
            while (away < widest && core_.data[from + away * direction] != groove &&
                   labels_.data[from + away * direction] == labels_.data[from])
                ++away;
            if (core_.data[from + away * direction] != groove) return;
            while (--away > 0) core_.data[from + away * direction] = closed;
        };
        for (z64s y = farthest_; y < labels_.rows - farthest_; ++y)
            for (z64s x = farthest_; x < columns - farthest_; ++x)
                if (const z64s i = y * columns + x; core_.data[i] == groove)
                    for (const z64s direction : {z64s(1), columns - 1, columns, columns + 1})
                        close(i, direction), close(i, -direction);
        for (z64s i = core_.count() - columns - 2; i > 0; --i) {
            if (core_.data[i] >= 0) continue;
            core_.data[i] = groove;
            z16s* const below = &core_.data[i + columns];
            if (*below > 0 && (below[-1] == groove || below[1] == groove)) *below = groove;
        }
    }

    // The last of a groove can't be seen where it meets a rim that is broken as well, nor where one of the
    // parts is higher.
    zResult extendLines() {
        constexpr z64f straight = 0.04, ragged = 3;
        constexpr z64f fewest = 4;
        Owned<zArray2> numbers;
        Buffer<ConnectedArea> areas;
        Buffer<Line> lines;
        TRY(findAreas(queue_, core_, numbers, areas));
        TRY(lines.allocate(areas.size()));
        const Map<z32s> areaOf = mapOf<z32s>(numbers);
        for (z64s y = 0; y < core_.rows; ++y)
            for (z64s x = 0; x < core_.columns; ++x)
                if (core_.at(y, x) == groove) lines[areaOf.at(y, x)].add(z64f(x), z64f(y));
        for (z64s i = 0; i < areas.size(); ++i) {
            Line& line = lines[i];
            if (line.pixels < fewest) continue;
            line.fit();
            const z16s part = labels_.data[areas[i].first];
            if (line.width > ragged + straight * line.length || line.length < shortest * sizeOf(part))
                continue;
            const zPoint64f back = {-line.way.x, -line.way.y};
            const z64f ahead = reachOf(part, line.end, line.way, line),
                       behind = reachOf(part, line.start, back, line);
            if (ahead < 0 || behind < 0) continue;
            draw(part, line.end, line.way, ahead);
            draw(part, line.start, back, behind);
        }
        return 1;
    }
    z64s pixelAt(zPoint64f from, zPoint64f way, z64f along, z64f beside) const {
        const z64s x = std::lround(from.x + along * way.x - beside * way.y),
                   y = std::lround(from.y + along * way.y + beside * way.x);
        return x < 0 || y < 0 || x >= core_.columns || y >= core_.rows ? -1 : y * core_.columns + x;
    }
    // How far it is to the outline or the next groove; -1 if that's too far. Rims are broken as widely as the
    // edges at the groove.
    z64f reachOf(z16s part, zPoint64f end, zPoint64f way, const Line& line) const {
        constexpr z64f least = 3, share = 0.35, widths = 2, farthestStep = 3;
        const z64f most = std::max(least, std::min(share * line.length, least + widths * line.width));
        const z64f steep = search_.scale.x / search_.scale.z;
        z64f plain = 0; // where nothing tells that it goes on
        for (z64f away = 2;; away += 1) {
            const z64s i = pixelAt(end, way, away, 0);
            if (i < 0 || labels_.data[i] != part || core_.data[i] == groove) return away;
            const z64s a = pixelAt(end, way, away, -3), b = pixelAt(end, way, away, 3);
            plain += a < 0 || b < 0 || std::abs(z64f(heights_.data[a]) - heights_.data[b]) < steep;
            if (plain > most || away > least + farthestStep * line.length) return -1;
        }
    }
    void draw(z16s part, zPoint64f end, zPoint64f way, z64f reach) const {
        for (z64f i = -1; i < reach + 1; i += 0.5)
            for (const z64f beside : {-0.5, 0.0, 0.5})
                if (const z64s pixel = pixelAt(end, way, i, beside);
                    pixel >= 0 && labels_.data[pixel] == part)
                    core_.data[pixel] = groove;
    }

    // Both sides of a groove reach the outline: within a part it surrounds something. One that another part
    // lies across is seen in pieces, each of which may have sides.
    zResult separate(z32s& count) {
        constexpr z64f leastShare = 0.1, leastRim = 0.5; // of a part, and of the size of a side
        Owned<zArray2> numbers, pieceNumbers;
        Buffer<ConnectedArea> areas, pieces;
        Buffer<z32s> rims, sides, isKnown;
        Buffer<z16s> labelOf;
        TRY(findAreas(queue_, labels_, pieceNumbers, pieces));
        TRY(findAreas(queue_, core_, numbers, areas));
        TRY(rims.allocate(areas.size()));
        TRY(labelOf.allocate(areas.size()));
        TRY(sides.allocate(pieces.size()));
        TRY(isKnown.allocate(pieces.size()));
        const Map<z32s> areaOf = mapOf<z32s>(numbers), pieceOf = mapOf<z32s>(pieceNumbers);
        const z64s columns = labels_.columns;
        for (z64s i = columns; i < labels_.count() - columns; ++i)
            if (const z16s own = core_.data[i]; own > 0)
                rims[areaOf.data[i]] += labels_.data[i - 1] != own || labels_.data[i + 1] != own ||
                                        labels_.data[i - columns] != own || labels_.data[i + columns] != own;
        const auto isSide = [&](z64s i) {
            const z64f pixels = z64f(areas[i].pixels);
            return areas[i].value > 0 && areas[i].pixels > search_.fewestPixels &&
                   pixels > leastShare * z64f(pixels_[areas[i].value]) &&
                   rims[i] > leastRim * std::sqrt(pixels);
        };
        for (z64s i = 0; i < areas.size(); ++i)
            if (isSide(i)) ++sides[pieceOf.data[areas[i].first]];
        const auto isSplit = [&](z32s piece) { return sides[piece] > 1; };
        const z32s before = count;
        for (z64s i = 0; i < areas.size(); ++i) {
            const z16s part = areas[i].value;
            const z32s piece = pieceOf.data[areas[i].first];
            labelOf[i] = part <= 0 || isSide(i) ? part : groove;
            if (part > 0 && isSplit(piece) && isSide(i) && std::exchange(isKnown[piece], 1) &&
                count < search_.mostParts)
                labelOf[i] = z16s(++count);
        }
        if (count == before) return 1;
        TRY(runInBands(queue_, labels_.count(), [&](z64s i) {
            if (labels_.data[i] > 0 && isSplit(pieceOf.data[i])) labels_.data[i] = labelOf[areaOf.data[i]];
        }));
        LabelGrowth growth{.passes = z32s(labels_.rows + labels_.columns)};
        TRY(growLabels(queue_, labels_, growth,
                       [](z16s own, z16s near, z64s, z64s) { return own == groove && near > 0; }));
        return runInBands(queue_, labels_.count(),
                          [&](z64s i) { labels_.data[i] = std::max(labels_.data[i], z16s(0)); });
    }

    RvoJobQueue* queue_;
    const Map<z32s>& heights_;
    const PartSearch& search_;
    const Map<z16s>& labels_;
    z64s away_[scales][directions]; // from the middle of a groove to its side, in the map
    z64s farthest_ = 0;             // pixel that is looked at, in rows and columns
    z64f noise_ = 0;                // height steps
    Buffer<z64s> pixels_;           // of each part
    Owned<zArray2> coreMap_;
    Map<z16s> core_; // labels, or `groove`
};

}

zResult splitAtGrooves(RvoJobQueue* queue, const Map<z32s>& heights, const PartSearch& search,
                       const Map<z16s>& labels, z32s& count) {
    return count > 0 ? Grooves(queue, heights, search, labels).split(count) : 1;
}
