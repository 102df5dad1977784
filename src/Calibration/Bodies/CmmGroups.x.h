// Points that a coordinate measuring machine has taken of a calibration body, one group for each face or
// sphere.
#pragma once

#include "Calibration/Bodies/CalibrationBody.x.h"
#include "Platform/Class.h"
#include "Platform/zFile.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

#include <span>

struct CmmPoint {
    zPoint3d32f place; // in the body's frame
    z32s number;       // rises within a group
};

// Reads lines "number,x,y,z". A coordinate that a line lacks is that of the line before. The list is empty
// for a file without such lines. `body` is where the body lies in the machine.
zResult readCmmPoints(zTextFile* file, const RvoTransform3D& body, Buffer<CmmPoint>& points);

// A line of a report: where a corner is, should be, and how much is left behind the common offset. One that
// is none of the body's has a negative number.
zResult printCorner(zTextFile* file, z32s number, zPoint3d32f place, Items<zPoint3d32f> nominal,
                    zPoint3d64f offset);

// Their places as a new list of zPoint3d32f.
zResult keepPlaces(Owned<zArrayList>& places, const Buffer<CmmPoint>& points);

// The first group of points and what follows it: cut(points) until nothing is left.
inline std::span<const CmmPoint> cutGroup(std::span<const CmmPoint>& points) {
    size_t count = points.empty() ? 0 : 1;
    while (count < points.size() && points[count].number > points[count - 1].number) ++count;
    const auto group = points.first(count);
    points = points.subspan(count);
    return group;
}

// What fits a group of points.
struct CmmFace {
    enum Kind { None, Plane, Sphere } kind = None;
    zPoint3d64f centre = {};
    zPoint3d64f normal = {}; // of a plane, away from the body's origin
    z64f radius = 0;         // of a sphere

    z64f distanceTo(zPoint3d64f point) const { // signed
        return kind == Sphere ? lengthOf(point - centre) - radius : dot(normal, point - centre);
    }
};
// A sphere whose radius is within a tenth of the expected one, else a plane. Nothing fits points on a line or
// fewer than three.
zResult fitFace(std::span<const CmmPoint> points, CmmFace& face, z64f expectedRadius = 0);

// Where the first three measured planes of a corner meet.
struct PlaneCorner {
    PointSums sums;
    z32s count = 0;

    void add(zPoint3d64f normal, zPoint3d64f point) {
        if (count < 3) sums.add(normal, dot(normal, point));
        ++count;
    }
};
