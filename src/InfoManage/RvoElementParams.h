// The tool parameter sets of a whole job, made when they are first asked for.
#pragma once

#include "InfoManage/RvoCircleParams.h"
#include "InfoManage/RvoContourParams.h"
#include "InfoManage/RvoCornerParams.h"
#include "InfoManage/RvoCylinderParams.h"
#include "InfoManage/RvoEdgeParams.h"
#include "InfoManage/RvoEllipseParams.h"
#include "InfoManage/RvoPlaneParams.h"
#include "InfoManage/RvoPolynomialParams.h"
#include "InfoManage/RvoRectAngleParams.h"
#include "InfoManage/RvoSegmentParams.h"
#include "InfoManage/RvoSphereParams.h"
#include "InfoManage/RvoTransformParams.h"
#include "InfoManage/RvoVolumeParams.h"

TOOL_PARAMS(RvoElementParams); // Assign adds sets and changes them, but removes none
#define FIELD(kind, ...) DECLARE_##kind(RvoElementParams, , __VA_ARGS__)
#include "InfoManage/RvoElementParams.fields.h"

// clang-format off
#define SETS_OF_A_JOB(SET)                                                                                   \
    SET(PlaneParams) SET(CircleParams) SET(EdgeParams) SET(CornerParams) SET(PolynomialParams)               \
    SET(SphereParams) SET(CylinderParams) SET(ContourParams) SET(EllipseParams) SET(RectAngleParams)         \
    SET(SegmentParams) SET(TransformParams) SET(VolumeParams)
// clang-format on

// The set, which stays the job's own. Null when there is none and `create` is 0, or memory is short.
#define SET(Name) SXL_API Rvo##Name* RvoElementParams_##Name(RvoElementParams* params, z32s create);
SETS_OF_A_JOB(SET)
#undef SET
