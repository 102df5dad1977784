// What the tools for turning parts keep between runs.
#pragma once

#include "Polygonizing/Unwrapping/RvoCylindicalUnwrap.h"

#include "Platform/Class.h"
#include "Polygonizing/Unwrapping/AxisCalibration.h"

struct RvoCylindicalUnwrap : zObject {
    zText256 reportFileName = "";
    AxisCalibrationState axes;
    z32s runs = 0; // measurements and calibrations so far, for the console

    // An item that does something else, or is destroyed, won't go on with its calibration.
    void breakOff(const RvoElementItem* item) {
        if (axes.item == item) axes = {};
    }
};

// Fills the features for a list of values. No tool puts any into it: it has 0 values, and none is measured.
zResult writeValueList(const RvoElementItem* item);
