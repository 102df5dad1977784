// Crests and valleys stand out of what lies around them.
#pragma once

#include "Platform/Class.h"

struct RvoJobQueue;

struct Reach { // pixels
    z64s columns, rows;
    Reach(z64s both) : columns(both), rows(both) {}
    Reach(z64s columns_, z64s rows_) : columns(columns_), rows(rows_) {}
};

// How far each valid pixel lies above the mean of those around it, or below it for a sign of -1.
zResult findStandingOut(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, z32s sign,
                        Reach window, const Map<z32s>& result);
