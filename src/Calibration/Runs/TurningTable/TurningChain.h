// Brings sensors around a turning table into one frame. Each knows its place beside the table, but neither
// its angle about the axis nor its height along it: these follow from what several sensors have seen.
#pragma once

#include "Calibration/Runs/TurningTable/TurningBodies.h"

#include <numbers>
#include <optional>

struct AlignedSensor {
    SensorScan scan;
    TurningBody body;
    z64f deviation = 0, uncertainty = 0; // mm; of its points, and of its place
    z64f drift = 0;                      // mm; what its points have in common
    bool isAsSet = false;                // how it stands beside the axis
    bool isGood = false;                 // enough to be stored
    bool isLinked = false;               // its frame is the common one
    bool hasMark[2] = {};                // of its boards

    // A sensor whose x axis leads up instead of down: its scan has a negative pitch.
    bool isUpsideDown() const { return scan.scale.x < 0; }
    RvoTransform3D frame() const { // to the common frame, as the sensor itself counts x
        return isUpsideDown() ? body.sensor * aboutZ(std::numbers::pi) : body.sensor;
    }

    void link(const RvoTransform3D& motion) {
        body.move(motion);
        isLinked = true;
    }
};

// The sensor that stands most like the others.
z64s middleSensor(std::span<const AlignedSensor> sensors);

// The balls are numbered by the way the table turns. That doesn't tell them from each other when the line
// through them passes close to the axis.
bool standAcrossAxis(const TurningBody& balls);
// By the middles of the two balls.
zPoint3d64f ballAt(const TurningBody& body, z32s ball);
void linkByBalls(std::span<AlignedSensor> sensors, z64s reference);

// By bright marks on a bar or cylinder, to the first sensor. `symmetry` is the angle by which a bar looks the
// same again, 0 for a cylinder.
zResult linkByMarks(RVOElementSurfaceData* surface, std::span<AlignedSensor> sensors, z64f symmetry);

// By the boards that they have seen, one after the other. Returns the sensor from which that started.
z64s linkByBoards(std::span<AlignedSensor> sensors);

// In which direction about the axis a sensor looks back, in radians; 0 for one that looks along it.
z64f directionOf(const RvoTransform3D& sensor);

// Those that have seen nothing together with the reference keep the angles between them that are configured,
// or those that a body along the axis tells. That has a symmetry, as above.
void placeOthers(RvoSensorConfig* config, std::span<AlignedSensor> sensors, z64s reference,
                 std::optional<z64f> symmetry);
