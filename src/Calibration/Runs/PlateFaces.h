// A gauge plate as the sensors around it see it while it moves along its Y axis.
#pragma once

#include "Calibration/Runs/FaceMatch.h"

struct RvoCuboidGaugePlate;

// Builds the plate. Faces have its own numbers, from 1.
zResult readPlateFaces(RvoCuboidGaugePlate* plate, Buffer<BodyFace>& faces);

// Whether the faces that were matched tell a sensor's place across that way.
bool holdAcrossWay(const SensorScan& scan, std::span<const BodyFace> faces);

// For a sensor that sees nothing inclined along Y: its place there, from the ends of the longest face that
// was matched. `askew` is how it stands on the way. False when the scan doesn't show both ends, or when its
// faces don't hold it across the way either.
bool findPlaceOnWay(const SensorScan& scan, std::span<const BodyFace> faces, const RvoTransform3D& askew,
                    z64f& y);

// Whether the faces that two sensors see whole lie at the same place for both. Each fits to the side of the
// plate that it sees: when that is wider or narrower than it should be, nothing else tells.
zResult compareEnds(const Buffer<SensorScan>& scans, std::span<const BodyFace> faces,
                    const Buffer<RvoTransform3D>& toPlate, bool& areEqual);
