// What is special about sensors around a gauge plate whose faces the plane items of the job have found. How
// sensors are aligned is told in SensorRing.h.
//
// The common frame has its origin in the plate. Its Y axis is the way of the plate, if the poses that are
// configured for the sensors turn these about Y only. The plate may lie askew on its way: its angles about X
// and Z are found, too, and that about Y is 0. Each sensor keeps the angles of its pose.
#pragma once

#include "Calibration/Bodies/RvoCuboidGaugePlate.x.h"
#include "Calibration/Runs/AroundPart/PlateMarks.h"
#include "Calibration/Runs/AroundPart/SensorRing.h"

struct RvoGeomBcd;
struct ScanMosaic;

struct PlateAlignmentTool : CalibrationTool { // the base of both tools
    PlateAlignmentTool() { sensorCount = 6; }

    RvoCuboidGaugePlate* plate = nullptr;
    RvoGeomBcd* mesh = nullptr; // the host's
};

struct PlateAlignmentRules {
    zPoint64f mostDeviation;      // of points: shares of the sizes of the plate along x and y
    bool needsAllSensors = false; // that the job has
    bool showsPlate = false;      // in the pictures for the host
    bool clearsStatus = false;    // see SensorRing
    bool movesPose = false;       // see SensorRing
};

class PlateAlignment : SensorRing {
public:
    PlateAlignment(const PlateAlignmentTool& tool, const PlateAlignmentRules& rules, RvoElementItem* item);

    // A refusal returns 0 and leaves the sensors as they were.
    zResult run();

private:
    zResult findPlate();
    zResult findFaces();
    zResult findMarks();
    zResult warnOfLeftOut(); // of a sensor whose plane is not in use
    // Of a sensor that sees nothing inclined along Y, marks on the plate tell Y and its angles A and C, where
    // the ends of the faces don't. Of one that sees nothing inclined along X, they tell X.
    zResult useMarks();
    zResult placeMarks(); // that the sensors see whose faces tell their place
    void printStep();
    void printResult();
    zResult storeMarks();

    struct DrawnPlate;
    zResult draw(z64s scan, DrawnPlate& plate) const;
    zResult showLabels() const;
    zResult showHeights() const;
    zResult addImages(ScanMosaic& heights) const;

    const PlateAlignmentTool& tool_;
    const PlateAlignmentRules rules_;
    PlateMarks marks_;
};
