// What is done for areas and for profiles alike. MainSurface.h and SurfaceTexture.h serve both as well.
#pragma once

#include "InfoManage/Items/RvoElementItem.x.h"
#include "Utilities/RvoJobQueue.h"

// Why the filters leave nothing to measure on pixels of this size, or null.
const char* faultOfFilters(const RvoElementItem* item, z64f pixel);

// Says why it wasn't measured: the reason goes on behind its name.
zResult refuseItem(RvoElementItem* item, const char* reason);

// Takes one step after the other, until one sets `run.fault`: why nothing can be measured.
template <class Run>
zResult takeSteps(Run& run, RvoElementItem* item, std::initializer_list<zResult (*)(Run&)> steps) {
    for (const auto step : steps) {
        TRY(step(run));
        if (run.fault) return refuseItem(item, run.fault);
    }
    return 1;
}

// Fills gaps, and what the item leaves out as outliers.
zResult fillGaps(const RvoElementItem* item, RvoJobQueue* queue, const Map<z32f>& heights,
                 const Map<z16s>& marks, bool bySpread);

// Values in the order of the feature types, from where their features read them (RvoFeatureLists.cpp).
zResult storeValues(RvoElementItem* item, const z32f* values, z64s count);
// The state of an item and of its region after a run. Unless it was measured, no earlier values remain.
zResult closeRun(RvoElementItem* item, RvoElementItem* region, bool isMeasured);

// ---- groups

// Those in use come first; the ones after them serve for teaching. May be null.
RvoElementItem* referenceAt(const RvoElementItem* group, z64s index);
// By what factor heights are too low, where a standard has these values; 0 when the group states none for it.
z64f taughtFactor(const RvoElementItem* group, z64f mean, z64f square);
// What was taught is part of the job: the host shows it.
zResult tellOfTeaching(RvoElementItem* group);
