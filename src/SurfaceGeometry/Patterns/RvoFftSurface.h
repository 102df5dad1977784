// Finds the grid of lines on a calibration board in its image, and how the image is distorted.
#pragma once

#include "Platform/Declare.h"

struct RvoPolynomial;

SXL_CLASS(RvoFftSurface);

SXL_API zResult RvoFftSurface_Construct(RvoFftSurface** tool, zAlloc* allocator);

// The image is worked on as one of size x size pixels: a power of two from 64 to 32768; at first 1024.
SXL_API zResult RvoFftSurface_SetFftSize(RvoFftSurface* tool, z32s size);
SXL_API zResult RvoFftSurface_SetPolynOrder(RvoFftSurface* tool, z32s order); // of the result; at first 3
// The lowest frequency of lines, in periods over `size` pixels of the map; at first 4.
SXL_API zResult RvoFftSurface_SetMinFrequence(RvoFftSurface* tool, z64f frequency);
// The pixels that show the board. x1 and y1 are behind the last ones. One that is 100 pixels wide or high, or
// less, stands for the whole map.
SXL_API zResult RvoFftSurface_SetRange(RvoFftSurface* tool, z32s x0, z32s y0, z32s x1, z32s y1);
SXL_API zResult RvoFftSurface_SetlineSpacing(RvoFftSurface* tool, z64f spacing); // in mm; at first 0.25

// `image` is a map of zPoint3d32f with the grey values in x, `mask` one of z16s, valid above 0. Their x and
// y, and the mask, become the positions on the board. The first pair of polynomials takes positions in the
// map (mm from its centre pixel, at this scale) to the board, the second pair takes them back. 0 when that
// can't be fitted.
SXL_API zResult RvoFftSurface_RunGridMap(RvoFftSurface* tool, zArray2* image, zArray2* mask,
                                         RvoPolynomial* mapToX, RvoPolynomial* mapToY,
                                         RvoPolynomial* boardToX, RvoPolynomial* boardToY, zPoint3d64f scale);
// Whether the last run has found lines where the polynomials say.
SXL_API z32s RvoFftSurface_ProcessSuccess(RvoFftSurface* tool);
// Looks for the lines that the normals (zPoint3d16s) of a checkerboard's edges form along x and along y.
// Nothing is handed out but the status.
SXL_API zResult RvoFftSurface_RunCheckerBoard(RvoFftSurface* tool, zArray2* normals, zArray2* mask,
                                              RvoPolynomial* x, RvoPolynomial* y, zPoint3d64f scale);
