// The straight line that many points of an edge lie on, among points of other edges and stray ones.
#pragma once

#include "Platform/Class.h"

#include <cmath>

// What walls rise at least for each column: they lean by less than 10 degrees. Chamfers and rounded rims are
// flatter.
constexpr z64f steepWall = 6;

constexpr z64s shortestEdge = 15; // columns or rows in which it is seen

struct EdgePoint {
    z64f x = 0, y = 0;                   // in columns
    z64f directionX = 0, directionY = 0; // across the edge, of length 1; 0 when unknown
    z64f weight = 1;
    z64f height = 0;    // of the step that it lies on, if it does
    z64f wallWidth = 0; // of a wide wall that it lies on, columns
};

// y = slope x + start, or x = slope y + start when it runs along y rather than along x.
struct EdgeLine {
    bool alongX = true;
    z64f slope = 0, start = 0;
    z64f deviation = 0;       // of the points, columns
    z64f weight = 0;          // their mean one
    z64f height = 0;          // the same
    z64f wallWidth = 0;       // the same
    z64f first = 0, last = 0; // where it begins and ends, along x or y
    bool isBent = false;      // a piece of a rim

    z64f along(const EdgePoint& p) const { return alongX ? p.x : p.y; }
    z64f at(z64f place) const { return slope * place + start; }
    // Across x or y, not at right angles.
    z64f offset(const EdgePoint& p) const { return (alongX ? p.y : p.x) - at(along(p)); }
    z64f distance(const EdgePoint& p) const { return std::abs(offset(p)) / std::sqrt(1 + slope * slope); }
    z64f length() const;
    zPoint64f pointAt(z64f place) const {
        return alongX ? zPoint64f{place, at(place)} : zPoint64f{at(place), place};
    }
};

struct EdgeLineSearch {
    // Lines may run up to a third of a right angle off this one; 0, 0: in any direction.
    z64f alongX = 0, alongY = 0;
    zPoint64f middle = {};  // of the region, columns
    z64f rowPitch = 1;      // in columns
    z64f mostDeviation = 5; // columns
    bool isOfSteps = false; // the points have heights

    // Chamfers may be 17 columns wide, walls that are seen as wide as they are.
    z64f mostDeviationOf(const EdgeLine& line) const {
        return mostDeviation * (line.alongX ? std::max(rowPitch, 1.0) : 1) + line.wallWidth / 3;
    }
};

// The line that is long and strong, and has little noise; of several alike, the one nearest to the middle.
// Sorts the points: those of the line come first. There are none when it is bent.
zResult findEdgeLine(Buffer<EdgePoint>& points, const EdgeLineSearch& search, EdgeLine* line,
                     z64s* pointCount);

// Lays a line through other points, without those farther than the limit across x or y. False when most of
// them are.
bool moveLine(const Buffer<EdgePoint>& edges, z64f limit, EdgeLine& line);
