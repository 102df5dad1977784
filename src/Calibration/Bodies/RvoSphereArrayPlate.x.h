// Sphere plates from inside.
#pragma once

#include "Calibration/Bodies/PlaneOrder.x.h"
#include "Calibration/Bodies/RvoSphereArrayPlate.h"
#include "Platform/Class.h"

struct RvoSphereArrayPlate : zObject {
    struct Settings {
        RvoGlobalParams* GlobalParams = nullptr;
        RvoSphereArrayPlateParams Parameter;
        RvoCoordinate BodyCoordinate;
        z32s UsingInputPoints = 0;
    };
    // The settings with all that follows from them. Files are read into another one.
    struct Geometry {
        Settings settings;
        Owned<zArrayList> VertexRefPoints;     // of zPoint3d32f
        Owned<zArrayList> NominalPlanes;       // of RvoCalibPlane
        Owned<zArrayList> InputPoints;         // the working copy of the points
        Owned<zArrayList> CalibrationPlanes;   // and that of the planes
        OwnedWithItems<zArrayList> ElementMap; // of RvoElementItem*
        RvoSphereArrayPlateParams builtFor;    // the settings that the nominal lists follow
    } geometry;
    BodyFacets mesh;
    Owned<zArrayList> PlaneElemPoints; // of zPoint3d32f
    zText256 ReportFileName = "";

    // ---- as the last sensor sees it
    PlacedBody seen;
    zPoint3d64f seenOffset = {};    // it lies that far from there
    zArrayList* measured = nullptr; // of RvoCalibPlane; the caller's
    Owned<zArray2> LocalHeightMap;  // z32s
    Owned<zArray2> LocalMaskMap;    // z16s: numbers of the planes, or -1
};

inline FrustumPlate formOf(const RvoSphereArrayPlateParams& plate) {
    return {{plate.PlateSizeX, plate.PlateSizeY, plate.PlateSizeZ},
            plate.BaseTopSizeX,
            plate.BaseTopSizeY,
            plate.BaseTopHeight};
}
inline SideRows rowsOf(const RvoSphereArrayPlateParams& plate) {
    return {plate.SphereDistanceX, plate.SphereDistanceY, plate.SphereCountX, plate.SphereCountY};
}
zResult buildNominal(RvoSphereArrayPlate::Geometry& geometry);
// Nominal geometry, and working copies of it.
zResult buildWorking(RvoSphereArrayPlate::Geometry& geometry);
// Builds what the settings have outrun. Measured planes stay as long as there are as many spheres.
zResult updateGeometry(RvoSphereArrayPlate::Geometry& geometry);
