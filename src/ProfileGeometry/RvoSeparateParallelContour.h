// Separates the two contours that a profile across a glass pane holds: its top and its bottom surface.
//
// A profile has a point (z16s x and z, raw units) for each that the sensor saw, in any order; -32768 is no
// data. The results have one value for each of many narrow columns.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;

SXL_CLASS(RvoSeparateParallelContour);

SXL_API zResult RvoSeparateParallelContour_Construct(RvoSeparateParallelContour** tool, zAlloc* allocator);

// Setters limit what they are given, and return 1.
SXL_API zResult RvoSeparateParallelContour_SetMargin(RvoSeparateParallelContour* tool,
                                                     z32s margin); // half a window, columns: 3 and more
SXL_API zResult RvoSeparateParallelContour_SetGlassThick(RvoSeparateParallelContour* tool, z64f thickness);
SXL_API zResult RvoSeparateParallelContour_SetSeparateRepeatCount(RvoSeparateParallelContour* tool,
                                                                  z32s count); // 1 and more
// These have no effect.
SXL_API zResult RvoSeparateParallelContour_SetPolynomialOrder(RvoSeparateParallelContour* tool, z32s order);
SXL_API zResult RvoSeparateParallelContour_SetPolynomialRepeatCount(RvoSeparateParallelContour* tool,
                                                                    z32s count);
SXL_API zResult RvoSeparateParallelContour_SetOutputMode(RvoSeparateParallelContour* tool, z32s mode);
SXL_API zResult RvoSeparateParallelContour_SetUseImportEcport(RvoSeparateParallelContour* tool, z32s use);

// The raw profile of the item's sensor, or one of the caller's. Both return 1 when there aren't two surfaces,
// too; the second refuses fewer than 10 points with -997.
SXL_API zResult RvoSeparateParallelContour_Run(RvoSeparateParallelContour* tool, RvoElementItem* item);
SXL_API zResult RvoSeparateParallelContour_RunPointCloud(RvoSeparateParallelContour* tool,
                                                         const zPoint16s* profile, const zPoint3d64f* scale,
                                                         const zPoint3d64f* offset, z32s count);

// Whether the last run found two surfaces.
SXL_API zBool RvoSeparateParallelContour_IsProcessSuccess(RvoSeparateParallelContour* tool);
// Heights (z16s) at steps of the scale's x from the offset on, -32768 where the surface has no point. Null
// without success. The array is the caller's when he detaches it.
SXL_API zResult RvoSeparateParallelContour_OutputTopProfile(RvoSeparateParallelContour* tool,
                                                            zArray1** profile, z32s detach);
SXL_API zResult RvoSeparateParallelContour_OutputBottomProfile(RvoSeparateParallelContour* tool,
                                                               zArray1** profile, z32s detach);
SXL_API zPoint3d64f RvoSeparateParallelContour_OutputScale(RvoSeparateParallelContour* tool);
SXL_API zPoint3d64f RvoSeparateParallelContour_OutputOffset(RvoSeparateParallelContour* tool);
