// Makes element items from the text files of coordinate measuring machines.
#pragma once

#include "Platform/Class.h"

struct RvoElementMapIO;
struct RvoGlobalParams;

SXL_CLASS(RvoCmmImport);

SXL_API zResult RvoCmmImport_Construct(RvoCmmImport** import, zAlloc* allocator);
SXL_API zResult RvoCmmImport_SetGlobalParams(RvoCmmImport* import, RvoGlobalParams* params);
SXL_API zResult RvoCmmImport_SetElementMapIO(RvoCmmImport* import, RvoElementMapIO* store);
SXL_API zResult RvoCmmImport_Run(RvoCmmImport* import, const char* path);
// The command is that of the contour item to make.
SXL_API zResult RvoCmmImport_Run2DContour(RvoCmmImport* import, const char* path, z32s command);
