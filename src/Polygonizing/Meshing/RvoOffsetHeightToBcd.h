// Makes one mesh of maps whose rows follow the way of the scan and whose columns follow their sensors, so
// that the two aren't at right angles; and puts such maps on rectangular grids.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RvoElementMapIO;
struct RVOElementSurfaceData;
struct RvoSensorConfig;

SXL_CLASS(RvoOffsetHeightToBcd);

SXL_API zResult RvoOffsetHeightToBcd_Construct(RvoOffsetHeightToBcd** tool, zAlloc* allocator);
SXL_API zResult RvoOffsetHeightToBcd_SetSurface(RvoOffsetHeightToBcd* tool, RVOElementSurfaceData* surface);
SXL_API zResult RvoOffsetHeightToBcd_SetSensorConfig(RvoOffsetHeightToBcd* tool, RvoSensorConfig* config);
SXL_API zResult RvoOffsetHeightToBcd_SetElementMapIO(RvoOffsetHeightToBcd* tool, RvoElementMapIO* store);
// For whoever stores the mesh and shows it: the tool writes no file and starts no program.
SXL_API zResult RvoOffsetHeightToBcd_SetBcdFileName(RvoOffsetHeightToBcd* tool, const char* path, z32s store);
SXL_API zResult RvoOffsetHeightToBcd_SetBcdTemplateName(RvoOffsetHeightToBcd* tool, const char* path,
                                                        z32s used);
SXL_API zResult RvoOffsetHeightToBcd_SetBcdViewerEnabled(RvoOffsetHeightToBcd* tool, const char* program,
                                                         z32s start);
// Both correct only what isn't corrected yet: the current frame of the item's sensor, or all frames, which is
// noted in the element map.
SXL_API zResult RvoOffsetHeightToBcd_AffineCorrection(RvoOffsetHeightToBcd* tool, RvoElementItem* item);
SXL_API zResult RvoOffsetHeightToBcd_AffineCorrectionAll(RvoOffsetHeightToBcd* tool);
SXL_API zResult RvoOffsetHeightToBcd_Run(RvoOffsetHeightToBcd* tool,
                                         RvoElementItem* item); // the mesh goes into the surface data
