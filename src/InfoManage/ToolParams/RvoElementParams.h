// The tool parameter sets of a whole job, made when they are first asked for.
#pragma once

#include "InfoManage/ToolParams/RvoCircleParams.h"
#include "InfoManage/ToolParams/RvoContourParams.h"
#include "InfoManage/ToolParams/RvoCornerParams.h"
#include "InfoManage/ToolParams/RvoCylinderParams.h"
#include "InfoManage/ToolParams/RvoEdgeParams.h"
#include "InfoManage/ToolParams/RvoEllipseParams.h"
#include "InfoManage/ToolParams/RvoPlaneParams.h"
#include "InfoManage/ToolParams/RvoPolynomialParams.h"
#include "InfoManage/ToolParams/RvoRectAngleParams.h"
#include "InfoManage/ToolParams/RvoSegmentParams.h"
#include "InfoManage/ToolParams/RvoSphereParams.h"
#include "InfoManage/ToolParams/RvoTransformParams.h"
#include "InfoManage/ToolParams/RvoVolumeParams.h"

TOOL_PARAMS(RvoElementParams); // Assign adds sets and changes them, but removes none
#define FIELD(kind, ...) DECLARE_##kind(RvoElementParams, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoElementParams.fields.h"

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
