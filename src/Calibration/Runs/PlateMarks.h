// Stickers on a gauge plate: bright discs that several sensors see. They tell where a sensor stands whose
// faces leave that open.
#pragma once

#include "Calibration/Runs/FaceMatch.h"
#include "Utilities/RvoMark.h"

struct PlateMark {
    zPoint3d64f place = {}; // on the plate; of a mark that is only seen, as the sensor sees it
    z64f radius = 0;
    z32s face = -1, sightings = 1;
};

// The marks in a scan. There are none without an image.
zResult findMarks(RVOElementSurfaceData* surface, const SensorScan& scan, Buffer<PlateMark>& marks);

struct PlateMarks {
    std::span<const BodyFace> faces;
    Buffer<PlateMark> marks; // face by face

    // What sensors have seen whose places are known. A mark that several saw is one.
    zResult add(const SensorScan& scan, const Buffer<PlateMark>& seen, const RvoTransform3D& toPlate);

    // How far a sensor has to move along the way, a direction on the plate, until the marks that it sees meet
    // those that are known: up to `farthest` mm. False with fewer than `fewest` that do.
    bool findMove(const SensorScan& scan, const Buffer<PlateMark>& seen, const RvoTransform3D& toPlate,
                  zPoint3d64f way, z64f farthest, z32s fewest, z64f& move) const;

private:
    z32s faceOf(const SensorScan& scan, zPoint3d64f place) const;
    const PlateMark* nearest(z32s face, zPoint3d64f place, z64f reach) const;
};
