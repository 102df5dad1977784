// The definitions of the calibration bodies.
#include "Calibration/Bodies/RvoCuboidGaugePlate.h"
#include "Calibration/Bodies/RvoInclinedPyramid.h"
#include "Calibration/Bodies/RvoPyramidGrid.h"
#include "Calibration/Bodies/RvoSidePyramid.h"
#include "Calibration/Bodies/RvoSphereArrayPlate.h"
#include "Calibration/Bodies/RvoWedgePyramid.h"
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
template <class Body, class Params>
zResult addPlate(RvoElement* element, zArrayList* list, z32s editable, z32s type,
                 Owned<Body> RvoElement::*body, zResult (*create)(RvoElement*),
                 Params* (*settings)(RvoGlobalParams*), zResult (*handOver)(Body*, const Params*)) {
    CHECK(element);
    if (!list || !editable) return 1;
    if (!(element->*body)) TRY(create(element));
    Params* params = settings(element->GlobalParams);
    params->ParameterEditable = editable;
    TRY(addSettings(element, list, bodySettings()[size_t(type)]));
    return element->*body ? handOver(element->*body, params) : 1;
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

#define ADD_PLATE(Name, Type, Member, Create, Settings, HandOver)                                            \
    zResult RvoElement_Add##Name##Parameter(RvoElement* element, zArrayList* list, z32s editable) {          \
        return addPlate(element, list, editable, RvoCalibrationBodyType_##Type, &RvoElement::Member,         \
                        RvoElement_Create##Create, RvoGlobalParams_##Settings, HandOver);                    \
    }
ADD_PLATE(CuboidPlate, CubiodGauge, CuboidPlate, CuboidPlate, CuboidGaugePlate,
          RvoCuboidGaugePlate_SetPlateParameter)
ADD_PLATE(WedgePyramid, WedgePyramid, WedgePyramid, WedgePyramid, WedgePyramidParams,
          RvoWedgePyramid_SetPyramidParameter)
ADD_PLATE(SidePyramid, SidePyramid, SidePyramid, SidePyramid, SidePyramidParams,
          RvoSidePyramid_SetPyramidParameter)
ADD_PLATE(SphereArrayPlate, SphereArrayPlate, SphereArrayPlate, SphereArrayPlate, SphereArrayPlate,
          RvoSphereArrayPlate_SetParameter)
ADD_PLATE(InclinedPyramidArray, InclinedPyramid, InclinedPyramid, InclinedPyramid, InclinedPyramidArray,
          RvoInclinedPyramid_SetParameter)

// This body keeps its settings itself.
zResult RvoElement_AddPyramidGridParameter(RvoElement* element, zArrayList* list, z32s editable) {
    CHECK(element);
    if (!list || !editable) return 1;
    if (!element->PyramidGrid) TRY(RvoElement_CreatePyramidGrid(element));
    if (!element->PyramidGrid) return 1;
    RvoPyramidGrid_PyramidParameter(element->PyramidGrid)->ParameterEditable = editable;
    return addSettings(element, list, bodySettings()[0]);
}
