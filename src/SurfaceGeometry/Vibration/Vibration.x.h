// How vibration is taken off a height map: what all steps of that share. RvoGeomVibration.cpp says how they
// work together.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

// Marks in the mask. No data is 0 or below.
constexpr z16s validMark = 1, regionMark = 2;

struct VibrationBox {
    z64s x0, y0, x1, y1;

    bool isLarge() const { return x1 - x0 > 4 && y1 - y0 > 4; }
};

// A run's maps, all of one size.
struct Vibration {
    RvoJobQueue* queue;
    zArray2 *heightMap, *maskMap;
    Map<z32s> heights;
    Map<z16s> mask;
    zPoint3d64f scale;
    z64f gain = 1;
    VibrationBox box;        // of the pixels that are corrected
    bool regionOnly = false; // only those of the regions
    Owned<zArray2> total;
    Map<z32s> correction; // of all passes

    z16s lowestMark() const { return regionOnly ? regionMark : validMark; }
};

// Takes the form of the surface off the heights `before`.
zResult removeForm(Vibration& run, const Map<z32s>& before);

// One direction of the waves: `along` it runs the profile, `across` lie the bands.
struct WaveDirection {
    z64s alongFirst, length, alongStride;
    z64s acrossFirst, extent, acrossStride;
    bool firstWinsTies; // among the bands, where not all of them have enough pixels

    z64s pixel(z64s along, z64s across) const {
        return (alongFirst + along) * alongStride + (acrossFirst + across) * acrossStride;
    }
};

// The correction of the lines of pixels that cross the profile at one point: a parabola of the distance from
// their middle.
struct WaveParabola {
    z64f square, linear, constant;
};

// The waves at each point of the profile.
zResult measureWaves(const Vibration& run, const WaveDirection& direction, Buffer<WaveParabola>& parabolas);
