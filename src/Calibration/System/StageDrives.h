// How a stage's plate moves with its three drives, see RvoAxesX1X2Y. Poses are (X, Y, rotation in radians).
#pragma once

#include "Utilities/Geometry/RvoGeomTransform.h"

struct RvoSensorConfig;

struct StageDrives {
    struct Contact { // of a drive with the plate's edge
        z64f angle = 0, cosine = 1, sine = 0;
        Contact() = default;
        explicit Contact(z64f radians) : angle(radians), cosine(std::cos(angle)), sine(std::sin(angle)) {}
    };
    z64f radius = 205.0609665440988; // 145 mm along x and y
    Contact x1 = Contact(135 * radiansPerDegree), x2 = Contact(225 * radiansPerDegree),
            y = Contact(45 * radiansPerDegree);

    StageDrives() = default;
    explicit StageDrives(RvoSensorConfig* config); // as it is, not as it should be

    zPoint3d64f drivesAt(zPoint3d64f pose) const; // X1, X2 and Y
    // As far as the iteration gets. A pose that the drives don't tell stays as it was.
    void findPose(zPoint3d64f drives, zPoint3d64f& pose) const;

private:
    bool estimateRotation(zPoint3d64f drives, z64f& rotation) const;
};
