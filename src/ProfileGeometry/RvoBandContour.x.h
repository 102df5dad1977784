// What the runs of the band contour share.
#pragma once

#include "Filtering/MapRegion.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "ProfileGeometry/RvoBandContour.h"
#include "Utilities/Fits/PlaneFit.h"
#include "Utilities/Maps/ConnectedAreas.h"
#include "Utilities/RvoJobQueue.h"

struct BandRun {
    RvoElementItem* item = nullptr;
    RvoJobQueue* queue = nullptr;
    Map<z32s> heights;
    Map<z16s> mask;
    zPoint3d64f scale = {}, offset = {};
    z16s maskValue = 1;
};

// Areas of equal labels with more than 200 pixels. The largest one has rank 1; others than these have 0.
struct BandRegions {
    ConnectedAreas areas;
    Buffer<z32s> ranks;
    z32s count = 0;

    zResult find(RvoJobQueue* queue, const Map<z16s>& labels, z16s aboveLabel);
    // In rows `first` to `last - 1`.
    template <class Visit> void forEachStretch(z64s first, z64s last, Visit&& visit) const {
        areas.forEachStretch(first, last, [&](z64s y, z64s begin, z64s end, z64s area) {
            if (ranks[area]) visit(y, begin, end, ranks[area]);
        });
    }
};

// Values around a circle: those that aren't known are interpolated between the nearest ones that are. False
// when none is.
template <class Value, class IsKnown> bool closeGaps(z64s count, Value&& value, IsKnown&& isKnown) {
    z64s first = 0;
    while (first < count && !isKnown(first)) ++first;
    if (first == count) return false;
    for (z64s from = first, to; from < first + count; from = to) {
        for (to = from + 1; !isKnown(to % count);) ++to;
        const z64f begin = value(from % count), end = value(to % count);
        for (z64s i = from + 1; i < to; ++i)
            value(i % count) = begin + (end - begin) * z64f(i - from) / z64f(to - from);
    }
    return true;
}

enum PartLabel : z16s {
    partHole = 1, // in which what the part stands on is seen
    partSlope,    // between surfaces: edges, chamfers, steps
    partSurface
};
// From labels of levels to those of the largest part, which what is missing within it has, too. `field`
// becomes what the sensor saw.
zResult keepPart(const BandRun& run, const Map<z16s>& labels, MapRegion* field);
// Its slopes against the plane. Walls are left out: only sensors that look at them askew see them.
zResult setSlopesApart(const BandRun& run, const Map<z16s>& hasHeight, const FittedPlane& plane, z64f noise,
                       const Map<z16s>& labels);

// Marks the item as measured, and makes that its template when the job creates one.
zResult finishContour(RvoElementItem* item);

zResult keepRidge(const BandRun& run);
zResult measureFreeContour(const BandRun& run, bool fitPlane);
