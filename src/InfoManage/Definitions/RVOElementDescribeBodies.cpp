// The definitions of the calibration bodies.
#include "Calibration/Bodies/RvoPyramidGrid.h"
#include "ElementTree/RVOElement.x.h"
#include "ElementTree/RVOElementIO.h"
#include "InfoManage/Definitions/RVOElementDescribe.h"
#include "InfoManage/Definitions/RVOElementDescribe.x.h"
#include "Platform/Class.h"

namespace {

zResult addBody(RvoElement* element, zArrayList* list, z32s editable, z32s type) {
    CHECK(element);
    // The cones leave it to the others whether bodies may be edited.
    if (type != RvoCalibrationBodyType_ConvexCone && type != RvoCalibrationBodyType_ConcaveCone)
        TRY(RvoGlobalParams_SetCalibrationParameterEditable(element->GlobalParams, editable));
    if (!list || !editable) return 1;
    return addSettings(element, list, bodySettings()[size_t(type)]);
}

// A plate has an object of its own, which works with the settings that the host was shown last.
template <class Params>
zResult addPlate(RvoElement* element, zArrayList* list, z32s editable, z32s type,
                 zResult (*create)(RvoElement*), Params* (*settings)(RvoGlobalParams*)) {
    CHECK(element);
    if (!list || !editable) return 1;
    TRY(create(element));
    settings(element->GlobalParams)->ParameterEditable = editable;
    TRY(addSettings(element, list, bodySettings()[size_t(type)]));
    return renewBodies(element);
}

}

#define ADD_BODY(Name, Type)                                                                                 \
    zResult RvoElement_Add##Name##Parameter(RvoElement* element, zArrayList* list, z32s editable) {          \
        return addBody(element, list, editable, RvoCalibrationBodyType_##Type);                              \
    }
ADD_BODY(Cube, SquareBar)
ADD_BODY(Cylinder, Cylinder)
ADD_BODY(Sphere, Sphere)
ADD_BODY(Cone, Cone)
ADD_BODY(Pyramid, Pyramid)
ADD_BODY(BallBar, BallBar)
ADD_BODY(SixSidedPyramid, SixSidedPyramid)
ADD_BODY(CylinderPyramid, PyramidAroundCylinder)
ADD_BODY(ConvexCone, ConvexCone)
ADD_BODY(ConcaveCone, ConcaveCone)
ADD_BODY(CheckerBoard, Checkerboard)
ADD_BODY(Roughness, RoughnessStandard)
ADD_BODY(BallGrid, BallGrid)
ADD_BODY(PolygonSphere, PolygonSphere)
ADD_BODY(PlaneSpheres, CubeSpheres)
ADD_BODY(FoldingCheckerBoard, FoldingCheckerboard)

#define ADD_PLATE(Name, Type, Create, Settings)                                                              \
    zResult RvoElement_Add##Name##Parameter(RvoElement* element, zArrayList* list, z32s editable) {          \
        return addPlate(element, list, editable, RvoCalibrationBodyType_##Type, RvoElement_Create##Create,   \
                        RvoGlobalParams_##Settings);                                                         \
    }
ADD_PLATE(CuboidPlate, CubiodGauge, CuboidPlate, CuboidGaugePlate)
ADD_PLATE(WedgePyramid, WedgePyramid, WedgePyramid, WedgePyramidParams)
ADD_PLATE(SidePyramid, SidePyramid, SidePyramid, SidePyramidParams)
ADD_PLATE(SphereArrayPlate, SphereArrayPlate, SphereArrayPlate, SphereArrayPlate)
ADD_PLATE(InclinedPyramidArray, InclinedPyramid, InclinedPyramid, InclinedPyramidArray)

// This body keeps its settings itself.
zResult RvoElement_AddPyramidGridParameter(RvoElement* element, zArrayList* list, z32s editable) {
    CHECK(element);
    if (!list || !editable) return 1;
    if (!element->PyramidGrid) TRY(RvoElement_CreatePyramidGrid(element));
    if (!element->PyramidGrid) return 1;
    RvoPyramidGrid_PyramidParameter(element->PyramidGrid)->ParameterEditable = editable;
    return addSettings(element, list, bodySettings()[0]);
}
