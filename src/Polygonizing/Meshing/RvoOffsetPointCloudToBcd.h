// Makes a mesh of the profiles of a part that turned about the rotary axis. Holes of single pixels are
// closed; what the sensor's axes are reversed by doesn't count.
#pragma once

#include "Platform/Declare.h"

struct RvoElementMapIO;
struct RVOElementSurfaceData;
struct RvoSensorConfig;

SXL_CLASS(RvoOffsetPointCloudToBcd);

SXL_API zResult RvoOffsetPointCloudToBcd_Construct(RvoOffsetPointCloudToBcd** tool, zAlloc* allocator);
SXL_API zResult RvoOffsetPointCloudToBcd_SetSurface(RvoOffsetPointCloudToBcd* tool,
                                                    RVOElementSurfaceData* surface);
SXL_API zResult RvoOffsetPointCloudToBcd_SetSensorConfig(RvoOffsetPointCloudToBcd* tool,
                                                         RvoSensorConfig* config);
SXL_API zResult RvoOffsetPointCloudToBcd_SetElementMapIO(RvoOffsetPointCloudToBcd* tool,
                                                         RvoElementMapIO* store);
SXL_API zResult RvoOffsetPointCloudToBcd_SetSensorIndex(RvoOffsetPointCloudToBcd* tool, z32s sensor);
SXL_API zResult RvoOffsetPointCloudToBcd_SetFrameIndex(RvoOffsetPointCloudToBcd* tool, z32s frame);
// For whoever stores the mesh and shows it: the tool writes no file and starts no program.
SXL_API zResult RvoOffsetPointCloudToBcd_SetBcdFileName(RvoOffsetPointCloudToBcd* tool, const char* path,
                                                        z32s store);
SXL_API zResult RvoOffsetPointCloudToBcd_StartBcdViewer(RvoOffsetPointCloudToBcd* tool, const char* program,
                                                        z32s start);
SXL_API zResult
RvoOffsetPointCloudToBcd_Run(RvoOffsetPointCloudToBcd* tool); // the mesh goes into the surface data
