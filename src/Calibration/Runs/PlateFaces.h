// A gauge plate as the sensors around it see it while it moves along its Y axis.
#pragma once

#include "Calibration/Runs/FaceMatch.h"

struct RvoCuboidGaugePlate;

// Builds the plate. Faces have its own numbers, from 1. There are none when its sizes can't be true.
zResult readPlateFaces(RvoCuboidGaugePlate* plate, Buffer<BodyFace>& faces);

// Whether the faces that were matched tell a sensor's place across that way.
bool holdAcrossWay(const SensorScan& scan, std::span<const BodyFace> faces);

// For a sensor that sees nothing inclined along Y: moves and shears its way to the plate along Y until the
// ends of the faces that were matched lie where it sees them. As these lie at several places across the way,
// they also tell how the sensor stands askew on it: `uncertainty` is that of what it sees around the plate,
// in mm. 0 when the scan doesn't show enough of both ends.
zResult findPlaceOnWay(RVOElementSurfaceData* surface, const SensorScan& scan,
                       std::span<const BodyFace> faces, RvoTransform3D& toPlate, z64f& uncertainty);
constexpr z64f mostUncertainOnWay = 0.15; // mm

// From the plate, which may lie askew on its way, to the common frame. Before any fit, a sensor's rough way
// to the plate tells that: what it sees along Y is the way.
RvoTransform3D tiltOnWay(const RvoTransform3D& toPlate);
