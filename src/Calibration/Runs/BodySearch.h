// Finds a calibration body among clamps, tables and posts, whose planes look like its faces.
//
// Three faces tell where a body is, so each three planes are tried that could be some. The place counts at
// which the body explains the most of the scan and hides nothing that the sensor has seen.
#pragma once

#include "Calibration/Runs/FaceMatch.h"

// Sensors that stand askew on the way of the body see it sheared, by up to a few degrees.
enum class Shear { None, AlongWay };

// Like matchFaces, which does what it can when the scan doesn't show three faces: `toBody` leads roughly to
// the body, give or take 25 degrees, from any place. Planes of other things get no face.
zResult searchBody(const SensorScan& scan, std::span<const BodyFace> faces, RvoTransform3D& toBody,
                   Shear shear);
