// Calibration bodies, the simulator's record, and the distortion polynomials.
#include "InfoManage/Job/RvoGlobalParams.x.h"

#include "Platform/Class.h"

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
constexpr zPoint3d64f Simulator::*dimensions[] = {nullptr, // there is no key 0
                                                  &Simulator::SquareBar,
                                                  &Simulator::Cylinder,
                                                  &Simulator::Sphere,
                                                  &Simulator::Cone,
                                                  &Simulator::Pyramid,
                                                  &Simulator::BallBar,
                                                  &Simulator::SixSidedPyramid,
                                                  &Simulator::PyramidAroundCylinder,
                                                  nullptr,
                                                  nullptr,
                                                  nullptr,
                                                  nullptr,
                                                  nullptr, // 9 to 13 have records of their own
                                                  &Simulator::CheckerBoard,
                                                  &Simulator::RoughnessStandard,
                                                  &Simulator::BallGrid,
                                                  nullptr,
                                                  nullptr, // 17 and 18 too
                                                  &Simulator::Tetrahedron,
                                                  &Simulator::PolygonSphere,
                                                  &Simulator::CubeSpheres,
                                                  &Simulator::FoldingCheckerBoard,
                                                  nullptr,
                                                  nullptr,
                                                  &Simulator::PyramidCylinder,
                                                  &Simulator::RoughnessCurvature,
                                                  &Simulator::RoughnessWave,
                                                  &Simulator::BallGridRadius,
                                                  &Simulator::PolygonSphereCenter,
                                                  &Simulator::BarPlaneAndFolding};
static_assert(std::size(dimensions) == 31);

zPoint3d64f* dimensionsOf(RvoGlobalParams* params, z32s key) {
    const bool known = key >= 0 && key < z32s(std::size(dimensions)) && dimensions[key];
    return known ? &(params->block.Simulator.*dimensions[key]) : nullptr;
}

zResult setDimension(RvoGlobalParams* params, z32s key, z64f zPoint3d64f::*part, z64f value) {
    CHECK(params);
    if (zPoint3d64f* body = dimensionsOf(params, key)) body->*part = value;
    return 1;
}

constexpr z32s foldingPlanesKey = 36, polygonsKey = 56, barPlaneKey = 10;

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
    if (key == foldingPlanesKey) return params->block.Simulator.CalibrationBodyInt;
    return key == polygonsKey ? params->block.Simulator.PolygonCount : 0;
}

zResult RvoGlobalParams_SetCalibrationBodyInt(RvoGlobalParams* params, z32s value, z32s key) {
    CHECK(params);
    if (key == foldingPlanesKey) params->block.Simulator.CalibrationBodyInt = value;
    if (key == polygonsKey) params->block.Simulator.PolygonCount = value;
    return 1;
}

z32s RvoGlobalParams_CalibrationBodyBool(RvoGlobalParams* params, z32s key) {
    CHECK(params);
    return key == barPlaneKey ? params->block.Simulator.CalibrationBodyBool : 0;
}

zResult RvoGlobalParams_SetCalibrationBodyBool(RvoGlobalParams* params, z32s value, z32s key) {
    CHECK(params);
    if (key == barPlaneKey) params->block.Simulator.CalibrationBodyBool = value;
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
