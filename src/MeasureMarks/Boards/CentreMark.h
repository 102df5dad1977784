// Finds the round mark in one of the squares of a checker board.
#pragma once

#include "MeasureMarks/Boards/CheckerCorners.h"
#include "Utilities/Fits/ConicFit.h"

struct CentreMark {
    bool isFound = false;
    z32s row = 0, column = 0; // of the corner before the square
    FittedConic outline;      // pixels
    z64f radius = 0;          // squares

    bool isSure() const { return isFound && radius > 0.0841; } // smaller ones are specks
};

// A mark has the other colour than its square and a radius of 0.06 to 0.4 squares. The largest one counts;
// when another one has about its size, none does.
zResult findCentreMark(RvoJobQueue* queue, const Map<z8u>& image, const CheckerGrid& grid, CentreMark& mark);
