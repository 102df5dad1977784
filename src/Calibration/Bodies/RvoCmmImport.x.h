// The import tool's object, and what its fits have in common.
#pragma once

#include "Calibration/Bodies/RvoCmmImport.h"
#include "Platform/Class.h"
#include "Utilities/Fits/NormalEquations.h"

struct RvoCmmImport : zObject {
    ~RvoCmmImport() { RvoCmmImport_FreeItems(this); }

    RvoGlobalParams* GlobalParams = nullptr; // borrowed, like the store
    RvoElementMapIO* ElementMapIO = nullptr;
    z32s ContourCommand = 0;
    bool MakesGroup = false; // of all elements
    bool IsRead = false;     // the file was, and has elements
    RvoCoordinate CmmCoordinate;
    Owned<zArrayList> Records; // of RvoCmmItem, with their lists of points
    zText256 FileName = "";
};

inline Items<RvoCmmVertex> pointsOf(const RvoCmmItem& item) { return itemsOf<RvoCmmVertex>(item.pointList); }
zPoint3d64f centreOf(Items<RvoCmmVertex> points); // their mean; zero without points

inline RvoTransform3D framedBy(zPoint3d64f axis, zPoint3d64f origin) { // the z axis
    RvoTransform3D frame = RvoGeomCommon_TiltTransform3D(axis.x, axis.y, axis.z);
    frame.tx = origin.x, frame.ty = origin.y, frame.tz = origin.z;
    return frame;
}
inline RvoTransform3D movedInside(RvoTransform3D frame, zPoint3d64f step) { // in its own axes
    const zPoint3d64f origin = pointToOuter(frame, step);
    frame.tx = origin.x, frame.ty = origin.y, frame.tz = origin.z;
    return frame;
}

// How far points lie off an element.
struct Deviations {
    z64f rms = 0, largest = 0, smallest = 0; // the last two with their signs; never beyond 0

    // deviationOf(point) is called for each.
    template <class Measure> Deviations(Items<RvoCmmVertex> points, Measure&& deviationOf) {
        for (RvoCmmVertex& point : points) {
            const z64f deviation = deviationOf(point);
            rms += deviation * deviation;
            largest = std::max(largest, deviation);
            smallest = std::min(smallest, deviation);
        }
        if (points.count > 0) rms = std::sqrt(rms / z64f(points.count));
    }
    void store(RvoCmmItem& item) const { item.rmsDev = rms, item.maxDev = largest, item.minDev = smallest; }
};

// The circle that fits points best as seen along a frame's z axis. `centre` lies in the frame's x-y plane.
bool fitCircle(Items<RvoCmmVertex> points, const RvoTransform3D& frame, zPoint3d64f* centre, z64f* radius);
