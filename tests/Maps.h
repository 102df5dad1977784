// Small maps for tests.
#pragma once

#include "Library.h"

#include <vector>

// A map of the items that item(y, x) gives.
template <class T, class Item> Owned<zArray2> mapFrom(z64s rows, z64s columns, Item&& item) {
    Owned<zArray2> map;
    EXPECT_EQ(makeMap<T>(map, rows, columns), 1);
    const Map<T> items = mapOf<T>(map);
    for (z64s y = 0; y < rows; ++y)
        for (z64s x = 0; x < columns; ++x) items.at(y, x) = item(y, x);
    return map;
}

template <class T> Owned<zArray2> mapOfRows(const std::vector<std::vector<T>>& rows) {
    return mapFrom<T>(z64s(rows.size()), z64s(rows[0].size()),
                      [&](z64s y, z64s x) { return rows[z64u(y)][z64u(x)]; });
}

template <class T> std::vector<std::vector<T>> rowsOf(const zArray2* map) {
    std::vector<std::vector<T>> rows;
    const Map<T> items = mapOf<T>(map);
    for (z64s y = 0; y < items.rows; ++y) rows.emplace_back(items.row(y), items.row(y) + items.columns);
    return rows;
}
