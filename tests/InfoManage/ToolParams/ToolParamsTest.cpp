/*
 * Checks the parameter sets through their public functions: the values after construction, setters
 * that take several values, copies, and sets that are created on request. Clone makes a new set,
 * while Assign writes into an existing one, whose nested objects stay where they are. The tests
 * therefore compare both values and addresses, and change one side after copying to see that the
 * other doesn't follow.
 */
#include "Library.h"

#include "InfoManage/ToolParams/RvlSimulatorParams.h"
#include "InfoManage/ToolParams/RvoElementParams.h"
#include "InfoManage/ToolParams/RvoVibrationParams.h"

#include <cstring>

namespace {

// The type of the set follows from the constructor passed in. A failure is reported with EXPECT
// because ASSERT can't be used in a function that returns a value.
template <class Set> Owned<Set> make(zResult (*constructSet)(Set**, zAlloc*)) {
    Owned<Set> set;
    EXPECT_EQ(constructSet(set.out(), nullptr), 1);
    return set;
}

TEST(ToolParamsTest, NewSetsDescribeTheUsualItem) {
    const auto region = make(RvoRegionParams_Construct);
    EXPECT_EQ(RvoRegionParams_Command(region), RvoCommand_RegionMask);
    EXPECT_EQ(RvoRegionParams_MaxCount(region), 0);
    EXPECT_EQ(RvoRegionParams_CountX(region), 1);
    EXPECT_EQ(RvoRegionParams_CountY(region), 1);
    EXPECT_EQ(RvoRegionParams_AngleCount(region), 1);
    EXPECT_EQ(RvoRegionParams_RadiusCount(region), 1);

    const auto plane = make(RvoPlaneParams_Construct);
    EXPECT_EQ(RvoPlaneParams_Command(plane), 0);
    EXPECT_EQ(RvoPlaneParams_SearchDirection(plane), 7);
    EXPECT_EQ(RvoPlaneParams_ProfileMode(plane), 3);
    EXPECT_EQ(RvoPlaneParams_OutlierPercent(plane), 0.3);
    EXPECT_EQ(RvoPlaneParams_OutputHistogram(plane), -1);
    EXPECT_EQ(RvoPlaneParams_UseEditBox(plane), 1);
    // The plane set brings a region set of its own, which starts with the same command as one
    // constructed alone.
    EXPECT_EQ(RvoRegionParams_Command(RvoPlaneParams_Region(plane)), RvoCommand_RegionMask);

    const auto polynomial = make(RvoPolynomialParams_Construct);
    EXPECT_EQ(RvoPolynomialParams_Order(polynomial), 5);
    EXPECT_EQ(RvoPolynomialParams_OutputMode(polynomial), 1);
    EXPECT_EQ(RvoPolynomialParams_Step(polynomial), 2);
    EXPECT_EQ(RvoPolynomialParams_Repeat(polynomial), 1);
    EXPECT_EQ(RvoPolynomialParams_MaxRepeat(polynomial), 3);

    const auto segment = make(RvoSegmentParams_Construct);
    EXPECT_EQ(RvoSegmentParams_FilterWidth(segment), 5);
    EXPECT_EQ(RvoSegmentParams_UseEllipse(segment), 1);
    EXPECT_EQ(RvoSegmentParams_JumpGain(segment), 5);
    EXPECT_EQ(RvoSegmentParams_PeakGain(segment), 5);

    const auto simulator = make(RvlSimulatorParams_Construct);
    EXPECT_EQ(RvlSimulatorParams_SensorCount(simulator), 4);
    EXPECT_EQ(RvlSimulatorParams_InputPixelPitch(simulator), 0.08);
    EXPECT_EQ(RvlSimulatorParams_InputSizeX(simulator), 1600);
    EXPECT_EQ(RvlSimulatorParams_InputSizeY(simulator), 1200);
    EXPECT_EQ(RvlSimulatorParams_NoiseLevel(simulator), 0.01);
    EXPECT_EQ(RvlSimulatorParams_Scaling(simulator), 0.001);
    EXPECT_EQ(RvlSimulatorParams_BodyDim(simulator).z, 100);

    // The temporary set lives until the end of the whole expression, so the getter still reads
    // from an existing object.
    EXPECT_EQ(RvoCylinderParams_Step(make(RvoCylinderParams_Construct)), 1);
    EXPECT_EQ(RvoCornerParams_Radius(make(RvoCornerParams_Construct)), 1);
    EXPECT_EQ(RvoTransformParams_PixelStep(make(RvoTransformParams_Construct)), 1);
    EXPECT_EQ(RvoVibrationParams_CorrectionDirection(make(RvoVibrationParams_Construct)), 2);
}

TEST(ToolParamsTest, SettersOfSeveralValuesKeepThemApartAndUnchecked) {
    const auto sphere = make(RvoSphereParams_Construct);
    // Neither value is checked against the other or against zero: a count of 5 stays although the
    // maximum is -2.
    RvoSphereParams_SetCount(sphere, 5, -2); // in use, made
    EXPECT_EQ(RvoSphereParams_Count(sphere), 5);
    EXPECT_EQ(RvoSphereParams_MaxCount(sphere), -2);
    // Both setters run before anything is read, and their flags all differ, so a second call that
    // wrote into the fields of the first would show.
    RvoSphereParams_SetUseNominalRadius(sphere, 12.7, 2, 3);
    RvoSphereParams_SetUseNominalRadius2(sphere, 6.35, 4, 5);
    EXPECT_EQ(RvoSphereParams_NominalRadius(sphere), 12.7);
    EXPECT_EQ(RvoSphereParams_UseNominalRadius(sphere), 2);
    EXPECT_EQ(RvoSphereParams_UseNominalRadiusEditable(sphere), 3);
    EXPECT_EQ(RvoSphereParams_NominalRadius2(sphere), 6.35);

    const auto contour = make(RvoContourParams_Construct);
    // The first value goes to the minimum even though it is the larger one. Nothing is sorted.
    RvoContourParams_SetWaveLength(contour, 5.5, 0.3, 1); // minimum and maximum, whatever their order
    EXPECT_EQ(RvoContourParams_MinWaveLength(contour), 5.5);
    EXPECT_EQ(RvoContourParams_MaxWaveLength(contour), 0.3);
    EXPECT_EQ(RvoContourParams_WaveLengthEditable(contour), 1);

    const auto polynomial = make(RvoPolynomialParams_Construct);
    // A new set has 1 and 3 here, so 3 and 5 also show whether the two were swapped.
    RvoPolynomialParams_SetRepeat(polynomial, 3, 5, 1);
    EXPECT_EQ(RvoPolynomialParams_Repeat(polynomial), 3);
    EXPECT_EQ(RvoPolynomialParams_MaxRepeat(polynomial), 5);

    const auto segment = make(RvoSegmentParams_Construct);
    RvoSegmentParams_SetTypeCount(segment, 2, 6, 1);
    EXPECT_EQ(RvoSegmentParams_TypeCount(segment), 2);
    EXPECT_EQ(RvoSegmentParams_TypeMaxCount(segment), 6);

    const auto volume = make(RvoVolumeParams_Construct);
    RvoVolumeParams_SetSlicesCount(volume, 26, 27, 0);
    EXPECT_EQ(RvoVolumeParams_SlicesCount(volume), 26);
    EXPECT_EQ(RvoVolumeParams_SlicesMaxCount(volume), 27);
}

TEST(ToolParamsTest, CopiesHaveRegionsOfTheirOwn) {
    const auto plane = make(RvoPlaneParams_Construct);
    RvoPlaneParams_SetCommand(plane, RvoCommand_PlaneSegmentsAll);
    RvoPlaneParams_SetMaximumWidth(plane, 2.5, 1);
    // Set in the nested region, not in the plane set, to see whether the clone goes down to that
    // level.
    RvoRegionParams_SetGridMode(RvoPlaneParams_Region(plane), 4, 1);

    Owned<RvoPlaneParams> copy;
    ASSERT_EQ(RvoPlaneParams_Clone(plane, copy.out()), 1);
    EXPECT_EQ(RvoPlaneParams_Command(copy), RvoCommand_PlaneSegmentsAll);
    EXPECT_EQ(RvoPlaneParams_MaximumWidth(copy), 2.5);
    EXPECT_EQ(RvoPlaneParams_MaximumWidthEditable(copy), 1);
    EXPECT_EQ(RvoRegionParams_GridMode(RvoPlaneParams_Region(copy)), 4);

    // The original must keep its 4. If both sets shared one region, it would now read 2.
    RvoRegionParams_SetGridMode(RvoPlaneParams_Region(copy), 2, 0);
    EXPECT_EQ(RvoRegionParams_GridMode(RvoPlaneParams_Region(plane)), 4);

    // The address is noted before assigning. The region has to be filled in place, since a
    // replaced one would leave such pointers dangling.
    RvoRegionParams* const region = RvoPlaneParams_Region(plane);
    // The first argument is the destination, so the 2 from the copy arrives in the original.
    ASSERT_EQ(RvoPlaneParams_Assign(plane, copy), 1);
    EXPECT_EQ(RvoPlaneParams_Region(plane), region); // callers may hold on to it
    EXPECT_EQ(RvoRegionParams_GridMode(region), 2);
}

TEST(ToolParamsTest, ASetWithoutRegionLeavesThatOfTheOtherAlone) {
    const auto plane = make(RvoPlaneParams_Construct), bare = make(RvoPlaneParams_Construct);
    RvoRegionParams_SetGridMode(RvoPlaneParams_Region(plane), 4, 1);
    // Takes the region away while the set itself stays usable, as the tolerance set below shows.
    ASSERT_EQ(RvoPlaneParams_VRelease(bare), 1);
    ASSERT_EQ(RvoPlaneParams_Region(bare), nullptr);
    RvoPlaneParams_SetTolerance(bare, 0.2, 1);

    // The plain values are taken over, but a missing region in the source neither removes nor
    // resets the one in the destination.
    ASSERT_EQ(RvoPlaneParams_Assign(plane, bare), 1);
    EXPECT_EQ(RvoPlaneParams_Tolerance(plane), 0.2);
    EXPECT_EQ(RvoRegionParams_GridMode(RvoPlaneParams_Region(plane)), 4);

    ASSERT_EQ(RvoPlaneParams_Assign(bare, plane), 1); // and gets a copy of it
    EXPECT_EQ(RvoRegionParams_GridMode(RvoPlaneParams_Region(bare)), 4);
    // The region is duplicated, not shared, so each set can release its own.
    EXPECT_NE(RvoPlaneParams_Region(bare), RvoPlaneParams_Region(plane));
}

TEST(ToolParamsTest, RecordsGoByValue) {
    const auto simulator = make(RvlSimulatorParams_Construct);
    const RvoCoordinate pose = {1, 2, 3, 4, 5, 6, RvoCoordinateMode_Standard + 1};
    RvlSimulatorParams_SetBodyCoordinate(simulator, pose, 1);
    Owned<RvlSimulatorParams> copy;
    ASSERT_EQ(RvlSimulatorParams_Clone(simulator, copy.out()), 1);
    // Clears the original after cloning, so the copy only passes if it holds the pose itself.
    RvlSimulatorParams_SetBodyCoordinate(simulator, {}, 0);

    const RvoCoordinate kept = RvlSimulatorParams_BodyCoordinate(copy);
    // Compares the record as a whole, the mode included, instead of number by number.
    EXPECT_EQ(std::memcmp(&kept, &pose, sizeof pose), 0);
    EXPECT_EQ(RvlSimulatorParams_BodyCoordinateEditable(copy), 1);
}

TEST(ToolParamsTest, AJobMakesItsSetsWhenAsked) {
    const auto job = make(RvoElementParams_Construct);
    // With 0 the getter only looks and gives null if there is no set yet. With 1 it creates a
    // missing set, and later calls give that same one, whatever the argument.
    EXPECT_EQ(RvoElementParams_PlaneParams(job, 0), nullptr);
    RvoPlaneParams* const plane = RvoElementParams_PlaneParams(job, 1);
    ASSERT_NE(plane, nullptr);
    EXPECT_EQ(RvoPlaneParams_SearchDirection(plane), 7);
    EXPECT_EQ(RvoElementParams_PlaneParams(job, 1), plane);
    EXPECT_EQ(RvoElementParams_PlaneParams(job, 0), plane);
    // Asking for the plane set has created no other set along with it.
    EXPECT_EQ(RvoElementParams_CircleParams(job, 0), nullptr);
}

TEST(ToolParamsTest, AssigningAJobAddsSetsButRemovesNone) {
    // Each side gets a set that the other lacks: job a plane, other a transform.
    const auto job = make(RvoElementParams_Construct), other = make(RvoElementParams_Construct);
    RvoPlaneParams_SetTolerance(RvoElementParams_PlaneParams(job, 1), 0.2, 0);
    RvoTransformParams_SetPixelStep(RvoElementParams_TransformParams(other, 1), 3, 1);
    RvoElementParams_SetCommand(other, RvoCommand_SurfaceTransform);

    ASSERT_EQ(RvoElementParams_Assign(job, other), 1);
    EXPECT_EQ(RvoElementParams_Command(job), RvoCommand_SurfaceTransform);
    // The plane set survives, although the source has none.
    EXPECT_EQ(RvoPlaneParams_Tolerance(RvoElementParams_PlaneParams(job, 0)), 0.2);
    RvoTransformParams* const transform = RvoElementParams_TransformParams(job, 0);
    EXPECT_EQ(RvoTransformParams_PixelStep(transform), 3);

    RvoTransformParams_SetPixelStep(RvoElementParams_TransformParams(other, 0), 4, 1);
    // The set was copied when assigning, so a later change in the source arrives only with the
    // next Assign.
    EXPECT_EQ(RvoTransformParams_PixelStep(transform), 3);
    ASSERT_EQ(RvoElementParams_Assign(job, other), 1); // now into the set that is there
    EXPECT_EQ(RvoElementParams_TransformParams(job, 0), transform);
    EXPECT_EQ(RvoTransformParams_PixelStep(transform), 4);
}

TEST(ToolParamsTest, ReportsThatMemoryIsShort) {
    // An allocator that never has memory: its first function gives null for any size, its second
    // does nothing. Lambdas without captures can stand in for the two function pointers.
    zAlloc empty = {[](zAlloc*, z64u) -> void* { return nullptr; }, [](zAlloc*, void*) {}};
    RvoPlaneParams* plane = nullptr;
    EXPECT_EQ(RvoPlaneParams_Construct(&plane, &empty), zFailure_NoMemory);
    // After a failure the caller's pointer is still null, so there is nothing to release.
    EXPECT_EQ(plane, nullptr);
}

}
