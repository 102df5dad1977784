// Whether a gauge plate is as wide and as high as the job says, when no sensor sees both ends of it.
//
// Each sensor fits to the faces at its own end. When the plate is larger, the sensors at both ends stand off
// by as much, and yet every face fits. Only where the faces between both ends stop shows it.
#pragma once

#include "Calibration/Runs/FaceMatch.h"
#include "InfoManage/Job/CalibrationReport.h"

struct RvoCuboidGaugePlate;

struct PlateSizes {
    enum Check : z32s {
        Right,
        Wrong,
        Doubtful, // it seems to be a little off
        Open,     // the scans don't show it
    };
    Check width = Right, height = Right;
    bool isAnyWrong() const { return width == Wrong || height == Wrong; }
};
zResult checkSizes(RVOElementSurfaceData* surface, const Buffer<SensorScan>& scans,
                   std::span<const BodyFace> faces, const Buffer<RvoTransform3D>& toPlate, PlateSizes& sizes);

// Tells the user which sizes a calibration rests on that nobody has seen or measured. Sensors that stand as
// before have been told of, or confirm the sizes.
zResult tellOpenSizes(const CalibrationReport& report, const PlateSizes& sizes,
                      const RvoCuboidGaugePlate& plate, bool standAsBefore);
