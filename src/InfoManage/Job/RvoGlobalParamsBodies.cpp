// Calibration bodies, the simulator's record, and the distortion polynomials.
#include "InfoManage/Job/JobChoices.h"
#include "InfoManage/Job/RvoGlobalParams.x.h"

#include "Platform/Class.h"

#include <algorithm>

RvoSimulatorParameter* RvoGlobalParams_SimulatorParameter(RvoGlobalParams* params) {
    CHECK(params);
    return &params->block.Simulator;
}

zResult RvoGlobalParams_SetSimulatorParameter(RvoGlobalParams* params, const RvoSimulatorParameter* record) {
    CHECK(params);
    return zMemCopy(&params->block.Simulator, record, sizeof *record);
}

// ---- masks of body types

static z32s bodyBit(z32s type) { return z32s(1u << ((z32u(type) - 1) & 31)); }

z32s RvoGlobalParams_DisplayCalibrationBody(RvoGlobalParams* params, z32s type) {
    CHECK(params);
    return params->block.DisplayCalibrationBody & bodyBit(type);
}

zResult RvoGlobalParams_SetDisplayCalibrationBody(RvoGlobalParams* params, z32s type, z32s on) {
    CHECK(params);
    z32s& mask = params->block.DisplayCalibrationBody;
    mask = on ? mask | bodyBit(type) : mask & ~bodyBit(type);
    return 1;
}

z32s RvoGlobalParams_IsBaseCalibBody(RvoGlobalParams* params, z32s type) {
    CHECK(params);
    return params->block.BaseCalibType & bodyBit(type);
}

// ---- dimensions by key

namespace {

using Simulator = RvoSimulatorParameter;
struct BodySizes {
    z32s key;
    zPoint3d64f Simulator::*sizes;
};
// Other types have records of their own.
constexpr BodySizes bodySizes[] = {
    {RvoCalibrationBodyType_SquareBar, &Simulator::SquareBar},
    {RvoCalibrationBodyType_Cylinder, &Simulator::Cylinder},
    {RvoCalibrationBodyType_Sphere, &Simulator::Sphere},
    {RvoCalibrationBodyType_Cone, &Simulator::Cone},
    {RvoCalibrationBodyType_Pyramid, &Simulator::Pyramid},
    {RvoCalibrationBodyType_BallBar, &Simulator::BallBar},
    {RvoCalibrationBodyType_SixSidedPyramid, &Simulator::SixSidedPyramid},
    {RvoCalibrationBodyType_PyramidAroundCylinder, &Simulator::PyramidAroundCylinder},
    {RvoCalibrationBodyType_Checkerboard, &Simulator::CheckerBoard},
    {RvoCalibrationBodyType_RoughnessStandard, &Simulator::RoughnessStandard},
    {RvoCalibrationBodyType_BallGrid, &Simulator::BallGrid},
    {RvoCalibrationBodyType_Tetrahedron, &Simulator::Tetrahedron},
    {RvoCalibrationBodyType_PolygonSphere, &Simulator::PolygonSphere},
    {RvoCalibrationBodyType_CubeSpheres, &Simulator::CubeSpheres},
    {RvoCalibrationBodyType_FoldingCheckerboard, &Simulator::FoldingCheckerBoard},
    {RvoBodySizes_PyramidCylinder, &Simulator::PyramidCylinder},
    {RvoBodySizes_RoughnessCurvature, &Simulator::RoughnessCurvature},
    {RvoBodySizes_RoughnessWave, &Simulator::RoughnessWave},
    {RvoBodySizes_BallDiameterAndBarPlane, &Simulator::BallGridRadius},
    {RvoBodySizes_PolygonSphereCentre, &Simulator::PolygonSphereCenter},
    {RvoBodySizes_BarPlaneAndFolding, &Simulator::BarPlaneAndFolding}};

zPoint3d64f* dimensionsOf(RvoGlobalParams* params, z32s key) {
    const auto* const body = std::ranges::find(bodySizes, key, &BodySizes::key);
    return body != std::end(bodySizes) ? &(params->block.Simulator.*body->sizes) : nullptr;
}

zResult setDimension(RvoGlobalParams* params, z32s key, z64f zPoint3d64f::*part, z64f value) {
    CHECK(params);
    if (zPoint3d64f* body = dimensionsOf(params, key)) body->*part = value;
    return 1;
}

}

zPoint3d64f RvoGlobalParams_CalibrationBody(RvoGlobalParams* params, z32s key) {
    CHECK(params);
    const zPoint3d64f* body = dimensionsOf(params, key);
    return body ? *body : params->block.Simulator.SquareBar;
}

zResult RvoGlobalParams_SetCalibrationBody(RvoGlobalParams* params, const zPoint3d64f* values, z32s key) {
    CHECK(params);
    zPoint3d64f* body = dimensionsOf(params, key);
    return body ? storeField(params, *body, values) : 1;
}

