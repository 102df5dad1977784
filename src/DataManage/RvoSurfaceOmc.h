// Height maps in files of their own, and their packed form.
#pragma once

#include "Platform/Class.h"

struct zImage;

SXL_CLASS(RvoSurfaceOmc);

// Of a map whose items and component a code of RvoArrayValue.h names.
SXL_API zResult RvoSurfaceOmc_Array2ToOmc(RvoSurfaceOmc** omc, const zArray2* map, zPoint3d64f scale,
                                          z32s code);
SXL_API zResult RvoSurfaceOmc_SaveArray2ToOmc(const zArray2* map, const char* path, zPoint3d64f scale,
                                              z32s code); // without a map it writes nothing
// A new image of zArgb with the 256 colours (z32u) over the range of heights in physical units, or over that
// of the map when it is empty.
SXL_API zResult RvoSurfaceOmc_UpdateViewImage(RvoSurfaceOmc* omc, zImage** image, const zArray1* colours,
                                              z64f low, z64f high, z32s flip);

SXL_API zArray2* RvoSurfaceOmc_Data(RvoSurfaceOmc* omc);    // z32s; stays its own
SXL_API zArray2* RvoSurfaceOmc_MaskMap(RvoSurfaceOmc* omc); // z16s; stays its own
SXL_API zPoint3d64f RvoSurfaceOmc_Scale(RvoSurfaceOmc* omc);
SXL_API z32s RvoSurfaceOmc_DepthSizeX(RvoSurfaceOmc* omc); // columns
SXL_API z32s RvoSurfaceOmc_DepthSizeY(RvoSurfaceOmc* omc);
SXL_API z32s RvoSurfaceOmc_ValidCount(RvoSurfaceOmc* omc); // of valid pixels
SXL_API z32s RvoSurfaceOmc_MinZ(RvoSurfaceOmc* omc);
SXL_API zResult RvoSurfaceOmc_Resample(RvoSurfaceOmc* omc, zPoint3d64f scale);

// Packs a z32s height map and its z16s mask. What these give out belongs to the caller.
SXL_API zResult RvoSurfaceOmc_Park(zArray1** packed, const zArray2* heights, const zArray2* mask,
                                   z32s* level);
SXL_API zResult RvoSurfaceOmc_UnPark(zArray2** heights, zArray2** mask, const void* packed, z32s width,
                                     z32s height, z32s level);
