// A point cloud cut into short pieces with known limits, and the grid of pixels that becomes its map.
#pragma once

#include "DataManage/RVOElementSurfaceData.x.h"
#include "Platform/Class.h"

struct CloudPiece { // of a row of the cloud
    static constexpr z64s mostPoints = 128;

    z64s first = 0, count = 0;
    z16s minX = 32767, maxX = noHeight, minY = 32767, maxY = noHeight;
    z64u strays[2] = {}; // a bit for each point

    bool isEmpty() const { return minX > maxX; }
    void addStray(z64s point) { strays[(point - first) / 64] |= z64u(1) << (point - first) % 64; }
    bool hasStrays() const { return (strays[0] | strays[1]) != 0; }
    bool isStray(z64s point) const { return strays[(point - first) / 64] >> (point - first) % 64 & 1; }
};

struct Cloud {
    const zPoint3d16s* points = nullptr;
    const z8u* intensity = nullptr;
    Buffer<CloudPiece> pieces;
};

// For roughness every point counts. Other tools want sharp edges and no strays, so a host's job is one of
// these when it measures nothing else.
bool measuresRoughness(const RVOElementSurfaceData* surface);

constexpr z64s roomAroundCloud = 4; // pixels that the points don't reach, at each border of the grid

// Cuts the frame's part of the current sensor's points.
zResult cutCloud(RVOElementSurfaceData* surface, Cloud& cloud);
// A grid around the origin that holds all points.
zResult makeGrid(RVOElementSurfaceData* surface, const Cloud& cloud);
// Once the map is filled: on which sides it ends since the cloud does.
void findCloudEnds(RVOElementSurfaceData* surface);
