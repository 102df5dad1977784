// Level surfaces don't show that a sensor stands beside its place. Their edges do.
#pragma once

#include "Polygonizing/ComparedScan.h"

// How far two scans show the same edges apart, in mm; 0 when they agree, or share too few edges. The scans
// were smoothed over `blur` pixels.
zResult findEdgeShift(const ComparedScan& scan, const ComparedScan& other, z64f blur, z64f& shift);
