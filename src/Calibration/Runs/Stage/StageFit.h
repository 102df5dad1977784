// Where a stage, the sensors around it and the plate on it stand to each other, from points on the plate's
// faces.
//
// The frame is that of the stage: x is the way of its axis X, z is square to the axes X and Y. The stage
// turns about z, and its origin lies on that axis at the height of the plate's middle. What the frames don't
// tell stays as the plate lies: without a turn the origin is the plate's middle, without motions the frame is
// the plate's.
#pragma once

#include "Calibration/Runs/Stage/SidePyramidFaces.h"

// How the stage stood in a frame.
struct StageFrame {
    zPoint3d64f moved = {}; // along X, Y and Z, mm
    z64f turn = 0;          // of what the sensors see, to turn it back; degrees
    z32s clamping = 0;      // once the stage has moved along Z, the plate may lie otherwise: 1
};

struct StageSensor {
    RvoTransform3D pose = unitTransform;
    z64f theta = 0, phi = 0; // how it stands askew on its way, degrees

    RvoCoordinate main() const { return {0, 0, 0, theta, 0, phi, RvoCoordinateMode_AffineYZX, 0}; }
};

struct Stage {
    RvoTransform3D plates[2] = {unitTransform, unitTransform}; // for each clamping
    z64f lean = 0; // of the axis Y towards X, from the square; degrees
    StageSensor sensors[16];
    bool knowsX = false, knowsY = false, knowsTurn = false; // the ways of these axes

    zPoint3d64f wayOfY() const;
    RvoTransform3D toPlate(const StageSensor& sensor, const StageFrame& frame) const; // from the sensor
};

class StageReport;

class StageFit {
public:
    StageFit(Stage& stage, const SidePyramidFaces& faces, const StageReport& report)
        : stage_(stage), faces_(faces), report_(report) {}

    PoseFit fit;               // with groups whose sensor and frame are numbers in the stage and in `frames`
    Buffer<StageFrame> frames; // that of number 0 is the one from which others have moved
    z64f leastMotion = 0.05;   // mm and degrees
    // The stage may turn either way. With a larger deviation in mm the other sense is tried, too, and all
    // turns get the sign that fits.
    z64f satisfactory = 1e300;

    // Starts with the stage as it is, and improves it. Returns 0 when the points don't determine it.
    zResult run(RvoJobQueue* queue);
    // Whether all sensors see the plate where it is: the limit in mm holds for each.
    zResult check(z64f limit, RvoJobQueue* queue, bool& isGood);
    z64f misfit = 0; // mm, of whole faces, after that: large when the plate has other sizes

private:
    bool isSeen(z64s frame) const;
    bool movesAlong(z64f zPoint3d64f::*axis) const;
    bool turns() const;
    void addUnknowns();
    StageSensor sensorAt(const z64f* values, z32s sensor) const;
    Stage stageAt(const z64f* values) const;
    RvoTransform3D placeOf(const PointGroup& group, const z64f* values) const;
    void takeOutliersBack();
    zResult checkSteadiness(bool& isSteady);
    Miss missOf(const BodyPoint& point, zPoint3d64f place) const;
    template <class Report> zResult solve(RvoJobQueue* queue, const Report& report);
    zResult checkPlate(RvoJobQueue* queue, bool& isOne);
    Unknowns shiftOf(z32s sensor) const;

    Stage& stage_;
    const SidePyramidFaces& faces_;
    const StageReport& report_;
    Unknowns plates_[2], lean_, flanks_,
        sensors_[16]; // the plates' are those of the way back, from the stage
    z32s sensorCount_ = 0;
};
