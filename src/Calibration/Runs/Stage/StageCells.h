// What a sensor has seen of a plate on a stage, as pictures and in cells.
#pragma once

#include "Calibration/Runs/Stage/SidePyramidFaces.h"
#include "Calibration/Runs/Stage/StageRecord.h"

struct StageView {
    RVOElementSurfaceData* surface;
    const Buffer<SensorScan>& scans; // of one sensor
    const Buffer<StageFrame>& frames;
    const Stage& stage; // with the sensor as its first
    const SidePyramidFaces& faces;
    zPoint3d64f plateSize;

    // The deviations of all frames side by side, for the host, and the means of their points within cells of
    // 5 x 5 pixels of that picture.
    zResult keepCells(StageRecord& record) const;
};
