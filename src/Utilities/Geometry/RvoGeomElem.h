// The settings of five calibration bodies. They are stored as they stand, within the settings of a job and by
// the bodies themselves. Lengths are millimetres, angles degrees; a side's number is its place in X+, Y+, X-,
// Y-, Z+, Z-.
#pragma once

#include "Utilities/Geometry/RvoGeomTransform.h"

// A plate with an array of pyramids on each of its sides.
struct RvoSidePyramidParams {
    z64f PlateSizeX = 140.2, PlateSizeY = 65.2, PlateSizeZ = 14;
    z64f PyramidTopWidth = 4, PyramidBottomWidth = 12, PyramidHeight = 3.8;
    z64f PyramidDistanceX = 24, PyramidDistanceY = 14, PyramidDistanceZ = 20;
    z32s PyramidCountX = 5, PyramidCountY = 3, PyramidCountZ = 1;
    z32s DisplayParameter = 0, ParameterEditable = 0;
    z32s LoadFromFile = 0, LoadFromFileEditable = 0;
    z32s UseSideEditable = 1;
    RvoCoordinate CmmCoordinate; // where the body lies in the measuring machine
    z32s CmmCoordinateFlag = 0;
    z32s SaveToFile = 0, SaveToFileEditable = 0;
    z32s SideUsed[6] = {1, 1, 0, 1, 0, 0};
    z32s reserved = 0;
};
static_assert(sizeof(RvoSidePyramidParams) == 200 && offsetof(RvoSidePyramidParams, CmmCoordinate) == 104 &&
              offsetof(RvoSidePyramidParams, SideUsed) == 172);

// A pyramid and a sphere on the inclined face of a wedge. Their heights follow from the face.
struct RvoWedgePyramidParams {
    static constexpr z64f slope = 0.17632698070846498; // tan 10 degrees

    z64f WedgeWidth = 32, WedgeLength = 52;
    z64f WedgeStartHeight = 1, WedgeEndHeight = 1 + 52 * slope;
    z64f WedgeAngle = 10;
    z64f PyramidTopWidth = 10, PyramidBottomWidth = 20, PyramidHeight = 6;
    z64f PyramidCenterX = 16, PyramidCenterY = 20, PyramidCenterZ = 1 + 20 * slope;
    z64f SphereCenterX = 5, SphereCenterY = 5, SphereCenterZ = 1 + 5 * slope;
    z64f SphereRadius = 1.3;
    z32s reserved1 = 0;
    z32s SphereCount = 1, PyramidCount = 1;
    z32s DisplayParameter = 0, ParameterEditable = 0;
    z32s LoadFromFile = 0, LoadFromFileEditable = 0;
    z32s SaveToFile = 0, SaveToFileEditable = 0;
    z32s reserved2 = 0;
};
static_assert(sizeof(RvoWedgePyramidParams) == 160 && offsetof(RvoWedgePyramidParams, SphereCount) == 124);

// A cuboid with bevelled sides on a plate.
struct RvoCuboidGaugePlateParams {
    RvoCoordinate CmmCoordinate;
    z64f PlateSizeX = 100, PlateSizeY = 100, PlateSizeZ = 20;
    z64f TopWidth = 20, BottomWidth = 41.006;
    z64f TopLength = 70, BottomLength = 100;
    z64f Height = 15;
    z32s DisplayParameter = 0, ParameterEditable = 0;
    z32s LoadFromFileEditable = 0, LoadFromFile = 0; // in this order, unlike the other bodies
    z32s SaveToFile = 0, SaveToFileEditable = 0;
    z32s CmmCoordEditable = 0;
    z32s PlateMode = -1;
};
static_assert(sizeof(RvoCuboidGaugePlateParams) == 152 &&
              offsetof(RvoCuboidGaugePlateParams, PlateMode) == 148);

// A plate with an array of spheres on each of its sides.
struct RvoSphereArrayPlateParams {
    z64f PlateSizeX = 164, PlateSizeY = 82, PlateSizeZ = 10;
    z64f BaseTopSizeX = 144, BaseTopSizeY = 62, BaseTopHeight = 10;
    z64f SphereRadius = 3.97;
    z64f reserved1 = 0;
    z64f SphereCenterHeight = 3;
    z64f SphereDistanceX = 24, SphereDistanceY = 15.5, SphereDistanceZ = 20;
    z32s SphereCountX = 7, SphereCountY = 5, SphereCountZ = 1;
    z32s DisplayParameter = 0, ParameterEditable = 0;
    z32s LoadFromFile = 0, LoadFromFileEditable = 0;
    z32s UseSideEditable = 0;
    RvoCoordinate CmmCoordinate;
    z32s CmmCoordinateFlag = 1;
    z32s SaveToFile = 0, SaveToFileEditable = 0;
    z32s SideMode[6] = {0, 0, 0, 0, 2, 0}; // 0 leaves the side out, others select spheres
    z32s reserved2 = 0;
};
static_assert(sizeof(RvoSphereArrayPlateParams) == 224 &&
              offsetof(RvoSphereArrayPlateParams, CmmCoordinate) == 128 &&
              offsetof(RvoSphereArrayPlateParams, SideMode) == 196);

// An array of pyramids on the inclined sides of a plate.
struct RvoInclinedPyramidParams {
    z64f PlateSizeX = 160, PlateSizeY = 220, PlateSizeZ = 6;
    z64f BaseTopSizeX = 134, BaseTopSizeY = 194, BaseTopHeight = 13;
    z64f PyramidTopWidth = 6, PyramidBottomWidth = 18, PyramidHeight = 3.5;
    z64f PyramidDistanceX = 24, PyramidDistanceY = 25;
    z32s PyramidCountX = 5, PyramidCountY = 7;
    z32s DisplayParameter = 0, ParameterEditable = 0;
    z32s LoadFromFile = 0, LoadFromFileEditable = 0;
    RvoCoordinate CmmCoordinate;
    z32s CmmCoordinateFlag = 0;
    z32s SaveToFile = 0, SaveToFileEditable = 0;
    z32s reserved = 0;
};
static_assert(sizeof(RvoInclinedPyramidParams) == 184 &&
              offsetof(RvoInclinedPyramidParams, CmmCoordinate) == 112);

// Back to the defaults above.
SXL_API zResult RvoGeomElem_ResetSidePyramidParameter(RvoSidePyramidParams* params);
SXL_API zResult RvoGeomElem_ResetWedgePyramidParameter(RvoWedgePyramidParams* params);
SXL_API zResult RvoGeomElem_ResetCuboidGaugePlateParameter(RvoCuboidGaugePlateParams* params);
SXL_API zResult RvoGeomElem_ResetSphereArrayPlateParameter(RvoSphereArrayPlateParams* params);
SXL_API zResult RvoGeomElem_ResetInclinedPyramidArrayParameter(RvoInclinedPyramidParams* params);
