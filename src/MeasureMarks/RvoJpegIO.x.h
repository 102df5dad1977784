// What the two halves of the JPEG codec share.
#pragma once

#include "MeasureMarks/RvoJpegIO.h"
#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

#include <utility>

struct RvoJpegIO : zObject {
    RvoGlobalParams* params = nullptr;
    Owned<zImage> image;   // the one decoded last
    Owned<zArray1> buffer; // the stream encoded last
    z32s quality = 75;
    z32s position = 0; // in the stream, for the message about its end
    bool ok = true;    // nothing was reported since a stream was begun

    RvoJobQueue* queueFor(z64s pixels); // null for small pictures

private:
    Owned<RvoJobQueue> queue;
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

// Both transforms leave their last scaling to the quantisation: coefficient (u, v) differs from the one of
// the standard by the factors 8 a(u) a(v), where a(0) = 1 and a(n) = sqrt(2) cos(n pi / 16).
constexpr z64f dctScale[8] = {1.0, 1.3870398453221475, 1.3065629648763766, 1.1758756024193588,
                              1.0, 0.7856949583871022, 0.5411961001461971, 0.2758993792829431};
// Their multipliers: cos(pi / 4), 0.5 / cos(pi / 8) and 0.5 / cos(3 pi / 8).
constexpr z64f dctCos4 = 0.7071067811865476, dctCos8 = 0.541196100146197, dctCos38 = 1.3065629648763764;
