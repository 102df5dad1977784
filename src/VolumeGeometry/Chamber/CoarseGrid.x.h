// Looks at a chamber in cells of a 60th of its radius, which is fine enough for things that lie in it.
#pragma once

#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "VolumeGeometry/Chamber/ForeignThings.x.h"

#include <cmath>
#include <numbers>

// Takes all cells of a disk around each one together. Cells beyond the border don't count.
template <class Choose> void gather(Map<z32s> from, Map<z32s> to, z64f radius, Choose&& choose) {
    std::copy_n(from.data, from.count(), to.data);
    const z64s reach = z64s(radius);
    for (z64s down = -reach; down <= reach; ++down) {
        const z64s half = z64s(std::sqrt(radius * radius - z64f(down * down)));
        for (z64s y = std::max<z64s>(0, -down); y < std::min(from.rows, from.rows - down); ++y)
            for (z64s right = -half; right <= half; ++right) {
                const z32s* const other = from.row(y + down) + right;
                z32s* const own = to.row(y);
                const z64s end = std::min(from.columns, from.columns - right);
                for (z64s x = std::max<z64s>(0, -right); x < end; ++x) own[x] = choose(own[x], other[x]);
            }
    }
}

// Whether the smaller of two sizes is at least that share of the larger one.
inline bool areAlike(z64f a, z64f b, z64f share) { return std::min(a, b) > share * std::max(a, b); }

// Square cells over a chamber and the deck around it.
class CoarseGrid {
public:
    bool surround(Map<z8u> parts, z64f finest = 60, z64s leastBlock = 1) {
        z64s top = parts.rows, bottom = 0, left = parts.columns, right = 0, count = 0;
        for (z64s y = 0; y < parts.rows; ++y)
            for (z64s x = 0; x < parts.columns; ++x) {
                if (parts.at(y, x) == besideChamber) continue;
                top = std::min(top, y), bottom = y + 1, ++count;
                left = std::min(left, x), right = std::max(right, x + 1);
            }
        if (count == 0) return false;
        const z64f wide = std::sqrt(z64f(count) / std::numbers::pi);
        const z64s margin = toInt64(wide / 2); // wider than a thing
        top_ = top - margin, left_ = left - margin;
        block = std::max<z64s>({toInt64(wide / finest), leastBlock, 1});
        radius = wide / z64f(block);
        rows = (bottom + margin - top_) / block, columns = (right + margin - left_) / block;
        return true;
    }
    // Of the cells that are known, when there is a map of these. The deck goes on beyond the map.
    zResult meansOf(Map<z32s> map, Map<z8u> known, Buffer<z32s>& cells) const {
        TRY(cells.allocate(rows * columns));
        for (z64s i = 0; i < cells.size(); ++i) {
            const z64s row = top_ + i / columns * block, column = left_ + i % columns * block;
            z64s sum = 0, count = known ? 0 : block * block;
            for (z64s y = std::max<z64s>(row, 0); y < std::min(row + block, map.rows); ++y)
                for (z64s x = std::max<z64s>(column, 0); x < std::min(column + block, map.columns); ++x) {
                    if (known && !known.at(y, x)) continue;
                    sum += map.at(y, x);
                    count += known ? 1 : 0;
                }
            cells[i] = z32s(sum / std::max<z64s>(count, 1));
        }
        return 1;
    }
    zResult middlesOf(Map<z8u> parts, Buffer<z8u>& cells) const {
        TRY(cells.allocate(rows * columns));
        for (z64s i = 0; i < cells.size(); ++i) {
            const z64s y = top_ + i / columns * block + block / 2,
                       x = left_ + i % columns * block + block / 2;
            const bool isOnMap = y >= 0 && y < parts.rows && x >= 0 && x < parts.columns;
            cells[i] = isOnMap ? parts.at(y, x) : z8u(besideChamber);
        }
        return 1;
    }

    zPoint64f middleOf(z64s row, z64s column) const { // in the map
        const z64f half = z64f(block - 1) / 2;
        return {z64f(left_ + column * block) + half, z64f(top_ + row * block) + half};
    }

    z64s cellAt(z64s row, z64s column) const { // of the map; -1 beyond the grid
        const z64s y = (row - top_) / block, x = (column - left_) / block;
        return row < top_ || column < left_ || y >= rows || x >= columns ? -1 : y * columns + x;
    }

    void mark(z64s cell, ChamberPart part, Map<z8u> parts) const {
        const z64s row = top_ + cell / columns * block, column = left_ + cell % columns * block;
        for (z64s y = std::max<z64s>(row, 0); y < std::min(row + block, parts.rows); ++y)
            for (z64s x = std::max<z64s>(column, 0); x < std::min(column + block, parts.columns); ++x)
                parts.at(y, x) = part;
    }

    z64s rows = 0, columns = 0, block = 1;
    z64f radius = 0; // of a circle as large as the chamber, in cells

private:
    z64s top_ = 0, left_ = 0;
};
