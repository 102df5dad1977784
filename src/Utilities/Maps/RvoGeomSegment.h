// Connected regions of a map, and the growing and shrinking of regions.
//
// Regions are found with a map of labels (z32s): 0 is background, and every other pixel starts with a label
// of its own. Sweeps let each pixel take the largest label among its eight neighbours; a region then carries
// its largest one. Two passes do for regions without windings, others may keep several labels.
//
// Everything works in place. A window has the columns x0 to x1 - 1 and the rows y0 to y1 - 1, inside the map.
#pragma once

#include "Platform/zBase.h"

// ---- spreading labels

// With `negatives`, labels below 0 spread, too: the lowest wins, and only among themselves.
SXL_API zResult RvoGeomCommon_LinkSegmentMap(zArray2* labels, z32s x0, z32s y0, z32s x1, z32s y1, z32s passes,
                                             z32s negatives);
// Only between pixels of one value in the mask (z16s); where that is 0, only if asked for.
SXL_API zResult RvoGeomCommon_LinkMaskSegmentMap(zArray2* labels, const zArray2* mask, z32s x0, z32s y0,
                                                 z32s x1, z32s y1, z32s passes, z32s withUnmasked);
// On maps whose last column, or row, lies beside the first one.
SXL_API zResult RvoGeomCommon_LinkCirclarMapX(zArray2* labels, z32s y0, z32s y1, z32s passes);
SXL_API zResult RvoGeomCommon_LinkCirclarMapY(zArray2* labels, z32s x0, z32s x1, z32s passes);

// ---- numbering and selecting regions

// Spreads labels between pixels of one class (z8u), then numbers the regions from 0 on by ascending labels;
// the background is one of them. Returns their number. `counts` is work space for a z32s for each pixel.
SXL_API z32s RvoGeomCommon_SegmentMap(zArray2* labels, zArray2* counts, const zArray2* classes, z32s passes);
// Replaces `value` in a map of z16s, except in its largest region of at least two pixels.
SXL_API zResult RvoGeomCommon_FindMaxSegment(zArray2* map, z16s value, z16s replacement, z32s unused);
// Spreads the labels, then numbers the largest regions of more than 500 pixels from `firstLabel` on, the
// largest first; all other pixels become 0. `count` is the highest number of regions, and afterwards their
// number. The columns close on themselves for wrap 1, the rows for 2.
SXL_API zResult RvoGeomCommon_FindMaxSegment32s(zArray2* labels, z32s firstLabel, z32s* count, z32s wrap);

// ---- growing and shrinking by one pixel a pass, diagonals included

// Pixels of the value `grow` in a map of z16s take over neighbours of the value `target`.
SXL_API zResult RvoGeomCommon_ExpandSegment(zArray2* map, z16s grow, z16s target, z32s passes);
// Values below the threshold take over neighbours that aren't, in a map of z32s.
SXL_API zResult RvoGeomCommon_ShrinkWeightMap(zArray2* weights, z32s threshold, z32s passesX, z32s passesY);
// Pixels with a vertex, whose index (z32s) is above 0, fill empty neighbours and those that lie lower by more
// than the limit: with their height (z32f), index and mask (z16s).
SXL_API zResult RvoGeomCommon_ExpandHeightIndexMask32f(zArray2* heights, zArray2* indexes, zArray2* mask,
                                                       z32f limit, z32s passes);

// ---- a range of heights

// Narrows the range to what lies between two percentages of the heights (z32s) whose mask (z16s) is
// `maskValue`. A range narrower than 2 stands for that of these heights.
SXL_API zResult RvoGeomCommon_FindHeightmapNewLimit(const zArray2* heights, const zArray2* mask,
                                                    z16s maskValue, z32s* low, z32s* high, z64f lowPercentage,
                                                    z64f highPercentage);
