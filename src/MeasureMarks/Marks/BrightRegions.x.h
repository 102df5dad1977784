// Connected pixels that are clearly brighter than what is around them.
#pragma once

#include "Platform/Class.h"
#include "Utilities/RvoJobQueue.h"

struct BrightRun { // columns begin to end - 1 of a row
    z32s y, begin, end;
};

struct BrightRegion {
    z64s firstRun = 0, runCount = 0;
    z64s pixels = 0;
};

struct BrightRegions {
    Buffer<BrightRun> runs; // those of a region lie together, from top to bottom
    Buffer<BrightRegion> regions;
    z64s leftOut = 0; // smaller ones, since there are too many
};

struct BrightLimits {
    z32s contrast = 25;  // in the stretched image, whose brightest pixels have 255
    z32s leastStep = 30; // beside a pixel, in grey levels; smaller ones say nothing
    z64s minimumArea = 50, maximumArea = 50000;
};

// Clips pixels that stick out of their line, down the columns and along the rows.
zResult removeSpikes(RvoJobQueue* queue, const Map<z8u>& image, z32s passes);

// The regions within the limits, in the order of their last pixels. At most 4400 stay: the largest ones.
zResult findBrightRegions(RvoJobQueue* queue, const Map<z8u>& image, const BrightLimits& limits,
                          BrightRegions& found);
