// Motifs: what lies between two peaks of a profile. Small ones are combined with their neighbours; then they
// are the roughness, and the line over their peaks is the waviness, which has motifs of its own: ISO 12085.
#pragma once

#include "ProfileGeometry/Roughness/SurfaceTexture.h"

struct MotifValues { // mm
    z64f depth, length, deepest;
    z64f depthSpread, lengthSpread;
    z64f count;
};

struct ProfileMotifs {
    MotifValues roughness, waviness;
    bool hasRoughness = false, hasWaviness = false;
    z64f envelopeHeight = 0;
    Buffer<z32f> residual; // the profile below its envelope, from the first motif to the last
};
// Of `count` level heights in mm. Motifs of roughness and of waviness have lengths of their own at most.
zResult findMotifs(const z32f* heights, z64s count, z64f spacing, z64f motifLength, z64f waveLength,
                   ProfileMotifs& found);
