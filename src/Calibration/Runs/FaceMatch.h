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
    z64f radius = 0;     // of a ball, which has no normal
    z32s shownAs = -1;   // in the mask for the host; -1: as its number
    bool isOpen = false; // how far out it lies is found, for all such faces at once

    void setCorners(std::span<const zPoint3d64f> corners); // in order around the face
    void addEdges(zPoint3d64f direction, z64f half) {      // on both sides of the middle
        for (const z64f sign : {-1, 1}) {
            outwards[edges] = sign * direction;
            reach[edges++] = half;
        }
    }
    z64f heightOf(zPoint3d64f place) const { return dot(normal, place - middle); }
    z64f distanceBeside(zPoint3d64f place) const; // 0 within its borders
};

// How far a place lies off a face or ball, and the direction in which that grows.
inline Miss missOf(const BodyFace& face, zPoint3d64f place) {
    if (!(face.radius > 0)) return {.distance = face.heightOf(place), .away = face.normal};
    const zPoint3d64f arm = place - face.middle;
    const z64f length = lengthOf(arm);
    return {.distance = length - face.radius, .away = length > 0 ? 1 / length * arm : zPoint3d64f{0, 0, 1}};
}

// Finds the body, which may lie up to 20 degrees beside its expected place, anywhere in the scan, and gives
// the scan's records the numbers of their faces (planeId), or -1. Returns how many have one. Some faces may
// lie in one plane, as those of pyramids do: then their middles tell them apart, and the body has to be near.
// It may have one ball, but not several (matchBalls).
z32s matchFaces(const SensorScan& scan, std::span<const BodyFace> faces, RvoTransform3D& toBody,
                bool areAlike = false);

// Whether the faces that were found tell where the body lies: three of them meet in a point.
bool showsPlace(const SensorScan& scan, std::span<const BodyFace> faces);

constexpr z64f usualUnevenness = 0.008; // mm, of sensors that are a little bent

// Whether the points of the scan lie on their faces and within their borders: all but a few, which may be
// smeared. A small face that doesn't fit would hide among large ones, so each has to be better than the
// limit, in mm. distanceOf(point, place) tells how far off its face a point is.
class FaceCheck {
public:
    // `pitch` is that of the scans. Patches of a face have to lie within `mostUneven` mm on average: noise
    // hardly moves these, but a body of another size does, or one that slips.
    FaceCheck(std::span<const BodyFace> faces, z64f limit, z64f pitch, z64f mostUneven);

    template <class DistanceOf>
    zResult check(const PointGroup& group, const RvoTransform3D& toBody, DistanceOf&& distanceOf,
                  bool& doesFit) {
        TRY(sums_.allocate(z64s(faces_.size())));
        TRY(patches_.allocate(sums_.size() * patchesOfFace));
        z64f outside = 0, count = 0;
        for (const BodyPoint& point : group.points) {
            if (point.surface < 0) continue;
            const zPoint3d64f place = pointToOuter(toBody, toDouble(point.place));
            const z64f distance = distanceOf(point, place);
            for (Sum* sum : {&sums_[point.surface], &patchOf(point)}) {
                sum->squares += distance * distance;
                sum->distances += distance;
                ++sum->count;
            }
            outside += faces_[z64u(point.surface)].distanceBeside(place) > margin_;
            ++count;
        }
        const z64f all = z64f(group.points.size());
        doesFit = count > leastKept * all && outside <= mostOutside * count && isEachFaceGood();
        return 1;
    }

    z64f unevenness() const { return unevenness_; } // of the worst patches so far, but for noise, mm

private:
    static constexpr z64f mostOutside = 0.02; // of the points
    static constexpr z64f leastKept = 0.7;    // else half of a ball, say, was left out as strays
    static constexpr z64s patchesAcross = 16, patchesOfFace = patchesAcross * patchesAcross;
    struct Sum {
        z64f squares, distances, count;
    };
    Sum& patchOf(const BodyPoint& point) { // squares as the sensor sees them
        const auto number = [&](z64f place) {
            return patch_ > 0 ? z64s(std::floor(place / patch_)) & (patchesAcross - 1) : 0;
        };
        return patches_[point.surface * patchesOfFace + number(point.place.y) * patchesAcross +
                        number(point.place.x)];
    }
    bool isEachFaceGood();
    bool isFlat(z64s face); // but for noise

    std::span<const BodyFace> faces_;
    z64f limit_, mostUneven_, margin_; // mm
    z64f patch_ = 0;                   // mm; 0 for boards, whose few corners are one patch
    z64f unevenness_ = 0;
    Buffer<Sum> sums_, patches_;
};
