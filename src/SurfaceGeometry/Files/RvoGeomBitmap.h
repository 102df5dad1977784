// Height maps as pictures.
#pragma once

#include "Platform/zImage.h"

// The colours of the difference palette over the middle 90 % of a map's heights, which are z16s, z32s or
// z32f: a dent can be as blue as a hole. examples/report.cpp chooses the range. For any other map the image
// is null, no file is written, and both succeed.
SXL_API zResult RvoGeomCommon_CreateBitmap(zImage** image, const zArray2* map, zPoint3d64f scale);
SXL_API zResult RvoGeomCommon_StoreHeightmapToBitmap(const zArray2* map, zPoint3d64f scale,
                                                     const char* fileName);

// Paints a frame into a picture of at least 12 x 12 pixels of three bytes, rows without padding.
SXL_API zResult RvoGeomCommon_DrawBorderLines(z8u* picture, z32s width, z32s height);
