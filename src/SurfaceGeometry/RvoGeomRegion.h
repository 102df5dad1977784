// The region of interest that an item describes: its pixels in the height map of the item's surface data, its
// mark in masks, and maps cut out of the surface.
//
// The item's box lies at its coordinate, turned by C about the vertical line through the surface's anchor. An
// item whose decision flag is 0 stands for the whole map.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RvoTransform3D;

SXL_CLASS(RvoGeomRegion);

SXL_API zResult RvoGeomRegion_Construct(RvoGeomRegion** region, zAlloc* allocator);
SXL_API zResult RvoGeomRegion_VInitClone(RvoGeomRegion* region, RvoGeomRegion* source, zAlloc* allocator);
SXL_API z64s RvoGeomRegion_VSize(RvoGeomRegion* region);
// What masks are marked with. 0, which is also what drawing leaves, chooses by the parent of the item.
SXL_API zResult RvoGeomRegion_SetMask(RvoGeomRegion* region, z32s maskValue);
SXL_API zResult RvoGeomRegion_SetMargin(RvoGeomRegion* region,
                                        z32s margin); // pixels at the border never marked
SXL_API zResult RvoGeomRegion_SetScale(RvoGeomRegion* region, const zPoint3d64f* scale);
SXL_API zResult RvoGeomRegion_SetContourThreshold(RvoGeomRegion* region, z32s threshold); // -1: none
SXL_API zResult RvoGeomRegion_SetTransformation(RvoGeomRegion* region, const RvoTransform3D* transform);

// ---- where the region lies: columns x0 to x1 - 1 and rows y0 to y1 - 1, which may lie outside the map

SXL_API zResult RvoGeomRegion_InputRange2D(RvoGeomRegion* region, RvoElementItem* item, z32s* x0, z32s* y0,
                                           z32s* x1, z32s* y1); // before it is turned
// Also writes the corners and edges of the box into the item, and the range into its nominal coordinate: x0
// and y0 as X and Y, x1 and y1 as A and B.
SXL_API zResult RvoGeomRegion_OutputRange2D(RvoGeomRegion* region, RvoElementItem* item, z32s* x0, z32s* y0,
                                            z32s* x1, z32s* y1);

// ---- masks

// Gives the valid pixels inside the item's region the mask value, in `mask` or, when that is null, in the
// current mask map of the item's surface data. Writes into the item what OutputRange2D does.
SXL_API zResult RvoGeomRegion_DrawRegionMask(RvoGeomRegion* region, zArray2* mask, RvoElementItem* item);
// Sets the bits of `value` in the pixels instead.
SXL_API zResult RvoGeomRegion_AddRegionMask(RvoGeomRegion* region, zArray2* mask, RvoElementItem* item,
                                            z16s value);

// ---- maps of the region

// Copies the whole surface, or what lies in the last range; one thinner than 4 pixels stands for the whole
// map. Without an item, and below without these maps, the functions return 0.
SXL_API zResult RvoGeomRegion_CopyMaps(RvoGeomRegion* region, RvoElementItem* item);
SXL_API zResult RvoGeomRegion_CreateRegionHeightMap(RvoGeomRegion* region);
SXL_API zResult RvoGeomRegion_CreateRegionIntensityMap(RvoGeomRegion* region); // there is none
SXL_API z32s RvoGeomRegion_RegionMinimumZ(RvoGeomRegion* region);              // of the valid heights
SXL_API z32s RvoGeomRegion_RegionMaximumZ(RvoGeomRegion* region);

// These fill the region's normal map; see RVONormalMap.h.
SXL_API zResult RvoGeomRegion_CreateRegionDerivationMap(RvoGeomRegion* region);
SXL_API zResult RvoGeomRegion_CreateRegionNormalMap(RvoGeomRegion* region);
SXL_API zResult RvoGeomRegion_CreateRegionContourMap(RvoGeomRegion* region, z32s count, z32s smoothWidth,
                                                     z32s mode);
SXL_API zResult RvoGeomRegion_CreateRegionRoofMap(RvoGeomRegion* region, z32s count, z32s smoothWidth);

SXL_API zResult RvoGeomRegion_FillRegionGaps(RvoGeomRegion* region, z32s repeat);
// Leaves the heights above the main plane.
SXL_API zResult RvoGeomRegion_AlignRegionMainPlane(RvoGeomRegion* region, z16s maskValue, z32s mode);

// With `handOver` the caller owns the map from now on. The region goes on using it.
SXL_API zResult RvoGeomRegion_RegionHeightMap(RvoGeomRegion* region, zArray2** map, zBool handOver); // z32s
SXL_API zResult RvoGeomRegion_RegionMaskMap(RvoGeomRegion* region, zArray2** map, zBool handOver);   // z16s
SXL_API zResult RvoGeomRegion_RegionNormalMap(RvoGeomRegion* region, zArray2** map,
                                              zBool handOver); // zPoint3d16s
