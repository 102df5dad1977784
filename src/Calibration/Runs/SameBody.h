// Whether sensors that were aligned together looked at the same body. One that sees another body of the same
// kind fits as well as the others.
#pragma once

#include "Calibration/Runs/SensorScans.h"

// Leaves a warning in `doubt`, or nothing. `toBody`: from each scan to the body. The configuration still has
// to be that from before: it knows where the sensors stood when they were last aligned.
zResult doubtSameBody(RVOElementSurfaceData* surface, const Buffer<SensorScan>& scans,
                      const Buffer<RvoTransform3D>& toBody, zText256& doubt);
