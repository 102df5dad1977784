// Sections of meshes.
#pragma once

#include "Platform/Declare.h"

struct RvoElementItem;
struct RvoGeomBcd;

// Cuts the mesh with the plane of a contour item, which gets the section.
SXL_API zResult RvoGeomBcd_CreateSectionContour(RvoGeomBcd* mesh, RvoElementItem* contour);
