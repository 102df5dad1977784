// All tool parameter sets but RvoElementParams, which holds the others.
#include "InfoManage/ToolParams/RvlSimulatorParams.h"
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
#include "InfoManage/ToolParams/RvoVibrationParams.h"
#include "InfoManage/ToolParams/RvoVolumeParams.h"

#include "InfoManage/ToolParams/ToolParams.x.h"
#include "Platform/Class.h"

// clang-format off

#define SET RvlSimulatorParams
#define BASE zObject
#include "InfoManage/ToolParams/DefineSet.x.h"

#define SET RvoRegionParams
#define BASE zObject
#include "InfoManage/ToolParams/DefineSet.x.h"

#define SET RvoTransformParams
#define BASE zObject
#include "InfoManage/ToolParams/DefineSet.x.h"

#define SET RvoCircleParams
#include "InfoManage/ToolParams/DefineSet.x.h"

#define SET RvoContourParams
#include "InfoManage/ToolParams/DefineSet.x.h"

#define SET RvoCornerParams
#include "InfoManage/ToolParams/DefineSet.x.h"

#define SET RvoCylinderParams
#include "InfoManage/ToolParams/DefineSet.x.h"

#define SET RvoEdgeParams
#include "InfoManage/ToolParams/DefineSet.x.h"

#define SET RvoEllipseParams
#include "InfoManage/ToolParams/DefineSet.x.h"

#define SET RvoPlaneParams
#include "InfoManage/ToolParams/DefineSet.x.h"

#define SET RvoPolynomialParams
#include "InfoManage/ToolParams/DefineSet.x.h"

#define SET RvoRectAngleParams
#include "InfoManage/ToolParams/DefineSet.x.h"

#define SET RvoSegmentParams
#include "InfoManage/ToolParams/DefineSet.x.h"

#define SET RvoSphereParams
#include "InfoManage/ToolParams/DefineSet.x.h"

#define SET RvoVibrationParams
#include "InfoManage/ToolParams/DefineSet.x.h"

#define SET RvoVolumeParams
#include "InfoManage/ToolParams/DefineSet.x.h"
