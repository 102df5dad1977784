// A calibration body: a regular column with 4 to 6 sides, and a ball.
//
// The dimensions are those of the job's settings. A measured body corrects them.
#pragma once

#include "Platform/Declare.h"
#include "Utilities/Geometry/RvoGeomTransform.h"
#include "Utilities/Geometry/RvoPlaneRecord.h"

struct RvoGlobalParams;

SXL_CLASS(RvoPolygonSphere);

SXL_API zResult RvoPolygonSphere_Construct(RvoPolygonSphere** target, zAlloc* allocator);
// Needed first. In a calibration with four sensors the target lies: A and B become 90 degrees.
SXL_API zResult RvoPolygonSphere_SetGlobalParams(RvoPolygonSphere* target, RvoGlobalParams* params);
SXL_API zResult RvoPolygonSphere_SetModelCoordinate(RvoPolygonSphere* target, const RvoCoordinate* pose);

// Builds the target, and corrects it if there is a measured one. 0 for another number of sides.
SXL_API zResult RvoPolygonSphere_CreateCalibTarget(RvoPolygonSphere* target);
// Takes the points of a coordinate measuring machine, in the frame that the target's pose lies in, and builds
// it.
SXL_API zResult voPolygonSphere_ImportCmmPoints(RvoPolygonSphere* target, const char* path);
SXL_API z32s RvoPolygonSphere_UseCmmCorrection(RvoPolygonSphere* target); // 1: it is the measured one

// Both are the target's own. The vertices, of zPoint3d64f, are those of the lower end, then of the upper one.
SXL_API zArray1* RvoPolygonSphere_Vertex(RvoPolygonSphere* target);
// RvoPlaneRecord: the lower end (mode 0), the upper one (3), the sides (1), the ball (8).
SXL_API zArrayList* RvoPolygonSphere_CmmPlanes(RvoPolygonSphere* target);
