// Sphere plates from inside.
#pragma once

#include "Calibration/CalibrationBody.x.h"
#include "Calibration/RvoSphereArrayPlate.h"

struct RvoSphereArrayPlate : zObject {
    struct Settings {
        RvoGlobalParams* GlobalParams = nullptr;
        RvoSphereArrayPlateParams Parameter;
        RvoCoordinate BodyCoordinate;
        z32s UsingInputPoints = 0;
    };
    // What belongs to the settings. Files are read into another one.
    struct Geometry {
        Settings settings;
        Owned<zArrayList> VertexRefPoints;     // of zPoint3d32f
        Owned<zArrayList> NominalPlanes;       // of RvoCalibPlane
        Owned<zArrayList> InputPoints;         // working copies of the two
        Owned<zArrayList> CalibrationPlanes;   //
        OwnedWithItems<zArrayList> ElementMap; // of RvoElementItem*
        bool isOutdated = false;               // the settings have changed since
    } geometry;
    BodyFacets mesh;
    Owned<zArrayList> PlaneElemPoints; // of zPoint3d32f
    zText256 ReportFileName = "";
};

constexpr z32s sphereCommand = 5001; // of the elements that stand for spheres

inline FrustumPlate formOf(const RvoSphereArrayPlateParams& plate) {
    return {{plate.PlateSizeX, plate.PlateSizeY, plate.PlateSizeZ},
            plate.BaseTopSizeX,
            plate.BaseTopSizeY,
            plate.BaseTopHeight};
}
zResult buildNominal(RvoSphereArrayPlate::Geometry& geometry);
// Nominal geometry, and working copies of it.
zResult buildWorking(RvoSphereArrayPlate::Geometry& geometry);
