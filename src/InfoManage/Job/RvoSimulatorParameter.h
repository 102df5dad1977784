// The record that the scan simulator works with.
#pragma once

#include "Platform/Accessors.h"
#include "Utilities/Geometry/RvoGeomElem.h"

struct RvoSimulatorParameter {
#define FIELD(kind, ...) BLOCK_##kind(MEMBER, __VA_ARGS__)
#include "InfoManage/Job/RvoSimulatorParameter.fields.h"
};
static_assert(sizeof(RvoSimulatorParameter) == 2264);
