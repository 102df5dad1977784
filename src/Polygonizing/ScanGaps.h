// Whether scans that overlap agree where the part lies. A sensor that was bumped, or that was calibrated long
// ago, puts its part of a joined map or mesh too high or too low.
//
//     WidestGap gap;
//     TRY(gap.compare(queue, sensors));
//     TRY(gap.tellOfSensors(params));
#pragma once

#include "Polygonizing/StitchedSensor.h"

// The two scans that show the same surface farthest apart. Gaps that noise and pixels explain don't count.
struct WidestGap {
    z64f width = 0;             // mm; 0 when all agree
    z32s first = 0, second = 0; // numbers of the scans

    zResult compare(const StitchedSensor& scan, const StitchedSensor& other);
    // Each with the four before it and behind it, which share most with it. The last ones may end a round.
    zResult compare(RvoJobQueue* queue, Items<const StitchedSensor> scans);
    zResult tellOfSensors(RvoGlobalParams* params) const;
    z32s decimals() const { return width < 0.1 ? 3 : 2; } // of the width in messages
};
