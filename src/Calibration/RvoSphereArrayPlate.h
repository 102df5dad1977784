// A calibration body: a plate with an array of spheres.
#pragma once

#include "Platform/Class.h"

struct RvoSphereArrayPlateParams;

SXL_CLASS(RvoSphereArrayPlate);

SXL_API zResult RvoSphereArrayPlate_SetParameter(RvoSphereArrayPlate* body,
                                                 const RvoSphereArrayPlateParams* params);
