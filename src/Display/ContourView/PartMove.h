// Where the part lies, compared with the one that was drawn on.
//
// What isn't found where it was drawn may have moved with everything else, and something that looks like it
// may lie nearer now: the next bore of a row. The other drawn elements tell.
#pragma once

#include "Display/ContourView/PlaneContour.h"

// How far both ends of a stretch are from something else that has about the same outside there. 0 when there
// is none.
z64f distanceToLookalike(const PlaneContour& contour, const ContourStretch& stretch);

struct DrawnMark {
    zPoint64f place, outside;      // where it was drawn
    const RvoElementItem* element; // that it belongs to
};

struct PartMove {
    z64f cos = 1, sin = 0;
    zPoint64f shift = {};

    zPoint64f turned(zPoint64f p) const { return {cos * p.x - sin * p.y, sin * p.x + cos * p.y}; }
    zPoint64f moved(zPoint64f p) const { return turned(p) + shift; }
};

class PartMoves {
public:
    // `reach`: how far it may have moved.
    zResult read(const PlaneContour& contour, const Buffer<DrawnMark>& marks, z64f reach);
    // None for elements that are where they were, and for those that the others can't tell about.
    PartMove moveOf(const RvoElementItem* element) const;

private:
    // A cell for each turn and shift that is tried.
    static constexpr z32s turns = 10, shifts = 10; // to either side
    static constexpr z32s width = 2 * shifts + 1, cells = (2 * turns + 1) * width * width;
    static constexpr z32s cellOf(z32s turn, z32s x, z32s y) {
        return ((turn + turns) * width + y + shifts) * width + x + shifts;
    }
    bool fits(z64s mark, z32s cell) const { return fits_[mark * cells + cell] != 0; }

    Items<const DrawnMark> marks_;
    z64f step_ = 0;    // of the shifts
    Buffer<z8u> fits_; // whether a mark is on the contour, for each mark and cell; empty when all have stayed
    Buffer<z32s> sums_; // over the marks
};
