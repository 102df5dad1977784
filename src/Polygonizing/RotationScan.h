// The mesh of a part that turned in front of a sensor: each row of the input is a profile, taken at the next
// angle. Every second pixel becomes a vertex, like the fields of one colour on a chess board.
#pragma once

#include "DataManage/RVOElementSurfaceData.h"
#include "Utilities/RvoGeomTransform.h"

struct RotationScan {
    RVOElementSurfaceData* surface;
    RvoSensorConfig* config;
    RvoElementMapIO* store; // or null
    z32s sensor, frame;
    bool readsPoints;    // when there is no map
    bool usesReversals;  // those of the sensor's axes, and of the job's y axis
    bool fillsBySurface; // vertices spread over the pixels around them, but not across jumps; else: over all

    zResult mesh() const; // gives it to the surface data
};
