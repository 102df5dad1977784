/*
 * Checks what the SxlLib assembly tells of itself at run time and how long it lives. The lookup
 * tests walk tables of class names through zAssembly_FindType and question the types they get back
 * for their name, their kind and the methods they override. The lifetime tests count references on
 * the shared assembly behind xxSxlLib_assembly, then take it away while objects built from it
 * still exist. No test here builds the assembly before its first use, so it has to be there when a
 * test starts, and a test that changes its reference count must put it back.
 */
#include "Library.h"

#include "ElementTree/RVOElement.h"
#include "Utilities/RvoJobQueue.h"

namespace {

// The spelling matters to the letter, since each entry is both the key of the lookup and the text
// that the type must report. Rvo, RVO and Rvl all occur as prefixes, and odd spellings such as
// RvoStitchOffsetHeitmap are part of the name. An entry that is tidied up here alone no longer
// finds its type. The order has no meaning.
constexpr const char* classes[] = {"RvoElement",
                                   "RvoNormalMap",
                                   "RvoGeomRegion",
                                   "RvoGeomPlane",
                                   "RvoGeomSegment",
                                   "RvoAverageMap",
                                   "RvoGeomVibration",
                                   "RVOGeomFftLine",
                                   "RvoPolynomMap",
                                   "RvoPolynomial",
                                   "RvoElemMeanshift",
                                   "RvoGeomSphere",
                                   "RvoMatrixAX_XB",
                                   "RvoUpdateInput",
                                   "RvoHistogram",
                                   "RvoGeomMedian",
                                   "RvoSubPixLut",
                                   "RvoSubPixEllipseLut",
                                   "RvoGeomEllipse",
                                   "RvoHuffmanCode",
                                   "RvoPalette",
                                   "RvoGeomBcd",
                                   "RvoGeomVoxel",
                                   "RvoSurfaceOut",
                                   "RvoTransOutMap",
                                   "RVOElementInputFiles",
                                   "RvoGeomPreFilter",
                                   "RvoSinglePlane",
                                   "RvoMarksViewCompare",
                                   "RvoGeomMarksView",
                                   "RvoGeomMarksPool",
                                   "RVOGeomCylinder",
                                   "RvoMarksDetection",
                                   "RVOElementSurfaceData",
                                   "RvoElementItem",
                                   "RvoElemFeature",
                                   "RvoElemDefine",
                                   "RvoGeomBcdRepair",
                                   "RvoCubeCal4S",
                                   "RvoSimulator",
                                   "RvoBandContour",
                                   "RvoQbPolygonizing",
                                   "RvoElementTemplateFile",
                                   "RvoGeomEdge",
                                   "RvoGeomCorner",
                                   "RvoGeomTrans",
                                   "RvoWedgePyramid",
                                   "RvoPyramidGrid",
                                   "RvoSensorConfig",
                                   "RvoProfileGenerator",
                                   "RvoPyramidGridScanCal",
                                   "RvoPyramidGridSensorCal",
                                   "RvoSegmentPlanes",
                                   "RVOEllipseContour",
                                   "RvoStitchOffsetHeitmap",
                                   "RvoGlobalParams",
                                   "RvoPlaneParams",
                                   "RvoRegionParams",
                                   "RvlSimulatorParams",
                                   "RvoCircleParams",
                                   "RvoSphereParams",
                                   "RvoCylinderParams",
                                   "RvoContourParams",
                                   "RvoEllipseParams",
                                   "RvoRectAngleParams",
                                   "RvoEdgeParams",
                                   "RvoCornerParams",
                                   "RvoPolynomialParams",
                                   "RvoSegmentParams",
                                   "RvoVibrationParams",
                                   "RvoElementParams",
                                   "RvoTransformParams",
                                   "RvoVolumeParams",
                                   "RvoElementMapIO",
                                   "RvoContourCad2D",
                                   "RvoElementPcd",
                                   "RvoCylinderQaRxyCal",
                                   "RvoMultiSurfaceResample",
                                   "RvoXyzrTransform",
                                   "RvoBcd2dContour",
                                   "RvoContourDrawing",
                                   "RvoMarkSort2d",
                                   "RvoQaRotationScanToBcd",
                                   "RvoCuboidGaugePlate",
                                   "RvoOffsetPointCloudToBcd",
                                   "RvoSidePyramid",
                                   "RvoSidePyramidSensorCal",
                                   "RvoResampleAffineHeightmap",
                                   "RvoPlanarContour",
                                   "RvoSeparateParallelContour",
                                   "RvoCuboidGaugeCal6S",
                                   "RvoOffsetHeightToBcd",
                                   "RvoGeomObjIO",
                                   "RvoBcdNormHisto",
                                   "RvoBcdBoundingBox",
                                   "RvoBcdBBoxNew",
                                   "RvoMeshMatching",
                                   "RvoMeshDifference",
                                   "RvoMeshParams",
                                   "RvoBcdJobFiles",
                                   "RvoCoarseMatching",
                                   "RvoStitchProfiles",
                                   "RvoAxesControl",
                                   "RvoSurfaceOmc",
                                   "RvoJobQueue",
                                   "RvoPolarProfiles",
                                   "RvoExternContour",
                                   "RvoPassiveRobotStitching",
                                   "RvoTopBottonProfiles",
                                   "RvoAxesX1X2Y",
                                   "RvoRobotKinematics",
                                   "RvoDrawingContour",
                                   "RvoGeomBcdCore",
                                   "RvoMeshPlanes",
                                   "RvoBodyVolume",
                                   "RvoActiveRobotStitching",
                                   "RvoQbSensorParams",
                                   "RvoQaSensorParams",
                                   "RVOElemRawDataFiles",
                                   "RVOSurfaceIO",
                                   "RvoSurfaceDraw",
                                   "RvoSystemPool",
                                   "RvoDoublePyramidCal4S",
                                   "RvoCheckerBoard",
                                   "RvoCheckerBoardTopQaRCal",
                                   "RvoRobotTrans",
                                   "RvoFftSurface",
                                   "RvoDistortionResample",
                                   "RvoCheckerBoard2dCal",
                                   "RvoHeightMapMerge",
                                   "RvoElementSurf",
                                   "RvoFftGauss",
                                   "RvoGeomRoughness",
                                   "RvoRoughnessItem",
                                   "RvoInhomogenPolyn",
                                   "RvoStitchOverlapHeitmap",
                                   "RvoLineGrid",
                                   "RvoCgAssemblyCalib",
                                   "RvoPlaneLineRaw",
                                   "RvoSphereArrayPlate",
                                   "RvoInclinedPyramid",
                                   "RvoGeomPlaneSphere",
                                   "RvoProfileRoughness",
                                   "RvoProfileRoughnessItem",
                                   "RvoSurfaceDrilledHole",
                                   "RvoSquareBarQaRadialCal",
                                   "RvoQcSensorCalib",
                                   "RvoQbRingCalib",
                                   "RvoCylindicalUnwrap",
                                   "RvoCmmImport",
                                   "RvoAlignSplineShaft",
                                   "RvoCircularCutContours",
                                   "RvoRotationalTireSurface",
                                   "RvoPolygonSphere",
                                   "RvoCheckerBoardLine",
                                   "RvoCameraCheckerCal",
                                   "RVOElementInputDirs",
                                   "RvoJpegIO",
                                   "RvoExifInfo",
                                   "RvoCameraResample",
                                   "RvoImageConvert",
                                   "RvoMarkSort3d",
                                   "RvoImageMarkers",
                                   "RvoBallPlate5AxesCalib",
                                   "RvoMultiFrameMatching",
                                   "RvoExternalAlign",
                                   "RvoCameraCheckerAlign",
                                   "RvoImageContour"};
// Two neighbouring string literals without a comma between them join into one, which would lose
// two names and add a wrong one. The count turns that slip, or a lost line, into a compile error.
// One more class in the table needs 169 here.
static_assert(std::size(classes) == 168);

// Goes both ways: each name in the table must lead to a type, and one name outside it must lead to
// none. A class that the assembly holds but the table lacks goes unnoticed, as nothing here asks
// the assembly how many types it has.
TEST(SxlLibTest, KnowsItsClassesByName) {
    for (const char* name : classes) {
        zType* type = zAssembly_FindType(xxSxlLib_assembly, name);
        // ASSERT rather than EXPECT, because the two checks below hand the pointer on. It leaves
        // the test at the first unknown name, so later names are not tried in that run; the name
        // is streamed out to tell which turn of the loop failed.
        ASSERT_NE(type, nullptr) << name;
        // Compares characters, not addresses, and so catches a lookup that returns some other
        // type, for example one that takes RvoGeomBcd for RvoGeomBcdCore or ignores case.
        EXPECT_STREQ(zType_Name(type), name);
        EXPECT_TRUE(zType_IsReference(type)) << name;
    }
    EXPECT_EQ(zAssembly_FindType(xxSxlLib_assembly, "RvoVolumeCheckAlg"), nullptr);
    EXPECT_STREQ(zAssembly_Name(xxSxlLib_assembly), "SxlLib");
}

// Overriding is asked of the type itself, so no object of these classes has to be built. The six
// rows cover three combinations: neither clone nor size for RvoElement, a clone without a size for
// RvoJobQueue, and both for the four RvoGeom classes.
TEST(SxlLibTest, ClassesOverrideWhatTheyNeed) {
    struct {
        const char* name;
        bool clones, hasSize;
    } const cases[] = {{"RvoElement", false, false},   {"RvoJobQueue", true, false},
                       {"RvoGeomRegion", true, true},  {"RvoGeomPlane", true, true},
                       {"RvoGeomSegment", true, true}, {"RvoGeomVibration", true, true}};
    for (const auto& test : cases) {
        // The six names also stand in the table above, so KnowsItsClassesByName already asserts
        // that the lookup finds them.
        zType* type = zAssembly_FindType(xxSxlLib_assembly, test.name);
        EXPECT_TRUE(zType_Overrides(type, zMethod_VRelease)) << test.name;
        // The result is a number and not a bool; comparing it with zero first keeps the test from
        // depending on which nonzero value means yes.
        EXPECT_EQ(zType_Overrides(type, zMethod_VInitClone) != 0, test.clones) << test.name;
        EXPECT_EQ(zType_Overrides(type, zMethod_VSize) != 0, test.hasSize) << test.name;
    }
}

// The assembly is one shared, counted object: constructing it again hands out the same pointer and
// adds a reference, and each such call is paid back with one xzObject_DestroyImpl.
TEST(SxlLibTest, SecondCallShares) {
    // Only the difference is checked below, so the test doesn't care how many references others
    // hold at this point. With 1 at the start the count goes to 2 and back to 1.
    const z32s references = zObject_References(xxSxlLib_assembly);
    zAssembly* again = nullptr;
    ASSERT_EQ(SxlLib_Construct(&again), 1);
    EXPECT_EQ(again, xxSxlLib_assembly);
    EXPECT_EQ(zObject_References(again), references + 1);
    // Gives back the reference taken above. Were it kept, the single destroy in
    // WorkersEndAfterTheLibrary wouldn't be the last one when both tests run in one process, and
    // the pointer expected to be null there would still be set.
    EXPECT_EQ(xzObject_DestroyImpl(again), 1);
    EXPECT_NE(xxSxlLib_assembly, nullptr);
    EXPECT_EQ(SxlLib_Construct(nullptr), zFailure_BadArgument);
}

// The wrong order, but no reason to hang.
TEST(SxlLibTest, WorkersEndAfterTheLibrary) {
    Owned<RvoJobQueue> queue;
    ASSERT_EQ(RvoJobQueue_Construct(queue.out(), 2, nullptr), 1);
    Owned<RvoElement> job;
    ASSERT_EQ(RvoElement_Construct(job.out(), nullptr), 1);
    // Drops the last reference, which the next line confirms by the pointer being null. From here
    // until the Construct below, xxSxlLib_assembly can't be used.
    ASSERT_EQ(xzObject_DestroyImpl(xxSxlLib_assembly), 1);
    ASSERT_EQ(xxSxlLib_assembly, nullptr);
    // Released by hand and in this place, since the end of the scope comes only after the library
    // is built again. A queue whose workers waited for something that went away with the library
    // would hang here.
    queue.reset();
    job.reset();
    zAssembly* again = nullptr;
    // Brings the library back for whatever test runs next in this process, as the others use
    // xxSxlLib_assembly directly. The new reference is not released: it takes the place of the one
    // dropped above, and giving it back would leave the pointer null again.
    ASSERT_EQ(SxlLib_Construct(&again), 1);
}

}
