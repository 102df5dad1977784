// Textures are alike everywhere, but for chance. Where an area is clearly rougher or smoother than in most
// places, nobody can tell whether that is its texture, too.
#pragma once

#include "Filtering/MapRegion.h"
#include "ProfileGeometry/Roughness/SurfaceSteps.h"

// Says in `parts` how much less Sa is without such places, or Sz, if that counts, too. Compares places as
// large as the cut-off, in pixels, and smaller ones. Profiles have none along y: a place takes in all
// rows. Heights count from their mean line.
zResult findRoughPlaces(RvoJobQueue* queue, const Map<z32f>& heights, const Map<z16s>& marks,
                        const MapRegion& part, zPoint3d64f cutOff, bool countsHeight, DroppedParts& parts);

// Says in `parts` how far the sensor or the part shakes, and how much less Sa is without that.
zResult findShakingRows(RvoJobQueue* queue, const Map<z32f>& heights, const Map<z16s>& marks,
                        const MapRegion& part, zPoint3d64f cutOff, DroppedParts& parts);

// Where maps of two sensors meet, all heights of a column or row may jump at once. Says in `parts` how much
// less Sz is without that.
zResult findStitches(const Map<z32f>& heights, const Map<z16s>& marks, const MapRegion& part,
                     zPoint3d64f cutOff, DroppedParts& parts);

// Pits may be as small as a pixel, and are taken for strays then. But strays lie on both sides of a surface,
// and most of them far away. Says in `parts` how much more Sa is with pits. `scanned` are the heights and
// marks before any were dropped; a pixel's width is in height steps.
zResult findPits(const Map<z32s>& scanned, const Map<z16s>& scannedMarks, const Map<z32f>& heights,
                 const Map<z16s>& marks, const MapRegion& part, z64f pixel, DroppedParts& parts);
