// Points in the cubes of a grid, to find those around a place. Add all of them, sort them, then search.
//
//     PointCells cells(size);
//     TRY(cells.add(place, number)); // ...
//     TRY(cells.sort(queue));
//     cells.around(place, [&](z32s number, zPoint3d64f place) { ... });
#pragma once

#include "Platform/Numbers.h"
#include "Utilities/DigitSort.h"
#include "Utilities/Geometry/Vector.h"

#include <algorithm>

class PointCells {
public:
    explicit PointCells(z64f size) : size_(size) {}

    zResult add(zPoint3d32f place, z32s point) {
        return entries_.append({cellOf(toDouble(place)), point, place});
    }
    zResult sort(RvoJobQueue* queue) {
        Buffer<Entry> scratch;
        TRY(scratch.allocate(entries_.size()));
        TRY(sortByDigits(queue, entries_, scratch, ~z64u(0), [](const Entry& entry) { return entry.cell; }));
        const auto beginsCell = [&](z64s i) { return i == 0 || entries_[i].cell != entries_[i - 1].cell; };
        z64s count = 0;
        for (z64s i = 0; i < entries_.size(); ++i) count += beginsCell(i);
        TRY(cells_.reserve(count));
        for (z64s i = 0; i < entries_.size(); ++i)
            if (beginsCell(i)) TRY(cells_.append({entries_[i].cell}));

        while (z64s(1) << slotBits_ < 2 * count) ++slotBits_;
        TRY(slots_.allocate(z64s(1) << slotBits_));
        for (z32s i = 0; i < count; ++i) slots_[slotOf(cells_[i].number)] = i + 1;
        return runInBands(queue, count, [&](z64s i) { lookAround(cells_[i]); });
    }
    // Numbers the points anew, those near one another together. Calls use(old, new) for each.
    template <class Use> zResult renumber(RvoJobQueue* queue, Use&& use) {
        return runInBands(queue, entries_.size(),
                          [&](z64s i) { use(std::exchange(entries_[i].point, z32s(i)), z32s(i)); });
    }

    // Calls visit(point, place) for all of the cube around a place and of those beside it.
    template <class Visit> void around(zPoint3d64f middle, Visit&& visit) const {
        Cell empty = {cellOf(middle)};
        const z32s known = slots_[slotOf(empty.number)];
        if (!known) lookAround(empty);
        for (const Range& row : known ? cells_[known - 1].rows : empty.rows)
            for (z32s i = row.begin; i < row.end; ++i) visit(entries_[i].point, toDouble(entries_[i].place));
    }

private:
    struct Entry {
        z64u cell;
        z32s point;
        zPoint3d32f place;
    };
    struct Range {
        z32s begin, end;
    };
    struct Cell {
        z64u number;
        Range rows[9] = {}; // entries around it: the numbers of three cubes along x follow each other
    };

    static constexpr z32s axisBits = 21;

    z64u cellOf(zPoint3d64f p) const {
        const auto number = [this](z64f value) {
            constexpr z32s half = 1 << (axisBits - 1);
            return z64u(clampAround0(toInt32(std::floor(value / size_)), half - 2) + half);
        };
        return number(p.z) << (2 * axisBits) | number(p.y) << axisBits | number(p.x);
    }
    void lookAround(Cell& cell) const {
        const auto firstFrom = [this](z64u number) {
            const auto isBefore = [](const Entry& entry, z64u cell) { return entry.cell < cell; };
            return z32s(std::lower_bound(entries_.begin(), entries_.end(), number, isBefore) -
                        entries_.begin());
        };
        constexpr z64u row = z64u(1) << axisBits, layer = row << axisBits;
        Range* next = cell.rows;
        for (const z64u z : {cell.number - layer, cell.number, cell.number + layer})
            for (const z64u middle : {z - row, z, z + row})
                *next++ = {firstFrom(middle - 1), firstFrom(middle + 2)};
    }
    // Where a cube stands in the table, or could.
    z64u slotOf(z64u cell) const {
        z64u slot = cell * 0x9E3779B97F4A7C15 >> (64 - slotBits_);
        while (slots_[z64s(slot)] && cells_[slots_[z64s(slot)] - 1].number != cell)
            slot = (slot + 1) & (z64u(slots_.size()) - 1);
        return slot;
    }

    z64f size_;
    Buffer<Entry> entries_;
    Buffer<Cell> cells_; // those with points
    Buffer<z32s> slots_; // their hash table: 1 more than the index in cells_, or 0
    z32s slotBits_ = 1;
};
