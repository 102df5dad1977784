// The faces of a plate with pyramids, and finding them in scans.
#pragma once

#include "Calibration/Bodies/RvoSidePyramid.h"
#include "Calibration/Runs/FaceMatch.h"

// Those of a side are added in the order of its planes. Pyramids that aren't there have faces without edges.
// The body's planes have to be there.
zResult addSideFaces(RvoSidePyramid* body, z32s side, Buffer<BodyFace>& faces);

// Which settings contradict each other, as the user reads it; or null.
const char* pyramidMisfit(RvoSidePyramid* body);

// Those of all sides.
class SidePyramidFaces {
public:
    zResult read(RvoSidePyramid* body); // none when its pyramids would stand in one another
    std::span<const BodyFace> all() const { return {faces_.data(), z64u(faces_.size())}; }
    const BodyFace& operator[](z64s face) const { return faces_[face]; }
    z32s sideOf(z32s face) const {
        return z32s(std::upper_bound(starts_, std::end(starts_), face) - starts_) - 1;
    }
    z32s baseOf(z32s face) const { return starts_[sideOf(face)]; } // the side itself, below its pyramids
    // By its number on a side, which isn't known; -1 when it isn't there.
    z32s find(z32s number, zPoint3d64f middle, zPoint3d64f normal) const;

    // These give the scan's records the numbers of their faces. `toPlate` leads there from the sensor, and is
    // improved. Other planes that look like a face, such as clamps, get none.

    // The plate may lie up to 20 degrees beside its expected place, but for its pyramids to be told from
    // their neighbours less than half their distance. False when the scan doesn't show where it is.
    bool search(const SensorScan& scan, RvoTransform3D& toPlate) const;
    // For a scan in which it can't be far away. Returns how many faces were found.
    z32s match(const SensorScan& scan, RvoTransform3D& toPlate) const;

private:
    static constexpr z32s sides = 6;
    z32s baseLike(zPoint3d64f normal) const; // of the side that looks there, or -1
    z32s dropOthers(const SensorScan& scan, const RvoTransform3D& toPlate) const;

    Buffer<BodyFace> faces_;
    z32s starts_[sides + 1] = {};
};
