// The tool parameter set of spheres.
//
// What is seen of one has to be a tenth of its radius high: the faces of many lenses are flatter. For those,
// RvoGeomBcd_CalculateElementFromPoints fits an item with the command RvoCommand_SphereFromPoints to the
// points in its RvoElementItem_RefTab.
#pragma once

#include "InfoManage/ToolParams/RvoRegionParams.h"

TOOL_PARAMS_WITH_REGION(RvoSphereParams);
#define FIELD(kind, ...) DECLARE_##kind(RvoSphereParams, , __VA_ARGS__)
#include "InfoManage/ToolParams/RvoSphereParams.fields.h"
