// The dimensions of the calibration bodies. Each body has a key; all of them are settings of the job, apart
// from the pyramid grid, which holds its own.
#include "Calibration/Bodies/RvoPyramidGrid.h"
#include "ElementTree/RVOElement.x.h"
#include "InfoManage/Definitions/JobSettingTables.h"
#include "Platform/Class.h"
#include "Platform/Numbers.h"

namespace {

// ---- simple bodies. What their three numbers mean stands in RvoSimulatorParameter.fields.h.

// A body that the job doesn't use can't be put on display.
zResult displayBody(RvoGlobalParams* params, z32s type, z32s on) {
    if (RvoGlobalParams_CalibrationBodyType(params) != type && !RvoGlobalParams_IsBaseCalibBody(params, type))
        return 1;
    return RvoGlobalParams_SetDisplayCalibrationBody(params, type, on);
}

#define BODY(record, Part, part)                                                                             \
    READ(RvoGlobalParams_CalibrationBody(at.params, record).part),                                           \
        WRITE(RvoGlobalParams_SetCalibrationBody##Part(at.params, value, record))
// The host sees a radius where the job holds a diameter.
#define HALF(record, Part, part)                                                                             \
    READ(RvoGlobalParams_CalibrationBody(at.params, record).part / 2),                                       \
        WRITE(RvoGlobalParams_SetCalibrationBody##Part(at.params, 2 * z64f(value), record))
#define DISPLAY(type)                                                                                        \
    {                                                                                                        \
        0, toggle, READ(RvoGlobalParams_DisplayCalibrationBody(at.params, type)),                            \
            WRITE(displayBody(at.params, type, value)), {}, ALWAYS                                           \
    }
#define OWN(Kind, ident)                                                                                     \
    READ(RvoGlobalParams_CalibrationBody##Kind(at.params, ident)),                                           \
        WRITE(RvoGlobalParams_SetCalibrationBody##Kind(at.params, value, ident))
#define CONE(Kind, index)                                                                                    \
    {                                                                                                        \
        38 + index, length, READ(RvoGlobalParams_##Kind##ConeParam(at.params, index)),                       \
            WRITE(RvoGlobalParams_Set##Kind##ConeParam(at.params, value, index))                             \
    }

// clang-format off
constexpr JobSetting squareBar[] = {
    DISPLAY(1), {1, length, BODY(1, X, x)}, {2, length, BODY(1, Y, y)}, {3, length, BODY(1, Z, z)},
};
constexpr JobSetting cylinder[] = {DISPLAY(2), {4, length, HALF(2, X, x)}, {5, length, BODY(2, Z, z)}};
constexpr JobSetting sphere[] = {DISPLAY(3), {6, length, HALF(3, X, x)}};
constexpr JobSetting cone[] = {
    DISPLAY(4), {13, length, HALF(4, X, x)}, {14, length, HALF(4, Y, y)}, {15, length, BODY(4, Z, z)},
};
constexpr JobSetting pyramid[] = {
    DISPLAY(5), {16, length, BODY(5, X, x)}, {17, length, BODY(5, Y, y)}, {18, length, BODY(5, Z, z)},
};
constexpr JobSetting ballBar[] = {
    DISPLAY(6), {7, length, HALF(6, X, x)}, {8, length, HALF(6, Y, y)}, {9, length, BODY(6, Z, z)},
    {10, toggle, OWN(Bool, 10)}, {11, length, BODY(30, X, x)}, {12, length, BODY(28, Z, z)},
};
constexpr JobSetting sixSidedPyramid[] = {
    DISPLAY(7), {19, length, BODY(7, X, x)}, {20, length, BODY(7, Y, y)}, {21, length, BODY(7, Z, z)},
};

zResult showPyramidCount(const NewDefinition& made) {
    return RvoElemDefine_SetCalibBodyConfigFloat(made.definition, made.value, made.place.key, made.number, made.unit,
                                                 made.visible);
}
constexpr JobSetting pyramidAroundCylinder[] = {
    DISPLAY(8), {22, length, BODY(8, X, x)}, {23, length, BODY(8, Y, y)}, {24, length, BODY(8, Z, z)},
    {25, length, HALF(25, X, x)}, {26, storedPlain, READ(roundInt32(RvoGlobalParams_CalibrationBody(at.params, 25).y)),
     WRITE(RvoGlobalParams_SetCalibrationBodyY(at.params, value, 25)), {}, {}, {}, showPyramidCount},
    {27, length, BODY(25, Z, z)},
};
constexpr JobSetting convexCone[] = {
    DISPLAY(9), CONE(Convex, 0), CONE(Convex, 1), CONE(Convex, 2), CONE(Convex, 3), CONE(Convex, 4),
};
constexpr JobSetting concaveCone[] = {
    DISPLAY(10), CONE(Concave, 0), CONE(Concave, 1), CONE(Concave, 2), CONE(Concave, 3), CONE(Concave, 4),
};
constexpr JobSetting checkerboard[] = {
    DISPLAY(14), {28, length, BODY(14, X, x)}, {29, length, BODY(14, Y, y)}, {30, length, BODY(14, Z, z)},
};
constexpr JobSetting roughnessStandard[] = {
    DISPLAY(15), {43, length, BODY(15, X, x)}, {44, length, BODY(15, Y, y)}, {45, length, BODY(15, Z, z)},
    {46, length, BODY(26, X, x)}, {47, length, BODY(26, Y, y)}, {48, length, BODY(26, Z, z)},
    {49, length, BODY(27, X, x)}, {50, angle, BODY(27, Y, y)}, {51, length, BODY(27, Z, z)},
};
constexpr JobSetting ballGrid[] = {
    DISPLAY(16), {52, length, BODY(16, X, x)}, {53, length, BODY(16, Y, y)}, {54, length, BODY(16, Z, z)},
    {55, length, HALF(28, X, x)},
};
constexpr JobSetting polygonSphere[] = {
    DISPLAY(20), {56, storedPlain, OWN(Int, 56)},
    {57, length, BODY(20, X, x)}, {58, length, BODY(20, Y, y)}, {59, length, BODY(20, Z, z)},
    {60, length, BODY(29, X, x)}, {61, length, BODY(29, Y, y)}, {62, length, BODY(29, Z, z)},
};
constexpr JobSetting cubeSpheres[] = {
    DISPLAY(21), {63, length, BODY(21, X, x)}, {64, length, BODY(21, Y, y)}, {65, length, BODY(21, Z, z)},
};
constexpr JobSetting foldingCheckerboard[] = {
    DISPLAY(22), {31, length, BODY(22, X, x)}, {32, length, BODY(22, Y, y)}, {35, length, BODY(30, Y, y)},
    {33, length, BODY(22, Z, z)}, {34, angle, BODY(30, Z, z)}, {36, storedPlain, OWN(Int, 36)},
    {37, length, BODY(19, Z, z)},
};

// ---- plates. The first setting shows the others.

#define PLATE(Plate, Field)                                                                                  \
    READ(RvoGlobalParams_##Plate(at.params)->Field), WRITE_FIELD(RvoGlobalParams_##Plate(at.params)->Field)
#define PLATE_IF(Plate, Flag) ASK(RvoGlobalParams_##Plate(at.params)->Flag)
#define PLATE_SIZE(first, Plate, X, Y, Z)                                                                    \
    {first, length, PLATE(Plate, X)}, {first + 1, length, PLATE(Plate, Y)}, {first + 2, length, PLATE(Plate, Z)}
// Where the plate lies in the measuring machine.
#define MACHINE_POSE(first, Plate, Flag)                                                                     \
    {first, length, PLATE(Plate, CmmCoordinate.X), PLATE_IF(Plate, Flag)},                                   \
    {first + 1, length, PLATE(Plate, CmmCoordinate.Y), PLATE_IF(Plate, Flag)},                               \
    {first + 2, length, PLATE(Plate, CmmCoordinate.Z), PLATE_IF(Plate, Flag)},                               \
    {first + 3, angle, PLATE(Plate, CmmCoordinate.A), PLATE_IF(Plate, Flag)},                                \
    {first + 4, angle, PLATE(Plate, CmmCoordinate.B), PLATE_IF(Plate, Flag)},                                \
    {first + 5, angle, PLATE(Plate, CmmCoordinate.C), PLATE_IF(Plate, Flag)}
#define SIDE(ident, Plate, Sides, index)                                                                     \
    {ident, storedPlain, PLATE(Plate, Sides[index]), PLATE_IF(Plate, UseSideEditable), ALWAYS}
// The host lists +X, -X, +Y...; the plates hold +X, +Y, -X, -Y, +Z, -Z.
#define SIDES(Plate, Sides)                                                                                  \
    SIDE(21, Plate, Sides, 0), SIDE(22, Plate, Sides, 2), SIDE(23, Plate, Sides, 1),                         \
    SIDE(24, Plate, Sides, 3), SIDE(25, Plate, Sides, 4), SIDE(26, Plate, Sides, 5)
// Not in the list of these plates.
#define FILES(first, Plate)                                                                                  \
    {first, toggle, PLATE(Plate, LoadFromFile), NEVER}, {first + 1, toggle, PLATE(Plate, SaveToFile), NEVER}

constexpr JobSetting cuboidPlate[] = {
    {0, toggle, PLATE(CuboidGaugePlate, DisplayParameter), {}, ALWAYS},
    PLATE_SIZE(1, CuboidGaugePlate, PlateSizeX, PlateSizeY, PlateSizeZ),
    {4, length, PLATE(CuboidGaugePlate, TopWidth)}, {5, length, PLATE(CuboidGaugePlate, BottomWidth)},
    {6, length, PLATE(CuboidGaugePlate, TopLength)}, {7, length, PLATE(CuboidGaugePlate, BottomLength)},
    {8, length, PLATE(CuboidGaugePlate, Height)},
    MACHINE_POSE(9, CuboidGaugePlate, CmmCoordEditable),
    FILES(15, CuboidGaugePlate),
};
constexpr JobSetting wedgePyramid[] = {
    {0, toggle, PLATE(WedgePyramidParams, DisplayParameter), {}, ALWAYS},
    PLATE_SIZE(4, WedgePyramidParams, WedgeWidth, WedgeLength, WedgeEndHeight),
    {27, angle, PLATE(WedgePyramidParams, WedgeAngle)},
    PLATE_SIZE(7, WedgePyramidParams, PyramidTopWidth, PyramidBottomWidth, PyramidHeight),
    {28, length, PLATE(WedgePyramidParams, PyramidCenterX)}, {29, length, PLATE(WedgePyramidParams, PyramidCenterY)},
    {19, toggle, PLATE(WedgePyramidParams, LoadFromFile), PLATE_IF(WedgePyramidParams, LoadFromFileEditable), ALWAYS},
    {20, toggle, PLATE(WedgePyramidParams, SaveToFile), PLATE_IF(WedgePyramidParams, SaveToFileEditable), ALWAYS},
    {30, length, PLATE(WedgePyramidParams, SphereCenterX), NEVER},
    {31, length, PLATE(WedgePyramidParams, SphereCenterY), NEVER},
    {32, length, PLATE(WedgePyramidParams, SphereRadius), NEVER},
};
constexpr JobSetting sidePyramid[] = {
    {0, toggle, PLATE(SidePyramidParams, DisplayParameter), {}, ALWAYS},
    {1, choice, PLATE(SidePyramidParams, PyramidCountX)}, {2, choice, PLATE(SidePyramidParams, PyramidCountY)},
    {3, choice, PLATE(SidePyramidParams, PyramidCountZ)},
    PLATE_SIZE(4, SidePyramidParams, PlateSizeX, PlateSizeY, PlateSizeZ),
    PLATE_SIZE(7, SidePyramidParams, PyramidTopWidth, PyramidBottomWidth, PyramidHeight),
    PLATE_SIZE(10, SidePyramidParams, PyramidDistanceX, PyramidDistanceY, PyramidDistanceZ),
    MACHINE_POSE(13, SidePyramidParams, CmmCoordinateFlag),
    SIDES(SidePyramidParams, SideUsed),
    FILES(19, SidePyramidParams),
};
constexpr JobSetting sphereArray[] = {
    {0, toggle, PLATE(SphereArrayPlate, DisplayParameter), {}, ALWAYS},
    {1, choice, PLATE(SphereArrayPlate, SphereCountX)}, {2, choice, PLATE(SphereArrayPlate, SphereCountY)},
    {3, choice, PLATE(SphereArrayPlate, SphereCountZ)},
    PLATE_SIZE(4, SphereArrayPlate, PlateSizeX, PlateSizeY, PlateSizeZ),
    PLATE_SIZE(33, SphereArrayPlate, BaseTopSizeX, BaseTopSizeY, BaseTopHeight),
    {7, length, PLATE(SphereArrayPlate, SphereRadius)}, {9, length, PLATE(SphereArrayPlate, SphereCenterHeight)},
    PLATE_SIZE(10, SphereArrayPlate, SphereDistanceX, SphereDistanceY, SphereDistanceZ),
    MACHINE_POSE(13, SphereArrayPlate, CmmCoordinateFlag),
    SIDES(SphereArrayPlate, SideMode),
    FILES(19, SphereArrayPlate),
};
constexpr JobSetting inclinedPyramid[] = {
    {0, toggle, PLATE(InclinedPyramidArray, DisplayParameter), {}, ALWAYS},
    {1, choice, PLATE(InclinedPyramidArray, PyramidCountX)}, {2, choice, PLATE(InclinedPyramidArray, PyramidCountY)},
    PLATE_SIZE(4, InclinedPyramidArray, PlateSizeX, PlateSizeY, PlateSizeZ),
    PLATE_SIZE(33, InclinedPyramidArray, BaseTopSizeX, BaseTopSizeY, BaseTopHeight),
    PLATE_SIZE(7, InclinedPyramidArray, PyramidTopWidth, PyramidBottomWidth, PyramidHeight),
    {10, length, PLATE(InclinedPyramidArray, PyramidDistanceX)},
    {11, length, PLATE(InclinedPyramidArray, PyramidDistanceY)},
    MACHINE_POSE(13, InclinedPyramidArray, CmmCoordinateFlag),
    FILES(19, InclinedPyramidArray),
};

// Only for an element that has the body.
#define GRID(Field)                                                                                          \
    READ(RvoPyramidGrid_PyramidParameter(at.element->PyramidGrid)->Field),                                   \
        WRITE_FIELD(RvoPyramidGrid_PyramidParameter(at.element->PyramidGrid)->Field)
#define GRID_IF(Flag) ASK(RvoPyramidGrid_PyramidParameter(at.element->PyramidGrid)->Flag)
constexpr JobSetting pyramidGrid[] = {
    {0, toggle, GRID(DisplayParameter), {}, ALWAYS},
    {1, choice, GRID(PyramidCountX)}, {2, choice, GRID(PyramidCountY)},
    {4, length, GRID(PlateSizeX)}, {5, length, GRID(PlateSizeY)}, {6, length, GRID(PlateSizeZ)},
    {7, length, GRID(PyramidTopWidth)}, {8, length, GRID(PyramidBottomWidth)}, {9, length, GRID(PyramidHeight)},
    {10, length, GRID(PyramidDistanceX)}, {11, length, GRID(PyramidDistanceY)},
    {19, toggle, GRID(LoadFromFile), GRID_IF(LoadFromFileEditable), ALWAYS},
    {20, toggle, GRID(SaveToFile), GRID_IF(SaveToFileEditable), ALWAYS},
};

constexpr JobSetting::Show showBody =
    showOfKey<RvoElemDefine_SetCalibBodyConfigBool, RvoElemDefine_SetCalibBodyConfigInt,
              RvoElemDefine_SetCalibBodyConfigFloat>;
constexpr JobSetting::Show showPlate =
    showOfKey<RvoElemDefine_SetPyramidConfigBool, RvoElemDefine_SetPyramidConfigInt,
              RvoElemDefine_SetPyramidConfigFloat>;
constexpr JobSetting::Show showWedge =
    showPlain<RvoElemDefine_SetWedgePyramidConfigBool, RvoElemDefine_SetWedgePyramidConfigFloat>;
constexpr JobSetting::Show showCuboid =
    showPlain<RvoElemDefine_SetCuboidGaugeConfigBool, RvoElemDefine_SetCuboidGaugeConfigFloat>;

#define SHOWN(type) ASK(RvoGlobalParams_DisplayCalibrationBody(at.params, type))
constexpr SettingTable bodies[] = {
    {RvoSettingGroup_PyramidGrid, pyramidGrid, showPlate, GRID_IF(DisplayParameter)}, // isn't offered as a target
    {RvoSettingGroup_SquareBar, squareBar, showBody, SHOWN(1)},
    {RvoSettingGroup_Cylinder, cylinder, showBody, SHOWN(2)},
    {RvoSettingGroup_Sphere, sphere, showBody, SHOWN(3)},
    {RvoSettingGroup_Cone, cone, showBody, SHOWN(4)},
    {RvoSettingGroup_Pyramid, pyramid, showBody, SHOWN(5)},
    {RvoSettingGroup_BallBar, ballBar, showBody, SHOWN(6)},
    {RvoSettingGroup_SixSidedPyramid, sixSidedPyramid, showBody, SHOWN(7)},
    {RvoSettingGroup_PyramidAroundCylinder, pyramidAroundCylinder, showBody, SHOWN(8)},
    {RvoSettingGroup_ConvexCone, convexCone, showBody, SHOWN(9)},
    {RvoSettingGroup_ConcaveCone, concaveCone, showBody, SHOWN(10)},
    {RvoSettingGroup_CuboidGauge, cuboidPlate, showCuboid, PLATE_IF(CuboidGaugePlate, DisplayParameter)},
    {RvoSettingGroup_WedgePyramid, wedgePyramid, showWedge, PLATE_IF(WedgePyramidParams, DisplayParameter)},
    {RvoSettingGroup_SidePyramid, sidePyramid, showPlate, PLATE_IF(SidePyramidParams, DisplayParameter)},
    {RvoSettingGroup_Checkerboard, checkerboard, showBody, SHOWN(14)},
    {RvoSettingGroup_RoughnessStandard, roughnessStandard, showBody, SHOWN(15)},
    {RvoSettingGroup_BallGrid, ballGrid, showBody, SHOWN(16)},
    {RvoSettingGroup_SphereArrayPlate, sphereArray, showPlate, PLATE_IF(SphereArrayPlate, DisplayParameter)},
    {RvoSettingGroup_InclinedPyramid, inclinedPyramid, showPlate, PLATE_IF(InclinedPyramidArray, DisplayParameter)},
    {0, {}, nullptr}, // the tetrahedron has no settings
    {RvoSettingGroup_PolygonSphere, polygonSphere, showBody, SHOWN(20)},
    {RvoSettingGroup_SquareBarBalls, cubeSpheres, showBody, SHOWN(21)},
    {RvoSettingGroup_FoldingCheckerboard, foldingCheckerboard, showBody, SHOWN(22)},
};
// clang-format on

}

std::span<const SettingTable> bodySettings() { return bodies; }
