// A plane board as a camera with a lens sees it.
//
// A few numbers describe where every point of an image lies on the board. They rest on all of its lines, so
// noise hardly moves them, and they hold beside the lines that were found, too.
#pragma once

#include "MeasureMarks/BoardLines.h"

class BoardModel {
public:
    // `middle` and `size` are those of the image, in pixels. False when the places don't make a board.
    // Afterwards only those that belong to it are left. A strict fit leaves out more.
    bool fit(RvoJobQueue* queue, const CheckerGrid& grid, Buffer<LinePlace>& places, zPoint64f middle,
             z64f size, bool isStrict);

    // Columns and rows of the grid. False where the board's plane is seen from the side, or not at all.
    bool boardAt(zPoint64f pixel, zPoint64f& board) const { return boardAt(values_, pixel, board); }
    z64f deviation() const { return deviation_; } // of the places, in pixels

private:
    // The plane (8), by how many pixels bright squares look larger, and the lens.
    static constexpr z32s plane = 8, growth = 8, bend = 9, tangent = 10, farBend = 12, count = 14;

    bool fitPlane(const CheckerGrid& grid);
    z64f missOf(const z64f* values, const LinePlace& place) const; // pixels
    bool step(RvoJobQueue* queue, const Buffer<LinePlace>& places, z32s unknowns);
    bool boardAt(const z64f* values, zPoint64f pixel, zPoint64f& board) const;

    zPoint64f middle_, origin_;
    z64f size_ = 1, deviation_ = 0;
    z64f values_[count] = {};
};
