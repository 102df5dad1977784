#pragma once

#include "Filtering/MapRegion.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "SurfaceGeometry/Planes/RvoSinglePlane.h"
#include "Utilities/Fits/PlaneFit.h"
#include "Utilities/Geometry/RvoGeomMath.h"
#include "Utilities/RvoJobQueue.h"

struct RvoSinglePlane : zObject {
    RvoSinglePlane& all() { return *this; } // for accessors

    // ---- settings
    MapRegion region;
    zPoint3d64f scale = {0.01, 0.01, 0.001}; // mm for each column, row and height step
    zPoint3d64f offset = {};                 // mm
    z64f tolerance = 0;                      // mm
    z64f outlierRate = 2;
    z64f minArea = 0; // mm2
    z16s maxMask = 10000;
    bool useOneSegment = false;
    zArray2* normalMap = nullptr;
    RvoJobQueue* jobQueue = nullptr; // null: this thread alone

    // ---- from the set-up
    zArray2* heightMap = nullptr;
    zArray2* maskMap = nullptr;
    Held<zArray2> devMap;
    MapRegion area; // the region as it lies in these maps
    z32s mode = RvoPlaneChoice_AllPoints;
    z16s maskValue = 0;
    z64f minPixels = 3; // a fit needs more

    // ---- the fit
    bool success = true;
    FittedPlane plane; // of a map: in columns, rows and height steps; of points: in mm
    z64f deviation = 0;
    // The deviation of a map is that from the plane in mm, no longer that of the heights in steps.
    bool converted = false;
    z64f pixelCount = 0; // that the deviation rests on

    // ---- of point sets
    Buffer<zPoint3d64f> pointCopy;
    Buffer<z8u> pointUsed;
};

// Of the tilt of a map's plane: makes heights above the plane its pixels' distances from it.
inline z64f cosineOf(const RvoSinglePlane* plane) {
    const zPoint3d64f& scale = plane->scale;
    const z64f x = plane->plane.slopeX * scale.z / scale.x, y = plane->plane.slopeY * scale.z / scale.y;
    return 1 / std::sqrt(1 + x * x + y * y);
}

// Of the normal, in degrees: the angle to the z axis, and the direction in the x-y plane.
struct PlaneAngles {
    z64f tilt, azimuth;
};
inline PlaneAngles anglesOf(z64f slopeX, z64f slopeY) {
    return {RvoGeomMath_AcosInDeg(1 / std::sqrt(1 + slopeX * slopeX + slopeY * slopeY)),
            RvoGeomMath_Atan2InDeg(0 - slopeY, 0 - slopeX)};
}
// Where a map's plane lies, in mm.
inline RvoCoordinate placeOf(const RvoSinglePlane* plane) {
    const zPoint3d64f &scale = plane->scale, &offset = plane->offset, &centre = plane->plane.centre;
    const PlaneAngles angles =
        anglesOf(plane->plane.slopeX * scale.z / scale.x, plane->plane.slopeY * scale.z / scale.y);
    return {.X = centre.x * scale.x + offset.x,
            .Y = centre.y * scale.y + offset.y,
            .Z = centre.z * scale.z + offset.z,
            .A = angles.tilt,
            .B = angles.azimuth};
}
