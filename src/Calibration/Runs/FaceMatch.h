// Which face or ball of a calibration body each plane and ball is that a sensor has measured.
//
// Sensors see clamps, tables and beams, too, and only parts of faces. Whether a match was right shows after
// the fit: then each point has to lie within the borders of its face.
#pragma once

#include "Calibration/Runs/SensorScans.h"

#include <span>

struct BodyFace { // or a ball; without edges and radius there is none of that number
    static constexpr z32s mostEdges = 12;

    zPoint3d64f normal = {}, middle = {}; // out of the body
    zPoint3d64f outwards[mostEdges] = {}; // from the middle across each edge of its convex hull
    z64f reach[mostEdges] = {};           // how far the face goes there
    z32s edges = 0;
    z64f radius = 0; // of a ball, which has no normal

    void setCorners(std::span<const zPoint3d64f> corners); // in order around the face
    z64f heightOf(zPoint3d64f place) const { return dot(normal, place - middle); }
    z64f distanceBeside(zPoint3d64f place) const; // 0 within its borders
};

// Finds the body, which may lie up to 20 degrees beside its expected place, anywhere in the scan, and gives
// the scan's records the numbers of their faces (planeId), or -1. Returns how many have one.
z32s matchFaces(const SensorScan& scan, std::span<const BodyFace> faces, RvoTransform3D& toBody);

// Whether the faces that were found tell where the body lies: three of them meet in a point.
bool showsPlace(const SensorScan& scan, std::span<const BodyFace> faces);

// Whether the points of the scan lie within the borders of their faces: all but a few, which may be smeared.
bool staysWithinFaces(const PointGroup& group, std::span<const BodyFace> faces, const RvoTransform3D& toBody);
