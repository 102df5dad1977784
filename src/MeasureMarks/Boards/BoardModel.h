// A plane board as a camera with a lens sees it.
//
// A few numbers describe where every point of an image lies on the board. They rest on all of its corners, so
// noise hardly moves them, and they hold beside those that were found, too.
#pragma once

#include "MeasureMarks/Boards/CheckerCorners.h"

class BoardModel {
public:
    // `middle` and `size` are those of the image, in pixels. 0 when the corners don't make a board. A
    // strict fit leaves out more of them.
    zResult fit(const CheckerGrid& grid, zPoint64f middle, z64f size, bool isStrict);

    // Columns and rows of the grid. False where the board's plane is seen from the side, or not at all.
    bool boardAt(zPoint64f pixel, zPoint64f& board) const { return boardAt(values_, pixel, board); }

private:
    struct Corner {
        zPoint64f pixel, board;
    };
    // The plane (8) and the lens.
    static constexpr z32s plane = 8, bend = 8, tangent = 9, farBend = 11, count = 13;

    bool fitPlane();
    bool step(z32s unknowns);
    bool boardAt(const z64f* values, zPoint64f pixel, zPoint64f& board) const;

    Buffer<Corner> corners_;
    zPoint64f middle_, origin_;
    z64f size_ = 1;
    z64f values_[count] = {};
};
