// Finds the pixels of a height map that belong to the measured surface, and the volume of a bowl in it.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/RvoJobQueue.h"

SXL_CLASS(RvoHistogram);

SXL_API zResult RvoHistogram_Construct(RvoHistogram** histogram, zAlloc* allocator);
SXL_API zResult RvoHistogram_SetJobQueue(RvoHistogram* histogram, RvoJobQueue* queue);
SXL_API zResult RvoHistogram_SetROI(RvoHistogram* histogram, z32s x0, z32s y0, z32s x1, z32s y1);
SXL_API zResult RvoHistogram_SetScale(RvoHistogram* histogram,
                                      zPoint3d64f scale); // mm per pixel and height unit
// Pixels marked from `first` to below `end` can change their mark.
SXL_API zResult RvoHistogram_SetValidMaskRange(RvoHistogram* histogram, z16s first, z16s end);
SXL_API zResult RvoHistogram_SetUsedMaskRange(RvoHistogram* histogram, z16s used, z16s notUsed);
SXL_API zResult RvoHistogram_SetHeightmapRange(RvoHistogram* histogram, z32s lower, z32s upper);
SXL_API z32s RvoHistogram_HeightmapMinimum(RvoHistogram* histogram); // of the pixels of the last operation

// Marks the large connected areas that remain without the lowest and highest fractions of the heights as
// used, the other valid pixels as not used. The map is median-filtered on the way.
SXL_API zResult RvoHistogram_UpdateMaskMapUsedRange(RvoHistogram* histogram, zArray2* map, zArray2* mask,
                                                    z64f lowFraction, z64f highFraction);

// Measures the depression of the pixels marked with the mask value below height 0. `depth` in mm tells the
// bowl from its rim. The mask then marks just the bowl; heights outside it are 0. The table belongs to the
// caller: one zPoint3d64f for every tenth height level up to 0, with the height, the area and the volume up
// to there in mm.
SXL_API zResult RvoHistogram_CalculateBowlVolume(RvoHistogram* histogram, zArray2* map, zArray2* mask,
                                                 zArray1** table, z64f depth, z16s maskValue);
