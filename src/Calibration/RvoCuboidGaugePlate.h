// A calibration body: a plate with cuboid gauges.
#pragma once

#include "Platform/Class.h"

struct RvoCuboidGaugePlateParams;
struct RvoGlobalParams;

SXL_CLASS(RvoCuboidGaugePlate);

SXL_API zResult RvoCuboidGaugePlate_Construct(RvoCuboidGaugePlate** body, zAlloc* allocator);
SXL_API zResult RvoCuboidGaugePlate_Clone(RvoCuboidGaugePlate* source,
                                          RvoCuboidGaugePlate** body); // `body` is set on success only
SXL_API zResult RvoCuboidGaugePlate_SetGlobalParams(RvoCuboidGaugePlate* body, RvoGlobalParams* params);
SXL_API zResult RvoCuboidGaugePlate_SetPlateParameter(RvoCuboidGaugePlate* body,
                                                      const RvoCuboidGaugePlateParams* params);
SXL_API RvoCuboidGaugePlateParams* RvoCuboidGaugePlate_PlateParameter(RvoCuboidGaugePlate* body); // its own
// 0 unless the measured geometry was taken over.
SXL_API zResult RvoCuboidGaugePlate_ImportCmmPoints(RvoCuboidGaugePlate* body, const char* path);
SXL_API zResult RvoCuboidGaugePlate_LoadXmlFile(RvoCuboidGaugePlate* body, const char* path);
SXL_API zResult RvoCuboidGaugePlate_StoreXmlFile(RvoCuboidGaugePlate* body, const char* path);
SXL_API z32s RvoCuboidGaugePlate_LoadFromFile(RvoCuboidGaugePlate* body); // settings: whether the job reads
SXL_API z32s RvoCuboidGaugePlate_SaveToFile(RvoCuboidGaugePlate* body);   // and writes the body's file
