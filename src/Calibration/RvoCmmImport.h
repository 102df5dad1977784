// Makes element items from the text files of coordinate measuring machines.
#pragma once

#include "Calibration/RvoCmmItem.h"
#include "Platform/Class.h"

struct RvoElementMapIO;
struct RvoGlobalParams;

SXL_CLASS(RvoCmmImport);

SXL_API zResult RvoCmmImport_Construct(RvoCmmImport** import, zAlloc* allocator);
SXL_API zResult RvoCmmImport_SetGlobalParams(RvoCmmImport* import, RvoGlobalParams* params);
SXL_API zResult RvoCmmImport_SetElementMapIO(RvoCmmImport* import, RvoElementMapIO* store);
// Where the body lies in the machine; the points are brought into its frame.
SXL_API zResult RvoCmmImport_SetCmmCoordinate(RvoCmmImport* import, const RvoCoordinate* coordinate);
SXL_API zArrayList* RvoCmmImport_InputItems(RvoCmmImport* import); // of RvoCmmItem; null before a run
SXL_API zResult RvoCmmImport_Run(RvoCmmImport* import, const char* path);
// The command is that of the contour item to make.
SXL_API zResult RvoCmmImport_Run2DContour(RvoCmmImport* import, const char* path, z32s command);
