// Finds out from where a camera sees a target with known marks, and which mark is which.
//
// The camera looks along -z of its frame from the place (0, 0, distance). A mark at (x, y, z) there appears
// at u = x / w, v = y / w with w = (distance - z) / focal length; lengths in the image are in the focal
// length's unit.
#pragma once

#include "Platform/Class.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

struct SeenMark {
    z64f u, v;
    z64f shiftX, shiftY; // what the lens adds to x and y
    z64f nearness;       // w, as the mark's size tells it: within a tenth or so
};
struct TargetMark {
    zPoint3d64f position, normal; // a mark without a normal can be seen from everywhere
};

struct TargetView {
    z64f distance, focalLength, pixelSize;
};

struct TargetPose {
    RvoTransform3D transform; // from the target to the camera's frame
    z32s count = 0;           // of matched marks; 0 when there is no pose that can't be chance
    z64f tolerance = 0;       // marks that match are less than this apart in the image
    z64f residual = 0;        // root mean square of the distances in the image
    z64f uncertainty = 0;     // of marks in space: what the residual leaves open
    bool isOnlyOne = true;    // else another one is hardly worse

    // By so many marks it has to be ahead of any other pose: a mark can be hidden, or another one seem to be
    // there.
    static constexpr z32s sureLead = 2;

    // More marks are better, then less residual.
    bool isBetterThan(const TargetPose& other) const {
        return count != other.count ? count > other.count : count > 0 && residual < other.residual;
    }
};

// How far a mark of the target appears from the seen one. False behind the camera.
bool missOf(const TargetView& view, const RvoTransform3D& pose, const TargetMark& target,
            const SeenMark& seen, zPoint64f& miss);

// Writes for each seen mark the number of its target mark, or -1.
zResult findTargetPose(const TargetView& view, const Buffer<TargetMark>& target, const Buffer<SeenMark>& seen,
                       TargetPose& pose, Buffer<z32s>& matches);
