// Closes the hole of a spark plug in the map of a chamber. Hosts register the class themselves.
#pragma once

#include "VolumeGeometry/Chamber/ChamberSettings.h"

SXL_CLASS(RvoVolumeCheckSparkAlg);

SXL_API zResult RvoVolumeCheckSparkAlg_Construct(RvoVolumeCheckSparkAlg** spark, zAlloc* allocator);

#define SPARK(Type, Name, ...) DECLARE_SETTING(RvoVolumeCheckSparkAlg, Type, Name)
#include "VolumeGeometry/Chamber/ChamberSettings.fields.h"

// The plane across the plug's axis takes the place of the hole, and goes over into the surface around it.
// Heights are z32s, classes z8u, 0 where there is no height; `heightStep` and `cell` are mm. Plugs that lean
// by more than 75 degrees change nothing.
SXL_API zResult RvoVolumeCheckSparkAlg_AddSparkArea(RvoVolumeCheckSparkAlg* spark, zArray2* heights,
                                                    zArray2* classes, z64f heightStep, z64f cell);
