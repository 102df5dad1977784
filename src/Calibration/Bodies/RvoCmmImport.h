// Makes element items from the text files of coordinate measuring machines.
//
// A file has one point a line: "number x y z" with or without a normal, "x y z", or "x y" of a contour, all
// lines alike. Numbers that don't rise start a new element, and the element that fits its points is looked
// for.
#pragma once

#include "Calibration/Bodies/RvoCmmItem.h"
#include "Platform/Declare.h"

struct RvoElementMapIO;
struct RvoGlobalParams;

SXL_CLASS(RvoCmmImport);

SXL_API zResult RvoCmmImport_Construct(RvoCmmImport** import, zAlloc* allocator);
SXL_API zResult RvoCmmImport_SetGlobalParams(RvoCmmImport* import, RvoGlobalParams* params);
// Without it no items are made, only the records.
SXL_API zResult RvoCmmImport_SetElementMapIO(RvoCmmImport* import, RvoElementMapIO* store);
// Where the body lies in the machine; the points are brought into its frame.
SXL_API zResult RvoCmmImport_SetCmmCoordinate(RvoCmmImport* import, const RvoCoordinate* coordinate);
SXL_API zArrayList* RvoCmmImport_InputItems(RvoCmmImport* import); // of RvoCmmItem; null before a run
SXL_API zResult RvoCmmImport_FreeItems(RvoCmmImport* import);

// A file that can't be read makes no items; the global parameters get a message for the user.
SXL_API zResult RvoCmmImport_Run(RvoCmmImport* import, const char* path);
// The command is that of the contour item to make.
SXL_API zResult RvoCmmImport_Run2DContour(RvoCmmImport* import, const char* path, z32s command);

// The steps of a run. Formats go from 0 to 19; 0 when the file isn't all in this one.
SXL_API zResult RvoCmmImport_ReadTextFile(RvoCmmImport* import, z32s format);
SXL_API zResult RvoCmmImport_CreateElementItems(RvoCmmImport* import);

// ---- fits. A record needs its points and the fit factor. An element that fits sets the type, the frame and
// the size; with one that doesn't the type stays as it is, which is a success.

SXL_API zResult RvoCmmImport_RecognizeElement(RvoCmmItem* item); // tries them all, with factors of its own
SXL_API zResult RvoCmmImport_FitLineToPoints(RvoCmmItem* item);
SXL_API zResult RvoCmmImport_FitPlaneToPoints(RvoCmmItem* item);
SXL_API zResult RvoCmmImport_FitCircleToPoints(RvoCmmItem* item);  // these two in the record's plane,
SXL_API zResult RvoCmmImport_FitEllipseToPoints(RvoCmmItem* item); // which has been fitted before
SXL_API zResult RvoCmmImport_FitSphereToPoints(RvoCmmItem* item);
SXL_API zResult RvoCmmImport_FitCylinderToPoints(RvoCmmItem* item); // these two need normals
SXL_API zResult RvoCmmImport_FitConeToPoints(RvoCmmItem* item);

// The steps of the last two: a first element from the normals, then small steps towards the best one.
SXL_API zResult RvoCmmImport_EstimateCylinder(RvoCmmItem* item);
SXL_API zResult RvoCmmImport_RefineCylinder(RvoCmmItem* item);
SXL_API zResult RvoCmmImport_EstimateCone(RvoCmmItem* item);
SXL_API zResult RvoCmmImport_BuildConeFrame(RvoCmmItem* item); // frame and size from the apex and the axis
SXL_API zResult RvoCmmImport_RefineCone(RvoCmmItem* item);
