// What only areas have: slopes in both directions, and how far heights are alike in each. ISO
// 25178-2:2012, 4.3 and 4.2.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

// Heights, and the samples that were measured: others have the mask 0.
struct MaskedHeights {
    Map<const z32f> heights;
    Map<const z16s> mask;
    z64f scaleX, scaleY; // mm per sample; heights are mm
};

struct SlopeValues {
    z64f square = 0; // Sdq
    z64f area = 0;   // Sdr: of the surface beyond that of its projection, percent
};
// By seven samples along both axes, of heights whose gaps are filled. `isSmooth` takes a polynomial through
// them, also near the ends; otherwise samples there don't count.
zResult findSlopes(RvoJobQueue* queue, const MaskedHeights& surface, bool isSmooth, SlopeValues& values);

struct DecayValues {
    static constexpr z32s directions = 360;
    z64f lengths[directions] = {};  // mm, until heights are alike no more than the threshold says
    bool isEnded[directions] = {};  // false: the area ended before
    z64f shortest = 0, longest = 0; // Sal; Str is the one by the other
    bool isKnown = false;           // the shortest one is an end
};
// Of heights about their mean. A periodic surface goes on at its other side; otherwise only what overlaps
// counts.
zResult findDecay(RvoJobQueue* queue, const MaskedHeights& surface, bool isPeriodic, z64f threshold,
                  DecayValues& values);
