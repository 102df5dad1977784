// Whether a gauge plate is as wide and as thick as the job says.
//
// Each sensor stands by the faces on its own side. When the plate is larger, sensors on both sides stand off
// by as much, and yet every face fits. But faces between them, which both see, end elsewhere for one than for
// the other.
#pragma once

#include "Calibration/Runs/FaceMatch.h"
// `noise`: how far points lie off their faces, mm.
zResult checkSizes(RVOElementSurfaceData* surface, const Buffer<SensorScan>& scans,
                   std::span<const BodyFace> faces, const Buffer<RvoTransform3D>& toPlate, z64f noise,
                   bool& areRight);
