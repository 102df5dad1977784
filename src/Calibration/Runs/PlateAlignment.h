// Aligns sensors that look from several sides at a gauge plate while it moves along Y.
//
// 1. The plane item of each sensor has found planes in its scan. Which faces of the plate they are tells
//    roughly how the sensor stands to it (matchFaces in FaceMatch.h).
// 2. All points that lie well within a face go into one fit (PoseFit): it moves all sensors, and tilts the
//    plate on its way, until the squares of the points' distances from their faces are least. A point p of
//    a scan lies at tilt^-1 * pose * main * p on the plate. `main` is affine: it turns x and z of the scan,
//    but y stays, as it is the way of the plate.
// 3. A sensor that sees no face inclined along Y has Y, A and C from the ends of the faces (placeOnWay in
//    PlateFaces.h), or else from marks that others see (PlateMarks). Then the fit goes on for the rest.
// 4. The result counts when the points of each sensor lie on their faces, all over them (FaceCheck in
//    FaceMatch.h), and when sensors on both sides see the faces between them end at the same places
//    (checkSizes in PlateFaces.h).
// 5. Only then all poses are stored together, in the configuration and in the sensors' plane items, where
//    features read them (storeSensors in CalibrationResult.cpp).
//
// The common frame has its origin in the plate, and its Y axis is the way of the plate, which may lie askew
// on it: two of its angles are found, too. The third one, about Y, is that of the frame.
//
// Other bodies, and plates together with cameras, are the matter of CubeScene.h.
#pragma once

#include "Calibration/Bodies/RvoCuboidGaugePlate.x.h"
#include "Calibration/Runs/CalibrationTool.h"
#include "Calibration/Runs/FaceMatch.h"
#include "Calibration/Runs/PlateMarks.h"

struct RvoGeomBcd;
struct ScanMosaic;

struct PlateAlignmentTool : CalibrationTool {
    PlateAlignmentTool() { sensorCount = 6; }

    RvoCuboidGaugePlate* plate = nullptr;
    RvoGeomBcd* mesh = nullptr; // the host's
};

struct PlateAlignmentRules {
    z64f mostDeviation;        // mm, for all sensors and for each
    bool needsAllSensors;      // that the job has
    bool showsPlate = false;   // in the pictures for the host
    bool clearsStatus = false; // of the configuration, when the plate doesn't fit
    bool movesMain;            // the places go into the main coordinates, else into the poses
};

class PlateAlignment {
public:
    PlateAlignment(const PlateAlignmentTool& tool, const PlateAlignmentRules& rules, RvoElementItem* item);

    // A refusal is a success that leaves the item unmeasured and the configuration as it was.
    zResult run();

private:
    struct Coordinates {
        RvoCoordinate main, pose;
    };
    zResult findFaces();
    zResult findMarks();
    std::span<const BodyFace> faces() const { return {faces_.data(), z64u(faces_.size())}; }
    zResult placeOnWays();
    zResult findLeftOut(zText256& doubt) const; // a sensor whose plane is not in use
    RvoTransform3D startOf(z32s sensor) const;  // from the sensor to the common frame, as configured
    zResult fit();
    zResult solve();
    // Of a sensor that sees nothing inclined along Y, marks on the plate tell Y and its angles A and C.
    // Without them, the ends of the faces tell these.
    bool usesMarks() const { return markItems_; }
    zResult useMarks();
    zResult placeMarks(); // that the sensors see whose faces tell their place
    RvoTransform3D plateAt(const z64f* values) const;
    Coordinates coordinatesOf(const PointGroup& group, const z64f* values) const;
    RvoTransform3D placeOf(const PointGroup& group, const z64f* values) const; // from the sensor to the plate
    z32s missOf(const BodyPoint& point, zPoint3d64f place, Miss* miss) const;
    void printStep() const;
    const PointGroup* findMisfit() const; // or null
    zResult store();
    zResult storeMarks();

    struct DrawnPlate;
    zResult draw(z64s scan, DrawnPlate& plate) const;
    zResult showLabels() const;
    zResult showHeights() const;
    zResult addImages(ScanMosaic& heights) const;
    zResult showDeviations() const;

    const PlateAlignmentTool& tool_;
    const PlateAlignmentRules rules_;
    RvoElementItem* const item_;
    RVOElementSurfaceData* const surface_;
    RvoSensorConfig* const config_;
    CalibrationReport report_;
    Buffer<BodyFace> faces_; // by the plate's own numbers, from 1
    Buffer<SensorScan> scans_;
    Buffer<RvoTransform3D> found_;                           // from each scan to the plate, roughly
    bool isWayOpen_[CalibrationTool::mostSensors] = {};      // scans whose faces tell nothing of the way
    z64f wayUncertainty_[CalibrationTool::mostSensors] = {}; // mm, of what the ends of the faces tell of it
    RvoElementItem* markItems_ = nullptr;                    // the group of those that the user has listed
    PlateMarks marks_;
    Buffer<BodyPoint> points_;
    PoseFit fit_;
    z32s step_ = 0; // of all fits
};
