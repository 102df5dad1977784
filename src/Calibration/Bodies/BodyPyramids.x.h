// Truncated pyramids on calibration bodies: their corners, faces and files, and which measured plane shows
// which face.
#pragma once

#include "Calibration/Bodies/CalibrationBody.x.h"
#include "Platform/Class.h"
#include "Utilities/Fits/PlaneFit.h"

#include <limits>

constexpr z32s pyramidCorners = 8, pyramidFaces = 5;
constexpr z32s mostBodyPlanes = 32767; // their numbers have 16 bits

// The corners of the sides towards -y, +x, +y and -x and of the top, which are the faces of the modes 1 to 5.
constexpr z32s cornersOfFace[pyramidFaces][4] = {
    {0, 1, 5, 4}, {1, 2, 6, 5}, {2, 3, 7, 6}, {0, 4, 7, 3}, {4, 5, 6, 7}};
constexpr bool isPyramidFace(z32s mode) { return mode >= 1 && mode <= pyramidFaces; }

// Tells the user that a body has more pyramids than the tools can number, and which setting to blame. Gives
// the failure.
struct PyramidCount {
    z32s count;
    const char* label; // in the list of settings
};
zResult refuseCounts(RvoGlobalParams* params, std::initializer_list<PyramidCount> counts);

struct PyramidSize {
    z64f topWidth, bottomWidth, height;

    // The bottom's corners 0 to 3 and then the top's, each counter-clockwise from (-, -) on.
    zPoint3d64f corner(z32s index) const {
        const z64f half = (index < 4 ? bottomWidth : topWidth) / 2;
        return {index % 4 == 1 || index % 4 == 2 ? half : -half, index % 4 >= 2 ? half : -half,
                index < 4 ? 0 : height};
    }
};

// The points of a list one after the other, for descriptions of a file: a writer takes them, a reader adds
// them.
struct PointSequence {
    zArrayList* list; // of zPoint3d32f
    z64s next = 0;

    template <z64u count, class Xml, class Describe> void describe(Xml& xml, const Describe& describePoints) {
        zPoint3d32f points[count] = {};
        if constexpr (!Xml::reads) std::copy_n(itemsOf<zPoint3d32f>(list).data + next, count, points);
        describePoints(points);
        if constexpr (Xml::reads)
            for (const zPoint3d32f& point : points)
                if (xml.status == 1) xml.status = zArrayList_Add(list, &point);
        next += count;
    }
};
template <class Xml> void describePyramid(Xml& xml, const char* name, PointSequence& points) {
    points.describe<pyramidCorners>(xml, [&](zPoint3d32f* corners) {
        xml.element(name, [=](Xml& pyramid) {
            for (z32s i = 0; i < 4; ++i) describePoint(pyramid, NumberedName("BottomPoint_", i), corners[i]);
            for (z32s i = 0; i < 4; ++i) describePoint(pyramid, NumberedName("TopPoint_", i), corners[4 + i]);
        });
    });
}

// ---- the plane through points of a face that looks more or less along an axis: 0 x, 1 y, 2 z

class FaceFit {
public:
    explicit FaceFit(z32s axis) : axis_(axis) {}
    void add(zPoint3d32f point);
    zPoint3d64f centre() const;
    // Towards the axis's positive end. The axis itself, and false from `solve`, for points on a line.
    bool solve(zPoint3d64f* normal) const;
    zPoint3d64f normal() const {
        zPoint3d64f normal;
        solve(&normal);
        return normal;
    }

private:
    z32s axis_;
    zPoint3d64f origin_ = {};
    PlaneSums sums_; // with the axis as height
};

// ---- which face is it?

struct MeanPoint {
    zPoint3d64f sum = {};
    z64f weight = 0;

    void add(zPoint3d64f point, z64f weightOfPoint = 1) {
        sum += weightOfPoint * point;
        weight += weightOfPoint;
    }
    zPoint3d64f mean() const { return weight > 0 ? 1 / weight * sum : zPoint3d64f{}; } // zero without points
};

// The first plane with the smallest value of `distanceOf` below `bound`, or null.
constexpr z64f notThisPlane = std::numeric_limits<z64f>::infinity();
template <class DistanceOf>
RvoCalibPlane* nearestPlane(Items<RvoCalibPlane> planes, z64f bound, const DistanceOf& distanceOf) {
    RvoCalibPlane* nearest = nullptr;
    for (RvoCalibPlane& plane : planes) {
        const z64f distance = distanceOf(plane);
        if (!(distance < bound)) continue;
        bound = distance;
        nearest = &plane;
    }
    return nearest;
}
RvoCalibPlane* baseOf(Items<RvoCalibPlane> planes); // or null
// The turn from the measured base's frame to that of the sensor; none without a base.
RvoTransform3D tiltOfBase(Items<RvoCalibPlane> measured);
constexpr z64f squaredDistance(z64f x, z64f y) { return x * x + y * y; }

// The planes of a plate with pyramids, or of one of its sides.
struct PyramidPlanes {
    Items<RvoCalibPlane> planes; // the base, of mode 0, comes first
    const zPoint3d64f* normals;  // of the faces, by mode
    z64f reach;                  // mm, measured planes are matched within it
    Items<z8u> valid = {};       // by corner, 0 for pyramids that there aren't; none: there are all

    bool has(const RvoCalibPlane& face) const {
        const z32s corner = face.vertexIndex[0];
        return isPyramidFace(face.mode) && (corner >= valid.count || valid[corner]);
    }
    // The measured planes get the modes of the faces that look the same way once `turn` is applied, and the
    // base gets its place. The cosine between the normals must be greater than `least`; it is given to
    // `found(plane, cosine)`.
    template <class Found>
    void findModes(Items<RvoCalibPlane> measured, const RvoTransform3D& turn, z64f least,
                   const Found& found) const {
        for (RvoCalibPlane& plane : measured)
            if (plane.mode == 0)
                takePlace(plane, planes[0]);
            else if (plane.mode > 0)
                if (const Match match = faceAlong(vectorToOuter(turn, plane.normal), least); match.mode) {
                    plane.mode = match.mode;
                    found(plane, match.cosine);
                }
    }
    // Gives a measured face the place of the nearest one of its mode, seen along its own z axis. Null, and -1
    // as its number, when there is none.
    RvoCalibPlane* match(RvoCalibPlane& measured, const RvoTransform3D& toBody) const;
    // The shift along y that brings the mean of the measured faces, in which large ones count more, to that
    // of the body's. False when one of them has no faces.
    bool meanShiftY(Items<RvoCalibPlane> measured, z64f* shift) const;

private:
    struct Match {
        z32s mode; // 0 for none
        z64f cosine;
    };
    Match faceAlong(zPoint3d64f direction, z64f least) const;
    static void takePlace(RvoCalibPlane& measured, const RvoCalibPlane& plane) {
        measured.planeIndex = plane.planeIndex;
        measured.column = plane.column;
        measured.row = plane.row;
    }
};
