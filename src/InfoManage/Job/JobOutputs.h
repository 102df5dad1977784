// The outputs of a job in the order in which hosts know them.
#pragma once

#include "InfoManage/Job/RvoGlobalParams.h"

#include <span>

// Makes the list anew as a stored job had it, by the types of its outputs.
zResult listStoredOutputs(RvoGlobalParams* params, std::span<const z32s> types);
