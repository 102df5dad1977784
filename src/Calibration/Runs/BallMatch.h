// Which ball or face of a plate with balls each one is that a sensor has measured.
//
//     Buffer<BodyFace> faces;
//     TRY(readFaces(plate, faces));
//     TRY(matchBalls(scan, faces, start, motion, balls));
//     if (balls >= 3) matchPlanes(scan, faces, motion * start, 1);
#pragma once

#include "Calibration/Runs/FaceMatch.h"

class CalibrationReport;
struct RvoSphereArrayPlate;

inline std::span<const BodyFace> spanOf(const Buffer<BodyFace>& faces) {
    return {faces.data(), z64u(faces.size())};
}

// By the numbers of the plate's own list; measured plates as they were measured. None of a plate that lacks a
// size: nobody could tell where its middle is, on which the common frame lies.
zResult readFaces(RvoSphereArrayPlate* plate, Buffer<BodyFace>& faces);
void printFaces(RvoSphereArrayPlate* plate, const CalibrationReport& report);

// `start` leads from the sensor to where the plate is expected. The plate may lie up to 20 degrees askew
// there, and beside it by half the distance of its balls; by more when the sensor sees where a row of balls
// ends. Finds the motion that leads on to the plate, gives the scan's records the numbers of their balls
// (planeId), or -1, and counts the balls.
zResult matchBalls(const SensorScan& scan, std::span<const BodyFace> faces, const RvoTransform3D& start,
                   RvoTransform3D& motion, z32s& count);

// The same for flat faces, once the plate's place is known to `tolerance` mm. A face may have been measured
// in several parts.
z32s matchPlanes(const SensorScan& scan, std::span<const BodyFace> faces, const RvoTransform3D& toPlate,
                 z64f tolerance);
