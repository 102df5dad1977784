#include "ElementTree/SxlLib.h"

#include "Platform/Class.h"

zAssembly* xxSxlLib_assembly = nullptr;

// The library's classes in the order in which they are registered.
// clang-format off
#define CLASSES                                                                                              \
    CLASS(RvoElement) CLASS(RvoNormalMap) CLASS(RvoGeomRegion) CLASS(RvoGeomPlane) CLASS(RvoGeomSegment)     \
    CLASS(RvoAverageMap) CLASS(RvoGeomVibration) CLASS(RVOGeomFftLine) CLASS(RvoPolynomMap)                  \
    CLASS(RvoPolynomial) CLASS(RvoElemMeanshift) CLASS(RvoGeomSphere) CLASS(RvoMatrixAX_XB)                  \
    CLASS(RvoUpdateInput) CLASS(RvoHistogram) CLASS(RvoGeomMedian) CLASS(RvoSubPixLut)                       \
    CLASS(RvoSubPixEllipseLut) CLASS(RvoGeomEllipse) CLASS(RvoHuffmanCode) CLASS(RvoPalette)                 \
    CLASS(RvoGeomBcd) CLASS(RvoGeomVoxel) CLASS(RvoSurfaceOut) CLASS(RvoTransOutMap)                         \
    CLASS(RVOElementInputFiles) CLASS(RvoGeomPreFilter) CLASS(RvoSinglePlane) CLASS(RvoMarksViewCompare)     \
    CLASS(RvoGeomMarksView) CLASS(RvoGeomMarksPool) CLASS(RVOGeomCylinder) CLASS(RvoMarksDetection)          \
    CLASS(RVOElementSurfaceData) CLASS(RvoElementItem) CLASS(RvoElemFeature) CLASS(RvoElemDefine)            \
    CLASS(RvoGeomBcdRepair) CLASS(RvoCubeCal4S) CLASS(RvoSimulator) CLASS(RvoBandContour)                    \
    CLASS(RvoQbPolygonizing) CLASS(RvoElementTemplateFile) CLASS(RvoGeomEdge) CLASS(RvoGeomCorner)           \
    CLASS(RvoGeomTrans) CLASS(RvoWedgePyramid) CLASS(RvoPyramidGrid) CLASS(RvoSensorConfig)                  \
    CLASS(RvoProfileGenerator) CLASS(RvoPyramidGridScanCal) CLASS(RvoPyramidGridSensorCal)                   \
    CLASS(RvoSegmentPlanes) CLASS(RVOEllipseContour) CLASS(RvoStitchOffsetHeitmap) CLASS(RvoGlobalParams)    \
    CLASS(RvoPlaneParams) CLASS(RvoRegionParams) CLASS(RvlSimulatorParams) CLASS(RvoCircleParams)            \
    CLASS(RvoSphereParams) CLASS(RvoCylinderParams) CLASS(RvoContourParams) CLASS(RvoEllipseParams)          \
    CLASS(RvoRectAngleParams) CLASS(RvoEdgeParams) CLASS(RvoCornerParams) CLASS(RvoPolynomialParams)         \
    CLASS(RvoSegmentParams) CLASS(RvoVibrationParams) CLASS(RvoElementParams) CLASS(RvoTransformParams)      \
    CLASS(RvoVolumeParams) CLASS(RvoElementMapIO) CLASS(RvoContourCad2D) CLASS(RvoElementPcd)                \
    CLASS(RvoCylinderQaRxyCal) CLASS(RvoMultiSurfaceResample) CLASS(RvoXyzrTransform)                        \
    CLASS(RvoBcd2dContour) CLASS(RvoContourDrawing) CLASS(RvoMarkSort2d) CLASS(RvoQaRotationScanToBcd)       \
    CLASS(RvoCuboidGaugePlate) CLASS(RvoOffsetPointCloudToBcd) CLASS(RvoSidePyramid)                         \
    CLASS(RvoSidePyramidSensorCal) CLASS(RvoResampleAffineHeightmap) CLASS(RvoPlanarContour)                 \
    CLASS(RvoSeparateParallelContour) CLASS(RvoCuboidGaugeCal6S) CLASS(RvoOffsetHeightToBcd)                 \
    CLASS(RvoGeomObjIO) CLASS(RvoBcdNormHisto) CLASS(RvoBcdBoundingBox) CLASS(RvoBcdBBoxNew)                 \
    CLASS(RvoMeshMatching) CLASS(RvoMeshDifference) CLASS(RvoMeshParams) CLASS(RvoBcdJobFiles)               \
    CLASS(RvoCoarseMatching) CLASS(RvoStitchProfiles) CLASS(RvoAxesControl) CLASS(RvoSurfaceOmc)             \
    CLASS(RvoJobQueue) CLASS(RvoPolarProfiles) CLASS(RvoExternContour) CLASS(RvoPassiveRobotStitching)       \
    CLASS(RvoTopBottonProfiles) CLASS(RvoAxesX1X2Y) CLASS(RvoRobotKinematics) CLASS(RvoDrawingContour)       \
    CLASS(RvoGeomBcdCore) CLASS(RvoMeshPlanes) CLASS(RvoBodyVolume) CLASS(RvoActiveRobotStitching)           \
    CLASS(RvoQbSensorParams) CLASS(RvoQaSensorParams) CLASS(RVOElemRawDataFiles) CLASS(RVOSurfaceIO)         \
    CLASS(RvoSurfaceDraw) CLASS(RvoSystemPool) CLASS(RvoDoublePyramidCal4S) CLASS(RvoCheckerBoard)           \
    CLASS(RvoCheckerBoardTopQaRCal) CLASS(RvoRobotTrans) CLASS(RvoFftSurface) CLASS(RvoDistortionResample)   \
    CLASS(RvoCheckerBoard2dCal) CLASS(RvoHeightMapMerge) CLASS(RvoElementSurf) CLASS(RvoFftGauss)            \
    CLASS(RvoGeomRoughness) CLASS(RvoRoughnessItem) CLASS(RvoInhomogenPolyn) CLASS(RvoStitchOverlapHeitmap)  \
    CLASS(RvoLineGrid) CLASS(RvoCgAssemblyCalib) CLASS(RvoPlaneLineRaw) CLASS(RvoSphereArrayPlate)           \
    CLASS(RvoInclinedPyramid) CLASS(RvoGeomPlaneSphere) CLASS(RvoProfileRoughness)                           \
    CLASS(RvoProfileRoughnessItem) CLASS(RvoSurfaceDrilledHole) CLASS(RvoSquareBarQaRadialCal)               \
    CLASS(RvoQcSensorCalib) CLASS(RvoQbRingCalib) CLASS(RvoCylindicalUnwrap) CLASS(RvoCmmImport)             \
    CLASS(RvoAlignSplineShaft) CLASS(RvoCircularCutContours) CLASS(RvoRotationalTireSurface)                 \
    CLASS(RvoPolygonSphere) CLASS(RvoCheckerBoardLine) CLASS(RvoCameraCheckerCal)                            \
    CLASS(RVOElementInputDirs) CLASS(RvoJpegIO) CLASS(RvoExifInfo) CLASS(RvoCameraResample)                  \
    CLASS(RvoImageConvert) CLASS(RvoMarkSort3d) CLASS(RvoImageMarkers) CLASS(RvoBallPlate5AxesCalib)         \
    CLASS(RvoMultiFrameMatching) CLASS(RvoExternalAlign) CLASS(RvoCameraCheckerAlign)                        \
    CLASS(RvoImageContour)
// clang-format on

#define CLASS(Name) SXL_API zResult xx##Name##_Register(zAssembly* assembly, void* unused);
CLASSES
#undef CLASS

namespace {

zResult addClasses(zAssembly* assembly) {
#define CLASS(Name) TRY(xzAssembly_AddType(assembly, xx##Name##_Register, #Name));
    CLASSES
#undef CLASS
    return xzAssembly_Finalize(assembly);
}

}

zResult SxlLib_Construct(zAssembly** assembly) {
    if (!assembly) return zFailure_BadArgument;
    if (xxSxlLib_assembly) {
        TRY(zObject_Share(xxSxlLib_assembly));
        *assembly = xxSxlLib_assembly;
        return 1;
    }
    zVersion version, platformVersion;
    TRY(zVersion_Parse(&version, "1.0.0.0"));
    TRY(zVersion_Parse(&platformVersion, "6.5.2.5"));
    zAssembly* made = nullptr;
    TRY(xzAssembly_ConstructInternal(&made, &xxSxlLib_assembly, "SxlLib", version, platformVersion));
    const zResult status = addClasses(made);
    if (status != 1) {
        xzAssembly_VRelease(made);
        return status;
    }
    *assembly = made;
    return 1;
}