zResult RvoGlobalParams_SetCalibrationBodyX(RvoGlobalParams* params, z64f value, z32s key) {
    return setDimension(params, key, &zPoint3d64f::x, value);
}
zResult RvoGlobalParams_SetCalibrationBodyY(RvoGlobalParams* params, z64f value, z32s key) {
    return setDimension(params, key, &zPoint3d64f::y, value);
}
zResult RvoGlobalParams_SetCalibrationBodyZ(RvoGlobalParams* params, z64f value, z32s key) {
    return setDimension(params, key, &zPoint3d64f::z, value);
}

z32s RvoGlobalParams_CalibrationBodyInt(RvoGlobalParams* params, z32s key) {
    CHECK(params);
    if (key == RvoBodyNumber_FoldingPlanes) return params->block.Simulator.CalibrationBodyInt;
    return key == RvoBodyNumber_Polygons ? params->block.Simulator.PolygonCount : 0;
}

zResult RvoGlobalParams_SetCalibrationBodyInt(RvoGlobalParams* params, z32s value, z32s key) {
    CHECK(params);
    if (key == RvoBodyNumber_FoldingPlanes) params->block.Simulator.CalibrationBodyInt = value;
    if (key == RvoBodyNumber_Polygons) params->block.Simulator.PolygonCount = value;
    return 1;
}

z32s RvoGlobalParams_CalibrationBodyBool(RvoGlobalParams* params, z32s key) {
    CHECK(params);
    return key == RvoBodyNumber_BarHasPlane ? params->block.Simulator.CalibrationBodyBool : 0;
}

zResult RvoGlobalParams_SetCalibrationBodyBool(RvoGlobalParams* params, z32s value, z32s key) {
    CHECK(params);
    if (key == RvoBodyNumber_BarHasPlane) params->block.Simulator.CalibrationBodyBool = value;
    return 1;
}

// ---- cones

namespace {

using ConeValues = z64f[5];

z64f coneValue(const ConeValues& cone, z32s index) { return index >= 0 && index < 5 ? cone[index] : 0; }

zResult setConeValue(ConeValues& cone, z32s index, z64f value) {
    if (index >= 0 && index < 5) cone[index] = value;
    return 1;
}

zResult coneDimensions(const ConeValues& values, zPoint3d64f* cylinder, zPoint3d64f* cone) {
    if (!cylinder || !cone) return zFailure_BadArgument;
    const z64f diameter = 2 * values[RvoConeParamIndex_CylinderRadius];
    *cylinder = {diameter, diameter, values[RvoConeParamIndex_CylinderHeight]};
    *cone = {2 * values[RvoConeParamIndex_BottomRadius], diameter, values[RvoConeParamIndex_ConeHeight]};
    return 1;
}

}

z64f RvoGlobalParams_ConvexConeParam(RvoGlobalParams* params, z32s index) {
    CHECK(params);
    return coneValue(params->block.Simulator.ConvexConeParam, index);
}

z64f RvoGlobalParams_ConcaveConeParam(RvoGlobalParams* params, z32s index) {
    CHECK(params);
    return coneValue(params->block.Simulator.ConcaveConeParam, index);
}

zResult RvoGlobalParams_SetConvexConeParam(RvoGlobalParams* params, z64f value, z32s index) {
    CHECK(params);
    return setConeValue(params->block.Simulator.ConvexConeParam, index, value);
}

zResult RvoGlobalParams_SetConcaveConeParam(RvoGlobalParams* params, z64f value, z32s index) {
    CHECK(params);
    return setConeValue(params->block.Simulator.ConcaveConeParam, index, value);
}

zResult RvoGlobalParams_ConvexBodyDimesion(RvoGlobalParams* params, zPoint3d64f* cylinder,
                                           zPoint3d64f* cone) {
    CHECK(params);
    return coneDimensions(params->block.Simulator.ConvexConeParam, cylinder, cone);
}

zResult RvoGlobalParams_ConcaveBodyDimesion(RvoGlobalParams* params, zPoint3d64f* cylinder,
                                            zPoint3d64f* cone) {
    CHECK(params);
    return coneDimensions(params->block.Simulator.ConcaveConeParam, cylinder, cone);
}

// ---- distortion polynomials

// Without its polynomials nothing can be corrected.
static RvoPolynomial* polynomial(RvoGlobalParams* params, z32s index) {
    CHECK(params);
    Owned<RvoPolynomial>& held = params->polynomials[index];
    if (!held) RvoPolynomial_Construct(held.out(), nullptr);
    if (params->state.DistortionCorrectionUsed) params->state.DistortionCorrectionUsed = held != nullptr;
    return held;
}

RvoPolynomial* RvoGlobalParams_PolynMCX(RvoGlobalParams* params) { return polynomial(params, 0); }
RvoPolynomial* RvoGlobalParams_PolynMCY(RvoGlobalParams* params) { return polynomial(params, 1); }
RvoPolynomial* RvoGlobalParams_PolynMCZ(RvoGlobalParams* params) { return polynomial(params, 2); }
RvoPolynomial* RvoGlobalParams_PolynCMX(RvoGlobalParams* params) { return polynomial(params, 3); }
RvoPolynomial* RvoGlobalParams_PolynCMY(RvoGlobalParams* params) { return polynomial(params, 4); }
RvoPolynomial* RvoGlobalParams_PolynCMZ(RvoGlobalParams* params) { return polynomial(params, 5); }
