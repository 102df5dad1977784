// What a coordinate measuring machine has measured: groups of points, each with the element that fits them.
#pragma once

#include "Utilities/Geometry/RvoGeomTransform.h"

struct RvoCmmVertex {
    zPoint3d32f pos = {};
    zPoint3d32f normal = {0, 0, 1};
    z32s hasNormal = 0; // it was measured, or derived
    z64f dev = 0;       // signed distance from the element fitted last
    z32s pointID = 0;
};

struct RvoCmmItem {
    zArrayList* pointList = nullptr; // of RvoCmmVertex; belongs to whoever made the record
    zPoint3d64f apex = {};           // of a cone
    zPoint3d64f direction = {};      // the normal of a plane, circle or ellipse, or an axis; of length 1
    z32s itemType = 0;               // an RvoItemType; 0 for points that no element fits
    zPoint3d64f dim = {};
    RvoCoordinate coord; // the element's frame
    z32s itemID = 0;
    z32s pointCount = 0;
    z64f rmsDev = 0, maxDev = 0, minDev = 0;
    z64f coneCos = 0;   // of half the opening angle; negative when the direction leaves the points
    z32s fitFactor = 0; // an element's size divided by it is the largest rmsDev that is accepted
    z32s valid = 0;
};
