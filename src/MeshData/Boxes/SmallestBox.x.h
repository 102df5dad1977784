// The smallest box around points, turned any way.
#pragma once

#include "Platform/Class.h"
#include "Utilities/Geometry/Vector.h"
#include "Utilities/RvoJobQueue.h"

struct SmallestBox {
    zPoint3d64f centre = {};
    zPoint3d64f axes[3] = {}; // along the edges, right-handed
    z64f size[3] = {};
    bool exists = false; // not around points on one line
};

// Around the points with a set `isUsed`, or all of them without it.
zResult findSmallestBox(RvoJobQueue* queue, Items<zPoint3d32f> points, const z8u* isUsed, SmallestBox* box);
