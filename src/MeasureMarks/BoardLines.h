// Measures the lines between the squares of a checker board along their whole length.
//
// A corner rests on the few pixels around it. The edges between corners hold the rest of what an image says
// about the board's place, and with noise most of it.
#pragma once

#include "MeasureMarks/CheckerCorners.h"

// A place on a line. Only its distance from the line was measured: along the line it may lie anywhere.
struct LinePlace {
    z64f x, y;   // pixels
    z64f line;   // column or row of the grid
    z64f width;  // from line to line, in pixels
    z64f weight; // pixels of the edge
    z32s side;   // 1: bright towards the next line, -1: dark, 0: a corner, which has both
    bool isColumn;
};

// Also follows the lines from the grid's outermost corners outwards, as far as their edges can be seen.
zResult findLinePlaces(RvoJobQueue* queue, const Map<z8u>& image, const CheckerGrid& grid,
                       Buffer<LinePlace>& places);
