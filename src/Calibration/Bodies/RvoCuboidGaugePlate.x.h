// Gauge plates from inside.
#pragma once

#include "Calibration/Bodies/CalibrationBody.x.h"
#include "Calibration/Bodies/RvoCuboidGaugePlate.h"
#include "Platform/Class.h"

struct RvoCuboidGaugePlate : zObject {
    struct Settings {
        RvoGlobalParams* GlobalParams = nullptr;
        RvoCuboidGaugePlateParams PlateParameter;
        RvoCoordinate BodyCoordinate;
    } settings;
    struct Lists : BodyFacets {
        Owned<zArrayList> Vertex;            // of zPoint3d32f
        Owned<zArrayList> CalibrationPlanes; // of RvoCuboidPlaneParams
        Owned<zArrayList> CalSensorPlanes;   // copies of those that a sensor sees
    } lists;
    z32s UseCmmPoints = 0; // each build reads the file of measured points
    z32s IsMeasured = 0;   // the last one took them over
    zText256 CmmFileName = "";
};

inline Items<RvoCuboidPlaneParams> planesOf(const RvoCuboidGaugePlate& body) {
    return itemsOf<RvoCuboidPlaneParams>(body.lists.CalibrationPlanes.get());
}

inline void setPlane(RvoCuboidPlaneParams& plane, zPoint3d64f normal, zPoint3d64f middle) {
    const RvoTransform3D tilt = RvoGeomCommon_TiltTransform3D(normal.x, normal.y, normal.z);
    plane.normal = normal;
    plane.transform = transformOf(axisX(tilt), axisY(tilt), axisZ(tilt), middle);
}
// Lays the planes through their corners.
void fitPlanes(RvoCuboidGaugePlate& body);
// Replaces the nominal geometry by the measured one when that is possible.
zResult importFaces(RvoCuboidGaugePlate& body);
