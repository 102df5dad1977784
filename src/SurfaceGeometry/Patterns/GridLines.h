// The lines of a coarse grid, measured piece by piece.
//
// Phases from a spectrum suffer from what lies behind the border, over a line or two: with few lines in view
// that is nearly everywhere. Here a wave is fitted to the grey values across each piece of a line between its
// crossings, up to the border. Polynomials follow the pieces from the middle of the image outwards.
#pragma once

#include "Filtering/RvoPolynomMap.h"
#include "Platform/Class.h"

// In masks: a gap that was closed. It belongs to the board, but its grey value means nothing.
constexpr z16s filledPixel = 30000;
constexpr bool hasGrey(z16s mask) { return mask > 0 && mask != filledPixel; }

struct GridArea {
    z64s x0 = 0, y0 = 0, x1 = 0, y1 = 0; // x1 and y1 lie behind it
};

class GridLines {
public:
    // Takes the grey values, which are 0 or more.
    zResult take(const Map<zPoint3d32f>& image, const Map<z16s>& mask, const GridArea& area);
    // The x and y of the points tell the place on the board. Dark lines lie at whole multiples of the
    // spacing, bright ones halfway between them. In the middle of the area they have to be right within a
    // quarter of a line; afterwards they are so everywhere. Without success they stay as they are.
    zResult correct(const Map<zPoint3d32f>& points, z64f spacing, z32s mostOrder);
    // Whether there were enough lines, where the points say now.
    bool isCorrected() const { return isCorrected_; }

private:
    z64f unitX(z64f x) const { return (2 * x - z64f(columns_ - 1)) / z64f(columns_ + rows_); }
    z64f unitY(z64f y) const { return (2 * y - z64f(rows_ - 1)) / z64f(columns_ + rows_); }
    bool findBrightness();
    zResult begin(const Map<zPoint3d32f>& points, z64f spacing);
    zResult measure(z64f reach, Owned<zArray1> (&places)[2]);
    zResult fit(z32s order, zArray1* places, RvoPolynomial* form);
    zResult follow(zArray1* places, RvoPolynomial* form, z32s mostOrder, z32s* lines, z64f* variance);
    void placePoints(const Map<zPoint3d32f>& points, z64f spacing) const;

    GridArea area_;
    z64s step_ = 1, columns_ = 0, rows_ = 0; // of the samples
    Buffer<z32f> greys_;                     // below 0 without data
    bool areBright_ = false;
    Owned<RvoPolynomMap> fitter_;
    Owned<RvoPolynomial> forms_[2]; // the place on the board, in lines: whole numbers in the middle of each
    Owned<RvoPolynomial> light_;    // between the lines
    bool isCorrected_ = false;
};
