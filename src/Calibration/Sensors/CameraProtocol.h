#pragma once

#include "Calibration/Sensors/CameraFit.h"
#include "InfoManage/Job/CalibrationReport.h"

// The titles of the columns, and a line for a camera.
struct CameraProtocol {
    z32s number;
    z64f deviation; // pixels
    CameraLens lens;
    RvoCoordinate pose;               // mm and degrees
    z64f residue;                     // mm
    const z64f* sensorTilt = nullptr; // degrees, of line sensors; it has no title

    void print(const CalibrationReport& report) const;
};
