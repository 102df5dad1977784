// Aligns sensors that look from several sides at a gauge plate while it moves along Y.
//
// The common frame has its origin in the plate, and its Y axis is the way of the plate, which may lie askew
// on it: two of its angles are found, too. The third one, about Y, is that of the frame.
#pragma once

#include "Calibration/Bodies/RvoCuboidGaugePlate.x.h"
#include "Calibration/Runs/CalibrationTool.h"
#include "Calibration/Runs/FaceMatch.h"
#include "Calibration/Runs/PlateMarks.h"
#include "InfoManage/Job/CalibrationReport.h"

struct ScanMosaic;

struct PlateAlignmentTool : CalibrationTool {
    RvoCuboidGaugePlate* plate = nullptr;
};

struct PlateAlignmentRules {
    z64f mostDeviation;   // mm, for all sensors and for each
    bool needsAllSensors; // that the job has
    // A sensor that sees nothing inclined along Y keeps its angles A and C; the ends of the plate tell its Y.
    bool allowsOpenWay;
    bool usesMarks = false;  // where they tell it better, if the job has items for marks
    bool showsPlate = false; // in the pictures for the host
    bool movesMain;          // the places go into the main coordinates, else into the poses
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
    const char* whatIsMissing();
    bool findWay(z64s scan);                   // from the ends of a face
    RvoTransform3D startOf(z32s sensor) const; // from the sensor to the common frame, as configured
    zResult fit();
    zResult placeByMarks(); // 0 when a sensor's place stays open
    zResult storeMarks();
    RvoTransform3D plateAt(const z64f* values) const;
    Coordinates coordinatesOf(const PointGroup& group, const z64f* values) const;
    RvoTransform3D placeOf(const PointGroup& group, const z64f* values) const; // from the sensor to the plate
    void printStep() const;
    bool isGood() const;
    zResult store();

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
    Buffer<RvoTransform3D> found_;                    // from each scan to the plate, roughly
    bool isOpen_[CalibrationTool::mostSensors] = {};  // scans whose faces tell nothing of the way
    bool hasEnds_[CalibrationTool::mostSensors] = {}; // but the ends of the plate do
    RvoElementItem* markItems_ = nullptr;
    Buffer<PlateMark> seen_[CalibrationTool::mostSensors];
    PlateMarks marks_;
    Buffer<BodyPoint> points_;
    PoseFit fit_;
};
