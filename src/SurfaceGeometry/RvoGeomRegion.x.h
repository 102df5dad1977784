#pragma once

#include "Filtering/MapRegion.h"
#include "Platform/Class.h"
#include "SurfaceGeometry/Planes/RvoSinglePlane.h"
#include "SurfaceGeometry/RvoGeomRegion.h"
#include "Utilities/Geometry/RvoGeomTransform.h"
#include "Utilities/RvoJobQueue.h"

struct RVOElementSurfaceData;

struct RvoGeomRegion : zObject {
    RvoGeomRegion& all() { return *this; } // for accessors

    // ---- settings
    z16s maskValue = 0;
    z32s margin = 0;
    z32s contourThreshold = -1;
    RvoTransform3D transform = unitTransform; // turns the box of the last item

    // ---- from the last item's surface
    RvoElementItem* item = nullptr;
    RvoJobQueue* jobQueue = nullptr;
    z32s sizeX = 0, sizeY = 0;
    zPoint3d64f scale = {0.01, 0.01, 0.001};
    zPoint3d64f offset = {};

    // ---- where the item's box lies, in pixels and height steps
    zPoint32s corners[4] = {};
    MapRegion range;
    z32s bottom = 0, top = 0;

    // ---- maps of the region
    Held<zArray2> heightMap, maskMap, normalMap;
    z32s minimumZ = 0, maximumZ = 0;
    Owned<RvoSinglePlane> singlePlane;
};
