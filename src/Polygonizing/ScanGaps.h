// Whether scans that overlap agree where the part lies. A sensor that was bumped, or that was calibrated long
// ago, puts its part of a joined map or mesh too high or too low.
//
//     WidestGap gap;
//     TRY(gap.compare(queue, sensors));
//     TRY(gap.tellOfSensors(params));
#pragma once

#include "Polygonizing/StitchedSensor.h"

// The two scans that show the same surface farthest apart. Gaps that noise and pixels explain don't count,
// nor those that no motion of a scan mends.
struct WidestGap {
    z64f width = 0;             // mm; 0 when all agree
    z32s first = 0, second = 0; // numbers of the scans
    z32s odd = -1;              // number of the scan that contradicts several others, which agree

    zResult compare(const StitchedSensor& scan, const StitchedSensor& other);
    z32s decimals() const { return width < 0.1 ? 3 : 2; } // of the width in messages
    // Each with each other, or of many with those beside it.
    zResult compare(RvoJobQueue* queue, Items<const StitchedSensor> scans);
    zResult tellOfSensors(RvoGlobalParams* params) const;
};
