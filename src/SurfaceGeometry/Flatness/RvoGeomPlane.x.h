// What the source files of the plane tool share.
#pragma once

#include "DataManage/RVOElementSurfaceData.h"
#include "Filtering/MapRegion.h"
#include "InfoManage/Items/RvoElementItem.x.h"
#include "Platform/Class.h"
#include "SurfaceGeometry/Flatness/RvoGeomPlane.h"
#include "SurfaceGeometry/Planes/RvoSinglePlane.h"
#include "SurfaceGeometry/RvoGeomRegion.h"

struct RvoGeomPlane : zObject {
    RvoGeomPlane& all() { return *this; } // for accessors

    z64f outlierRate = 2; // x the deviation
    z32s repeat = 5;      // rounds of the refined fit
    // These only keep what hosts set.
    zPoint3d64f scale = {0.01, 0.01, 0.001};
    zPoint3d64f offset = {};
    z64f tolerance = 0;
    z64f minArea = 0;
    bool useOneSegment = false;
    bool alignment = false;
    bool trimBorder = false;
};

// The mask of a run: 0 where there is no data, `unclaimed` in pixels that belong to no plane, and a mark for
// each plane. The pixels that its fit rejects have a mark of their own, and so have the candidates that the
// selection leaves out before, which no fit takes back.
constexpr z16s firstMark = 2, unclaimed = 10000, mostPlanes = 4000;
constexpr z16s rejectedBy(z16s mark) { return z16s(unclaimed - mark); }
constexpr z16s leftOutBy(z16s mark) { return z16s(unclaimed + mark); }
// At the edge of a face, where pixels don't count for its flatness, nor as what lies beside another one.
constexpr z16s atEdge = 5000;
constexpr bool isOfFace(z16s mark) {
    return (mark >= firstMark && mark < firstMark + mostPlanes) || mark == atEdge;
}

struct PlaneRun {
    RVOElementSurfaceData* surface = nullptr;
    RvoJobQueue* queue = nullptr;
    zPoint3d64f scale = {}, offset = {}; // mm
    MapRegion whole;                     // map
    zArray2* heightMap = nullptr;        // z32s, the surface data's
    Owned<zArray2> mask;                 // z16s
    Owned<zArray2> residuals;            // z32s: heights above the current plane
    z64f stair = 1;                      // the height steps that the sensor rounds to, in those of the map
};

// A circle along which a plane borders on something else.
struct BorderCircle {
    z64f u = 0, v = 0, radius = 0, deviation = 0; // mm, in the plane
    z64s pointCount = 0;
    bool isOuter = false;  // the plane is inside
    bool isRaised = false; // what is beside the plane lies above it
};

// One plane of a run.
struct PlaneSearch {
    RvoElementItem* item = nullptr;
    bool isMember = false; // of a group
    z16s mark = 0;
    z32s choice = RvoPlaneChoice_Largest; // changes on the way to what is left for the fit to decide
    z64f tolerance = 0, minArea = 0;
    bool useOneSegment = false;
    bool isAligned = false; // the height map is laid on this plane, or on the first one of its group
    bool isSemiPlane = false, trimsBorder = false, isFlatnessAsked = false;
    MapRegion region;
    MapRegion drawn;               // around its regions, also where `region` is the whole map
    z64f area = 0;                 // of its regions, mm2; 0: it is looked for in the whole map
    bool isUndecided = false;      // the region shows two faces that are nearly as large
    const char* refusal = nullptr; // why the plane that was found is none
    Owned<RvoSinglePlane> fitter;
    BorderCircle outer, inner; // the largest one around the plane, and in it; without a radius there is none

    // The ground around what stands on it is none. A ring in a recess is.
    bool isRing() const {
        return outer.radius > 0 && inner.radius > 0 && (!inner.isRaised || outer.isRaised);
    }
};

// Marks the pixels that the plane is fitted to. Those with a mark in `others`, if there are any, are none.
zResult chooseCandidates(const PlaneRun& run, const Map<z16s>& others, PlaneSearch& plane);

// A mask with 2 in the pixels of the plane, and `others` in all other ones with data.
zResult maskOfPlane(const PlaneRun& run, z16s mark, z16s others, Owned<zArray2>& mask);

// Looks for the plane's circles.
zResult findBorderCircles(const PlaneRun& run, PlaneSearch& plane);

// ---- what a plane leaves, after its fit

// Gives the plane the dents and bumps of its face, whose pixels the fit has left out, and the residuals of
// all.
zResult takeInDents(const PlaneRun& run, const PlaneSearch& plane);

// The slots for measured heights, for the fitted plane and for the difference of the two.
zResult outputDifferences(const PlaneRun& run, const PlaneSearch& plane);
// What the item's profile mode asks for.
zResult writeProfile(const PlaneRun& run, const PlaneSearch& plane);
// The circles go into those that belong to the plane's item.
zResult writeBorderCircles(const PlaneSearch& plane, bool outer, bool inner);
// Leaves the heights above the plane in the height map, and in a slot for them.
zResult alignHeights(const PlaneRun& run, const PlaneSearch& plane);
