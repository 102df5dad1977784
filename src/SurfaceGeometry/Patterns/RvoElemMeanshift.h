// Follows a square pattern from one height map to another, by mean shift on histograms of the heights.
//
// The pattern should fill the square nearly: it is found to a pixel then. Marks that are much smaller are
// missed by several pixels.
#pragma once

#include "Platform/Declare.h"

SXL_CLASS(RvoElemMeanshift);

SXL_API zResult RvoElemMeanshift_Construct(RvoElemMeanshift** tracker, zAlloc* allocator);
SXL_API zResult RvoElemMeanshift_SetHistogramCount(RvoElemMeanshift* tracker, z32s count); // the most bins
SXL_API zResult RvoElemMeanshift_SetWeightTableMaximum(RvoElemMeanshift* tracker, z32s maximum);
SXL_API zResult RvoElemMeanshift_SetStepMaximum(RvoElemMeanshift* tracker, z32s count);

// ---- the pattern. Maps are of z32s, positions in pixels: x is the column.

SXL_API zResult RvoElemMeanshift_CreateReferencePattern(RvoElemMeanshift* tracker, zArray2* map,
                                                        zPoint32s centre, z32s size);
SXL_API zResult RvoElemMeanshift_SetReferencePattern(RvoElemMeanshift* tracker,
                                                     zArray2* pattern); // 0: not square

// ---- where it is in another map. Without a pattern nothing moves.

SXL_API zResult RvoElemMeanshift_Tracking(RvoElemMeanshift* tracker, zArray2* map, zPoint64f* position);
SXL_API zResult RvoElemMeanshift_FineMatching(RvoElemMeanshift* tracker, zArray2* map, zPoint64f* position);
// Starts from eight places, `step` pixels around the position. Its z becomes the number of them that lead
// back to less than `deviation` from it; when these are five or more, the deviation becomes theirs.
SXL_API zResult RvoElemMeanshift_CheckReliability(RvoElemMeanshift* tracker, zArray2* map,
                                                  zPoint3d64f* position, z64f* deviation, z32s step);
