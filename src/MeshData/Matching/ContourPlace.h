// Contours that were made on one part stay where they are. The next part may lie elsewhere.
#pragma once

#include "Platform/zBase.h"

struct RvoElementItem;
struct RvoGeomBcd;

// Tells the user how far the surface is away from the contour.
zResult tellOfContourBesideMesh(RvoGeomBcd* mesh, const RvoElementItem* contour);
