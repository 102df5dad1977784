// The debug log: c:/temp/RvoElementTool.Log. Writing to it always succeeds; without its folder nothing is
// written.
#pragma once

#include "Utilities/Geometry/RvoGeomTransform.h"

SXL_API zBool RvoDebug_TempLogPathExists(); // makes the log's folder when it is missing
SXL_API zResult RvoDebug_ClearLog();

// Appends one line, behind the date and time if asked for.
SXL_API zResult RvoDebug_WriteLog(zBool withTime, const char* format, ...) Z_PRINTF(2, 3);
SXL_API zResult RvoDebug_WriteTransform3DLog(const RvoTransform3D* transform);
SXL_API zResult RvoDebug_WriteToolRegion(const RvoRegion3d* region);
SXL_API zResult RvoDebug_WriteCoordinate(const RvoCoordinate* coordinate);
SXL_API zResult RvoDebug_WritePoint3d64f(const zPoint3d64f* point);
