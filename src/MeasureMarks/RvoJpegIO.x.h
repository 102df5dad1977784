// What the two halves of the JPEG codec share.
#pragma once

#include "MeasureMarks/RvoJpegIO.h"

#include <utility>

struct RvoJpegIO : zObject {
    RvoGlobalParams* params = nullptr;
    Owned<zImage> image;   // the one decoded last
    Owned<zArray1> buffer; // the stream encoded last
    z32s quality = 75;
    z32s position = 0; // in the stream, for the message about its end
    bool ok = true;    // nothing was reported since a stream was begun
};

// Decodes a stream into the codec's image, which is null afterwards when the stream holds no frame.
zResult RvoJpegDecode_ReadImage(RvoJpegIO* codec, const z8u* data, z64s size);
// Appends the whole stream of an image.
zResult RvoJpegEncode_WriteImage(RvoJpegIO* codec, const zImage* image, Buffer<z8u>& stream);

// The order of coefficients in a stream: along the diagonals of the block, row by row numbers as results.
constexpr z8u zigzag[64] = {0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,
                            12, 19, 26, 33, 40, 48, 41, 34, 27, 20, 13, 6,  7,  14, 21, 28,
                            35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51,
                            58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63};

// Both transforms leave their last scaling to the quantisation: close to 1 / (8 a(u) a(v)), where a(0) = 1
// and a(n) = sqrt(2) cos(n pi / 16). Changing a digit changes the files that are written.
constexpr z64f transformScale[64] = {
    0.12500, 0.09012, 0.09568, 0.10630, 0.12500, 0.15909, 0.23097, 0.45306, //
    0.09012, 0.06497, 0.06897, 0.07664, 0.09012, 0.11470, 0.16652, 0.32664, //
    0.09568, 0.06897, 0.07322, 0.08136, 0.09568, 0.12177, 0.17678, 0.34676, //
    0.10630, 0.07664, 0.08136, 0.09040, 0.10630, 0.13530, 0.19642, 0.38530, //
    0.12500, 0.09012, 0.09568, 0.10630, 0.12500, 0.15909, 0.23097, 0.45306, //
    0.15909, 0.11470, 0.12177, 0.13530, 0.15909, 0.20249, 0.29397, 0.57664, //
    0.23097, 0.16652, 0.17678, 0.19642, 0.23097, 0.29397, 0.42678, 0.83715, //
    0.45306, 0.32665, 0.34676, 0.38530, 0.45306, 0.57664, 0.83715, 1.64213};

// Their multipliers: cos(pi / 4), 0.5 / cos(pi / 8) and 0.5 / cos(3 pi / 8).
constexpr z64f dctCos4 = 0.7071067811865476, dctCos8 = 0.541196100146197, dctCos38 = 1.3065629648763764;
