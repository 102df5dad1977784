// Slopes, surface normals and edges of a height map, as maps of zPoint3d16s of the same size.
//
// Pixels are valid when their mask is at least the mask value. The maps describe the pixels of a rectangle,
// at least 4 pixels inside the height map; elsewhere z is 0. Maps, mask and queue stay the caller's.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/RvoJobQueue.h"

SXL_CLASS(RvoNormalMap);

SXL_API zResult RvoNormalMap_Construct(RvoNormalMap** map, zAlloc* allocator);
SXL_API zResult RvoNormalMap_SetJobQueue(RvoNormalMap* map, RvoJobQueue* queue);
SXL_API zResult RvoNormalMap_SetMaskMap(RvoNormalMap* map, zArray2* mask, z16s maskValue); // null: all valid
// Columns x0 to x1 - 1 and rows y0 to y1 - 1. One thinner than 4 pixels stands for the whole map.
SXL_API zResult RvoNormalMap_SetRange(RvoNormalMap* map, z32s x0, z32s y0, z32s x1, z32s y1);
// Pixels to either side that heights are averaged over; 0 for none. -1 chooses by the size of the map, -2 and
// -3 take two and three times as much; the width is then the one that was chosen.
SXL_API zResult RvoNormalMap_SetSmoothWidth(RvoNormalMap* map, z32s width);
SXL_API z32s RvoNormalMap_SmoothWidth(RvoNormalMap* map);
// Slopes along x only where 4 neighbours on either side are valid, too.
SXL_API zResult RvoNormalMap_SetCheckValidUsed(RvoNormalMap* map, z32s flag);
// The unit of slopes and the length of normals is 1 << shift; the shift is 0 to 11, and 10 by default.
SXL_API zResult RvoNormalMap_SetMaxShift(RvoNormalMap* map, z16s shift);
SXL_API z32s RvoNormalMap_MaxShift(RvoNormalMap* map);
SXL_API z32s RvoNormalMap_NormalMaxValue(RvoNormalMap* map);
SXL_API zResult RvoNormalMap_SetContourThreshold(RvoNormalMap* map, z32s threshold); // kept for hosts
SXL_API zResult RvoNormalMap_SetAngleSmoothWidth(RvoNormalMap* map, z32s width);     // kept for hosts

// `scale` is the distance of columns, rows and height steps. x and y become the slopes along columns and
// rows.
SXL_API zResult RvoNormalMap_DerivativeMap(RvoNormalMap* map, zArray2* heightMap, zArray2* normalMap,
                                           const zPoint3d64f* scale);
// The normals on the side of positive z.
SXL_API zResult RvoNormalMap_NormalVectorMap(RvoNormalMap* map, zArray2* heightMap, zArray2* normalMap,
                                             const zPoint3d64f* scale);
// z becomes the steepness: half the slope for mode 0, else the square of the slope / 20. x becomes the
// direction of the slope: one of 4 or 8 classes, or an angle when a turn has more `directions`; with fewer, x
// and y stay slopes.
SXL_API zResult RvoNormalMap_ContourMap(RvoNormalMap* map, zArray2* heightMap, zArray2* normalMap,
                                        const zPoint3d64f* scale, z32s directions, z32s mode);
// The same without any smoothing; the heights become the steepness.
SXL_API zResult RvoNormalMap_RoofMap(RvoNormalMap* map, zArray2* heightMap, zArray2* normalMap,
                                     const zPoint3d64f* scale, z32s directions);
// Of the last contour map: the angle units of a turn, and a bound of the steepness.
SXL_API z32s RvoNormalMap_Angle_PI(RvoNormalMap* map);
SXL_API z32s RvoNormalMap_ContourMaxValue(RvoNormalMap* map);
