// A gauge plate as the sensors around it see it while it moves along its Y axis.
#pragma once

#include "Calibration/Runs/FaceMatch.h"

struct RvoCuboidGaugePlate;

// Builds the plate. Faces have its own numbers, from 1. There are none when its sizes can't be true.
zResult readPlateFaces(RvoCuboidGaugePlate* plate, Buffer<BodyFace>& faces);

// For a sensor that sees nothing inclined along Y, and so leaves open where on its way the plate is: Y, A and
// C of the sensor's place. Each column of its points crosses the faces that were matched from one end to the
// other. Moves and shears the way to the plate until they end where the faces do. `uncertainty` is that of
// what it sees at the far side of the plate, mm. It is infinite when the scan doesn't show both ends.
zResult placeOnWay(RVOElementSurfaceData* surface, const SensorScan& scan, std::span<const BodyFace> faces,
                   z64f noise, RvoTransform3D& toPlate, z64f& uncertainty);
constexpr z32s openOnWay[] = {1, 3, 5};   // among X, Y, Z, A, B and C
constexpr z64f mostUncertainOnWay = 0.15; // mm; beyond it, marks place the sensor, or nothing does

// Whether the plate is as wide and as thick as the job says. Each sensor stands by the faces on its own side.
// When the plate is larger, sensors on both sides stand off by as much, and yet every face fits. But faces
// between them, which both see, end elsewhere for one than for the other.
zResult checkSizes(RVOElementSurfaceData* surface, const Buffer<SensorScan>& scans,
                   std::span<const BodyFace> faces, const Buffer<RvoTransform3D>& toPlate, z64f noise,
                   bool& areRight);
