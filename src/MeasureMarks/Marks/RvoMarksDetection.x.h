#pragma once

#include "MeasureMarks/Marks/ImageContours.x.h"
#include "MeasureMarks/Marks/MarkCandidates.x.h"
#include "MeasureMarks/Marks/RvoMarksDetection.h"

struct RvoMarksDetection : zObject {
    RvoMarksDetection& all() { return *this; } // for accessors

    RVOElementSurfaceData* surfaceData = nullptr;
    RvoJobQueue* jobQueue = nullptr;
    zPoint3d64f scale = {1, 1, 1};
    zPoint3d64f offset = {};

    z32s threshold = 25;
    z32s minimumArea = 50;
    z64f areaFactor = 1;
    z64f scoreThreshold = 0.1;

    z32s sensorIndex = 0;
    z32s frameIndex = 0;
    z32s expandWidth = 3;

    z32s contourMaxCount = 10;
    z32s contourShape = 0;
    z32s orderingMode = RvoContourOrder_Longest;
    z64f contourThreshold = 0.04;

    // Of the last search.
    ContourCounts contours;
    z32s oddSizes = 0; // marks much smaller or larger than the others: left out
    z32s tooMany = 0;  // the smallest ones: left out, too
};
