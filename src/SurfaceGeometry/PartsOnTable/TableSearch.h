// Finds the table that the parts of a scan lie on.
#pragma once

#include "Platform/Class.h"
#include "Utilities/Fits/PlaneFit.h"

struct RvoJobQueue;

struct Table {
    bool isFound = false;
    FittedPlane plane;            // in steps over columns and rows
    z64f lowest = 0, highest = 0; // in the map, steps
    z64f roughness = 0;           // how far its pixels lie off at most, steps
};

// The lowest plane, if it is seen on all sides of what lies on it: the sides of a part aren't taken for it.
// The mask is 0 for pixels without data.
zResult findTable(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, Table& table);

// On a table that leans, the sensor sees the sides of parts that lie up the slope. They belong to no top:
// their pixels lose the part's label, 1 to `parts`. Heights count from the table. What is steep all over
// stays.
zResult leaveOutSides(const Map<z32s>& heights, const FittedPlane& table, const zPoint3d64f& scale,
                      z64s parts, const Map<z16s>& labels);
