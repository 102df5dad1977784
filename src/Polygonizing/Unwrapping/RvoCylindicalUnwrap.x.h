// What the tools for turning parts keep between runs.
#pragma once

#include "Polygonizing/Unwrapping/RvoCylindicalUnwrap.h"

#include "Platform/Class.h"
#include "Polygonizing/Unwrapping/AxisCalibration.h"

struct RvoCylindicalUnwrap : zObject {
    zText256 reportFileName = "";
    AxisCalibrationState axes;
    z32s stepDifferences = 0; // so far, for the console
};

struct RvoGeomBcd;
struct RvoGlobalParams;
// Writes the mesh of a part to a file, when the job stores such files.
zResult storePartMesh(RvoGlobalParams* params, RvoGeomBcd* mesh, bool isTemporary = false);
