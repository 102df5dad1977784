// Finds one plane in a height map or in a set of points and fits it robustly.
//
// On a height map the mask (z16s) tells what the pixels are, and carries the result:
//     maskValue                     belongs to the plane
//     from there to 10000           rejected by a fit, which may take it back
//     0                             no data
//     others                        no business of the fit
// Maps stay the caller's. A fit that fails isn't an error: RvoSinglePlane_Success tells.
//
// The settings come first, then a set-up, the two fits and whatever is to be done with the plane.
#pragma once

#include "InfoManage/Items/RvoPlaneModes.h"

struct RvoElementItem;

SXL_CLASS(RvoSinglePlane);

SXL_API zResult RvoSinglePlane_Construct(RvoSinglePlane** plane, zAlloc* allocator);

// Columns x0 to x1 - 1 and rows y0 to y1 - 1. One thinner than 4 pixels stands for the whole map.
SXL_API zResult RvoSinglePlane_SetRegion(RvoSinglePlane* plane, z32s x0, z32s y0, z32s x1, z32s y1);
SXL_API zResult RvoSinglePlane_SetTolerance(RvoSinglePlane* plane, z64f tolerance); // in height, mm
SXL_API zResult RvoSinglePlane_SetOutlierRate(RvoSinglePlane* plane, z64f rate);    // x the deviation
SXL_API zResult RvoSinglePlane_SetMinArea(RvoSinglePlane* plane, z64f area);        // mm2
SXL_API zResult RvoSinglePlane_SetOffset(RvoSinglePlane* plane, const zPoint3d64f* offset);
SXL_API zResult RvoSinglePlane_SetScale(RvoSinglePlane* plane, const zPoint3d64f* scale);
// A map (z32s) of the height map's size for the residuals, in height steps; null: one of the fitter's own.
SXL_API zResult RvoSinglePlane_SetDevMap(RvoSinglePlane* plane, zArray2* map);
SXL_API zResult RvoSinglePlane_SetMaxMask(RvoSinglePlane* plane, z32s value);
SXL_API zResult RvoSinglePlane_SetNormalMap(RvoSinglePlane* plane, zArray2* map);
SXL_API zResult RvoSinglePlane_SetUseOneSegmenmt(RvoSinglePlane* plane, z32s flag);
SXL_API zBool RvoSinglePlane_Success(RvoSinglePlane* plane);

// `mode` is an RvoPlaneChoice. The item's surface data gives the maps, the scale and the offset. Without a
// mask its own one is used.
SXL_API zResult RvoSinglePlane_SetUp(RvoSinglePlane* plane, RvoElementItem* item, zArray2* mask, z32s mode,
                                     z16s maskValue);
SXL_API zResult RvoSinglePlane_SetUpRegion(RvoSinglePlane* plane, zArray2* heightMap, zArray2* mask,
                                           z32s mode, z16s maskValue);

// The first fit decides which pixels make the plane, the second one refines it. That one takes rejected
// pixels back that lie within `factor` (5 at least) deviations, or within the tolerance.
SXL_API zResult RvoSinglePlane_CalHeightMapDecision(RvoSinglePlane* plane, z32s repeat);
SXL_API zResult RvoSinglePlane_CalHeightMap(RvoSinglePlane* plane, z32s repeat, z64f factor);
// Rejects all but the largest connected part of the plane, if that was asked for.
SXL_API zResult RvoSinglePlane_CheckSegment(RvoSinglePlane* plane);

// Set-up and both fits; then the plane grows into pixels of similar height.
SXL_API zResult RvoSinglePlane_SearchMainSemiPlane(RvoSinglePlane* plane, zArray2* heightMap, zArray2* mask,
                                                   z16s maskValue, z32s mode, z64f tolerance,
                                                   z32s decisionRepeat, z32s fitRepeat, z64f factor);
// Set-up and both fits; then, if asked for, the border is trimmed and the plane subtracted.
SXL_API zResult RvoSinglePlane_AlignRegionMainPlane(RvoSinglePlane* plane, zArray2* heightMap, zArray2* mask,
                                                    z16s maskValue, z32s mode, z32s align, z32s trim);

// These work on the whole map. Neighbours of plane pixels that have data join the plane when the two heights
// differ by less than `factor` deviations.
SXL_API zResult RvoSinglePlane_ExpandSemiPlane(RvoSinglePlane* plane, z64f factor, z32s passes);
// Marks the outermost pixels, and those without data that are connected to them, with -1.
SXL_API zResult RvoSinglePlane_TrimBorderMaskmap(RvoSinglePlane* plane);
// Both leave heights above the plane. The first one cuts off what the mode calls outliers and fills the
// trimmed border with zeros; the second one removes pixels outside the limits (mm) that exceed 5 deviations.
SXL_API zResult RvoSinglePlane_AlignHeightmap(RvoSinglePlane* plane);
SXL_API zResult RvoSinglePlane_SubtractPlane(RvoSinglePlane* plane, z64f lower, z64f upper);
// Writes position, tilt, deviation and size of a plane that was found into the item, if there is one.
SXL_API zResult RvoSinglePlane_SetResults(RvoSinglePlane* plane, RvoElementItem* item);

// Fits a plane to 3D points in an array or a list, or to a grid (zArray2) of heights; needs no set-up. Whole
// numbers are scaled. `result` gets x, y, z (mm), the tilt and the azimuth of the normal (degrees) and 0; it
// stays as it is when the fit fails. The position is the centre of the points, or the plane's height above
// the origin.
SXL_API zResult RvoSinglePlane_RunPointArray(RvoSinglePlane* plane, void* points, z32s repeat, z64f* result,
                                             z32s atOrigin);
