// Outlines at the end of the data.
#pragma once

#include "SurfaceGeometry/RegionMaps.x.h"
#include "Utilities/ConicFit.h"

// Maps on another grid than the sensor's go on beyond its last points, nearly up to the next ones, which show
// nothing. Moves an outline that the data ends at back. What is measured lies `inside` of it, or around it.
void moveToDataEnd(const RegionMaps& maps, RVOElementSurfaceData* surface, bool isInside,
                   FittedConic& outline);
