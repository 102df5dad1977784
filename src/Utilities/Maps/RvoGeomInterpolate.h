// Values between the items of arrays.
//
// The position isn't checked: all items that a function reads must exist. Parabolas need one item on each
// side, straight lines the next one.
#pragma once

#include "Platform/zBase.h"

// ---- maps: column x and row y, with the fractions of the way to the next ones. Parabolas in both
// directions.

SXL_API z32f RvoGeomCommon_InterpolateFromArray2k32f(const zArray2* map, z32s x, z32s y, z32f fx, z32f fy);
SXL_API z32f RvoGeomCommon_InterpolateFromArray2k32s(const zArray2* map, z32s x, z32s y, z32f fx, z32f fy);
SXL_API z32f RvoGeomCommon_InterpolateFromArray2RestrictK32s(const zArray2* map, z32s x, z32s y, z32f fx,
                                                             z32f fy); // the same
// Of one component: 0 x, 1 y, 2 z. Any other one is 0.
SXL_API z32f RvoGeomCommon_InterpolatePoint3d32f(const zArray2* map, z32s x, z32s y, z32f fx, z32f fy,
                                                 z32s component);
SXL_API z32f RvoGeomCommon_InterpolatePoint3d16s(const zArray2* map, z32s x, z32s y, z32f fx, z32f fy,
                                                 z32s component);

// Straight lines in both directions, on z32s.
SXL_API z32f RvoGeomCommon_InterpolateFromArray2k32s1(const zArray2* map, z32s x, z32s y, z32f fx, z32f fy);
// Uses only those of the four pixels whose entry in `valid`, a map of z8u, is above 0. Without any it gives
// the pixel at the position.
SXL_API z32f RvoGeomCommon_InterpolateFromValidArray232s1(const zArray2* map, const zArray2* valid, z32f x,
                                                          z32f y);

// ---- lines: a parabola through the items around `index`

SXL_API z64f RvoGeomCommon_InterpolateFromArray1K64f(const zArray1* line, z32s index, z64f fraction);
SXL_API z64f RvoGeomCommon_InterpolateFromArray1KPoint64fX(const zArray1* line, z32s index, z64f fraction);
SXL_API z64f RvoGeomCommon_InterpolateFromArray1KPoint64fY(const zArray1* line, z32s index, z64f fraction);
// Components count from 1 here: 1 x, 3 z, all others y.
SXL_API z64f RvoGeomCommon_InterpolateFromArray1KPoint3d64f(const zArray1* line, z32s index, z64f fraction,
                                                            z32s component);
