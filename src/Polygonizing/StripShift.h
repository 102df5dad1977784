// Level surfaces don't show that a sensor stands beside its place. All else that two sensors both see does:
// edges, holes, slopes, and the roughness of the part.
#pragma once

#include "Polygonizing/ComparedScan.h"

// How far the second scan has to be moved aside, in mm, until it shows the same as the first one; 0 when they
// agree already, or when nothing in the strip that both see tells. The scans were smoothed over `blur`
// pixels.
zResult findStripShift(const ComparedScan& first, const ComparedScan& second, z64f blur, z64f& shift);
