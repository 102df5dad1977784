// The planar contour tool from inside.
#pragma once

#include "Filtering/MapRegion.h"
#include "InfoManage/Items/PlanarContourItem.h"
#include "InfoManage/Job/RvoGlobalParams.h"
#include "ProfileGeometry/RvoPlanarContour.h"
#include "Utilities/Files/RvoFileNames.h"

namespace planarContour {

constexpr z32s mostSensors = 16, mostPlanes = 4, mostFaces = 12;
constexpr z32s referencePlane = 0, measuredPlane = 1; // places in a group

// A pixel of a band, as data files hold it.
struct BandPoint {
    z64f x = 0, y = 0, z = 0; // of the job, mm
    z64f residual = 0;        // mm from where the motion should bring it
    z64f weight = 1;
    z32s face = 0;
    z32s reserved = 0;

    bool counts() const { return weight > 0.001; }
};
static_assert(sizeof(BandPoint) == 48);

// A face of the sensor that is being measured, and the band in it.
struct Face {
    RvoElementItem* region = nullptr;
    z32s plane = 0; // the place of its item in the group
    z16s bit = 0;   // of its pixels in the marks
    MapRegion box;
    bool isRight = false; // of the plane beside it
    z64f bandWidth = 0;   // mm
    z64f mostPixels = 0;
    z32s length = 0; // of the band, pixels
    zPoint3d64f centre = {}, direction = {};
};

struct Band {
    z32s plane = 0, length = 0;
    zPoint3d64f centre = {}, direction = {}; // of the job
};

struct Sensor {
    Owned<zArray1> reference, measured; // BandPoint
    Band bands[mostFaces];
    z32s bandCount = 0;
    z32s referenceMask = 0, measuredMask = 0; // the bits of the faces
    zPoint3d64f centre = {};        // of the reference line: its point that is closest to the origin
    zPoint3d64f normal = {1, 0, 0}; // of that line, level
    zPoint3d64f middle = {};        // of the measured points, level
    RvoTransform3D pose = unitTransform;

    z64f distance() const { return dot(normal, middle - centre); } // of the bands; normals are level
};

// What the measured bands of all sensors have to do to lie right.
struct Motion {
    z64f turn = 0; // radians about z
    z64f x = 0, y = 0;
    z64f distance = 0; // from the reference lines
    z64f rms = 0;

    zPoint64f apply(z64f px, z64f py) const {
        const z64f c = std::cos(turn), s = std::sin(turn);
        return {px * c + py * s + x, py * c - px * s + y};
    }
};

}

struct RvoPlanarContour : zObject {
    RvoElementItem* item = nullptr;
    RvoElementItem* group = nullptr; // of the sensor that is being measured
    RVOElementSurfaceData* surface = nullptr;
    RvoSensorConfig* config = nullptr;
    planarContour::Sensor sensors[planarContour::mostSensors];
    planarContour::Motion motion;
    zPoint3d64f scale = {}, offset = {};
    z32s sensorCount = 1, sensorIndex = 0, frameIndex = -1;
    z32s repeat = 3;
    z64f eliminationFactor = 2.2;
    bool isForAll = false; // all sensors
    RvoFilterSettings filter;
    zText256 debugFolder = TOOLS_FOLDER "Temp/";
    z32s debugMode = 0;

    planarContour::Sensor& sensor() { return sensors[sensorIndex]; }
};

namespace planarContour {

// `found` is false where the data allows no result.

// The faces of the group and their bands. `marks` is a map of z16s in which the pixels of each band have the
// bit of its face, and no others.
zResult findBands(RvoPlanarContour* tool, const Map<z32s>& heights, zArray2* marks, Buffer<Face>& faces,
                  bool& found);
// Their points and the reference line.
zResult collectPoints(RvoPlanarContour* tool, const Map<z32s>& heights, const Map<z16s>& marks,
                      const Buffer<Face>& faces, bool& found);
zResult fitMotion(RvoPlanarContour* tool, bool& found);
zResult showProfiles(RvoPlanarContour* tool, bool& found);
zResult storeBands(RvoPlanarContour* tool, bool& found);

}
