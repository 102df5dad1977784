// The connected areas of a map: pixels of one value that hang together along rows and columns.
//
//     Owned<zArray2> numbers; // z32s: the area of each pixel
//     Buffer<NumberedArea> areas;
//     TRY(findAreas(queue, mapOf<z16s>(map), numbers, areas));
//
// Areas are numbered by their first pixels, row by row.
#pragma once

#include "Filtering/MapRegion.h"
#include "Platform/Class.h"

struct RvoJobQueue;

struct NumberedArea {
    z64s first = 0; // its first pixel
    z64s pixels = 0;
    MapRegion box;
    z16s value = 0;

    template <class T> bool touchesBorder(const Map<T>& map) const {
        return box.x0 == 0 || box.y0 == 0 || box.x1 == map.columns || box.y1 == map.rows;
    }
};

// Maps have less than 2^31 pixels.
zResult findAreas(RvoJobQueue* queue, const Map<z16s>& values, Owned<zArray2>& numbers,
                  Buffer<NumberedArea>& areas);
