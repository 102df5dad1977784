// A part with a step around it, which lies at height 0. Above and below it the radius runs along the axis
// like one polynomial, which jumps at the step: for each angle
//
//     r(z) = s0 + s2 z + s3 z² + s4 z³ + s5 z⁴ above, and with s1 in place of s0 below.
//
// The six signals s are functions of the angle.
#pragma once

#include "Polygonizing/Unwrapping/AngleSeries.h"
#include "Polygonizing/Unwrapping/ClosedContour.h"
#include "Polygonizing/Unwrapping/PartMap.h"

class SteppedPart {
public:
    static constexpr z32s signalCount = 6;
    static constexpr z64s columns = ClosedContour::columns;

    z64f low = 0, high = 0;    // where it holds, along the axis, mm
    z64f above = 0, below = 0; // the step itself lies between these heights
    bool hasFewRows = false;   // beside the step
    Buffer<z64f> signals;      // one after the other; 0 in all of them where nothing was seen

    const z64f* signal(z32s index) const { return signals.data() + index * columns; }
    z64f* signal(z32s index) { return signals.data() + index * columns; }
    bool isSeen(z64s column) const { return signal(0)[column] > 0; }

    // To the map of a part that was unrolled about its own axis, with as many columns, at the heights that
    // the item asks for.
    zResult fit(const PartMap& part, const RvoElementItem* item);
    // Replaces the signals by waves around the part, which fills their gaps. False when too little was seen.
    bool smooth(AngleSeries (&series)[signalCount]);

    z64f radiusAt(z64f column, z64f z) const;
    static void fillTerms(z64f z, z64f* terms); // what the signals are multiplied by
};
