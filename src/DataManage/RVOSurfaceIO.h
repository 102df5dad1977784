// Surface packages: files with a job's element map and its working maps. Mesh files and their element maps
// may stand in front; records with heights and intensities of each sensor and frame are appended to them.
#pragma once

#include "Platform/Declare.h"

struct RvoElement;

SXL_CLASS(RVOSurfaceIO);

// Appends the maps to the file, or makes one with the element map first.
SXL_API zResult RvoStoreSurfacePackage(RvoElement* element, const char* path);
// Replaces all maps of the element's surface data, and its sensor and frame counts by what the file has. A
// missing file changes nothing, which is a success; nor does a damaged one, which is a failure.
SXL_API zResult RvoLoadSurfacePackage(RvoElement* element, const char* path);

// The steps of these. Without a complete element, storing and loading do nothing.
SXL_API zResult RVOSurfaceIO_Construct(RVOSurfaceIO** io, zAlloc* allocator);
SXL_API zResult RVOSurfaceIO_SetElement(RVOSurfaceIO* io, RvoElement* element);
SXL_API zResult RVOSurfaceIO_Store(RVOSurfaceIO* io, const char* path);
SXL_API zResult RVOSurfaceIO_Load(RVOSurfaceIO* io, const char* path);
