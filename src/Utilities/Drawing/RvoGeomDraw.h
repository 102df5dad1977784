// Drawing into masks (z16s) and height maps (z32s).
//
// Mask shapes only mark pixels that are valid, those with a mask above 0. Surfaces work like a depth buffer:
// they write where the mask is 0 and where they lie higher than what is there.
#pragma once

#include "Platform/zBase.h"

struct RvoPixelRect {
    z32s x, y, width, height;
};
// Clips a rectangle to a map. One that misses the map becomes the whole map.
SXL_API zResult RvoGeomCommon_CheckRegion(RvoPixelRect* region, z32s mapWidth, z32s mapHeight);

// ---- shapes in a mask

SXL_API zResult RvoGeomCommon_DrawMaskRect(z16s* mask, z32s width, z32s height, zPoint32s start,
                                           zPoint32s end,
                                           z16s value); // without the end's column and row
// Turned about its centre by an angle in degrees. From 0.01 degrees on it has its end's column and row, too.
SXL_API zResult RvoGeomCommon_DrawRotateMaskRect(zArray2* mask, zPoint32s start, zPoint32s end, z64f angle,
                                                 z16s value);
SXL_API zResult RvoGeomCommon_DrawMaskTriangle(z16s* mask, z32s width, z32s height, zPoint32f a, zPoint32f b,
                                               zPoint32f c, z16s value);

// ---- surfaces

// Corners are pixels and raw heights. Reorders the three.
SXL_API zResult RvoGeomCommon_DrawHeightTriangle(zArray2* heights, zArray2* mask, zPoint3d32f* corners,
                                                 z16s maskValue);
// The upper half of a sphere, in physical units with the origin in the middle of the map.
SXL_API zResult RvoGeomCommon_DrawHeightSphereSurface(zArray2* heights, zArray2* mask,
                                                      const zPoint3d64f* centre, z64f radius,
                                                      const zPoint3d64f* scale, z16s maskValue);
