// Where a host begins.
#pragma once

#include "Platform/zBase.h"

SXL_API zAssembly* xxSxlLib_assembly; // null while the library isn't up

// Brings the library up: nothing else works before it. Every call after the first one gives the same assembly
// again; each reference is given back with xzObject_DestroyImpl. Jobs and all other objects go before the
// last one.
SXL_API zResult SxlLib_Construct(zAssembly** assembly);
