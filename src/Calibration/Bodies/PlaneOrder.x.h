// Which face or ball of a calibration body each measured record is.
#pragma once

#include "Calibration/Bodies/CalibrationBody.x.h"

// The body as the sensor should see it.
struct PlacedBody {
    Owned<zArrayList> planes;   // of RvoCalibPlane
    Owned<zArrayList> vertices; // of zPoint3d32f

    // Copies, moved by the first transform and then by the second.
    zResult place(const zArrayList* bodyPlanes, const zArrayList* bodyVertices, const RvoTransform3D& first,
                  const RvoTransform3D& second);
};

// The body may lie beside its expected place by up to half the distance of its balls or pyramids, and turned
// by a few degrees.
struct PlaneOrder {
    const PlacedBody& body;
    Items<RvoCalibPlane> measured;
    z64f reach;              // how far a record may lie off its face in the end
    zPoint3d64f offset = {}; // of the measured body's middle from the expected one

    RvoTransform3D motion = unitTransform; // found: from the expected body to the measured one

    // Gives each measured record the number of its face, or -1, and each face that of a record (matchIndex).
    // Returns how many have one.
    z32s run();

private:
    struct Match {
        z32s face = -1;
        z64f distance = 0;
    };
    Match find(const RvoCalibPlane& record, z64f limit) const;
    z64f distanceTo(const RvoCalibPlane& face, zPoint3d64f point) const;
    void improve(zPoint3d64f middle, z64f limit, bool withTurn);
};
