// Contours in an image: chains of edges, traced through cells of 3 x 3 pixels.
#pragma once

#include "MeasureMarks/Marks/RvoMarksDetection.h"
#include "Platform/Class.h"

constexpr z64s contourCell = 3; // pixels

// The direction in which the brightness rises: 0 to 7 for 0, 45, ... 315 degrees, from the x axis to the y
// axis.
using Sector = z8s;
constexpr zPoint32s sectorSteps[] = {{1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}, {-1, -1}, {0, -1}, {1, -1}};

struct EdgeCell {
    z16s magnitude = 0; // of its strongest edge; 0 without one
    Sector sector = 0;
    bool isUsed = false;
    z32s claims = 0; // of contours that pass within one cell
};

struct EdgeCells {
    Buffer<EdgeCell> cells;
    z64s rows = 0, columns = 0;
    z32s lowMagnitude = 0;
    z32s seedMagnitudes[3] = {}; // of the passes, falling
};

struct CellChain {
    z64s first = 0, count = 0; // among the indexes
};

struct CellChains {
    Buffer<z32s> indexes;
    Buffer<CellChain> chains;
};

struct ContourSettings {
    RvoJobQueue* queue = nullptr;
    z32s deadZone = 8;
    z64f threshold = 0.04;
    z32s mostContours = 10;
    z32s order = RvoContourOrder_Longest;
};

z64f gradientAt(const Map<z8u>& image, z64s x, z64s y);

zResult findEdgeCells(const ContourSettings& settings, const Map<z8u>& image, EdgeCells& edges);
zResult traceChains(EdgeCells& edges, CellChains& traced);

struct ContourCounts {
    z32s found = 0;
    z32s beyondMost = 0; // left out, since there are more than the settings allow
};

// The points of the contours, each closed by a point of the lowest floats.
zResult findContours(const ContourSettings& settings, const Map<z8u>& image, Buffer<zPoint3d32f>& points,
                     ContourCounts& counts);
