// With the plate turned by R and moved by (X, Y), the drive along x at contact angle a has moved the edge by
//
//     r (cos a - cos(a - R)) / cos R + X + Y tan R
//
// and the one along y by r (sin a - sin(a - R)) / cos R - X tan R + Y. The way back is solved by iteration.
#include "Calibration/System/StageDrives.h"

#include "Calibration/System/RvoSensorConfig.h"
#include "Utilities/Geometry/RvoGeomMath.h"

StageDrives::StageDrives(RvoSensorConfig* config)
    : radius(RvoSensorConfig_X1X2Y_AxseTargetR(config, 0)),
      x1(radiansPerDegree * RvoSensorConfig_X1X2Y_AxseTargetThetaX1(config, 0)),
      x2(radiansPerDegree * RvoSensorConfig_X1X2Y_AxseTargetThetaX2(config, 0)),
      y(radiansPerDegree * RvoSensorConfig_X1X2Y_AxseTargetThetaY(config, 0)) {}

zPoint3d64f StageDrives::drivesAt(zPoint3d64f pose) const {
    const z64f rotation = pose.z, cosine = std::cos(rotation), tangent = std::sin(rotation) / cosine;
    const auto alongX = [&](const Contact& contact) {
        return radius * (contact.cosine - std::cos(contact.angle - rotation)) / cosine + pose.x +
               pose.y * tangent;
    };
    return {alongX(x1), alongX(x2),
            radius * (y.sine - std::sin(y.angle - rotation)) / cosine - pose.x * tangent + pose.y};
}

// The rotation for which a t^2 + b t is the difference of the two drives along x, with t = tan R: their
// equations without X and Y, but for terms of higher order. Contacts of the same height tell nothing about
// it.
bool StageDrives::estimateRotation(zPoint3d64f drives, z64f& rotation) const {
    const z64f a = (x2.cosine - x1.cosine) * radius / 2;
    const z64f b = (x1.sine - x2.sine) * radius;
    const z64f c = drives.x - drives.y;
    const z64f square = b * b, discriminant = square - 4 * a * c;
    constexpr z64f sameHeight = 1e-12; // a share of the radius
    if (!(discriminant > 0 && std::abs(b) > sameHeight * radius)) return false;
    const z64f tangent =
        discriminant > 0.99 * square ? -c / b : (-b + std::copysign(std::sqrt(discriminant), b)) / (2 * a);
    rotation = std::atan(tangent);
    return true;
}

void StageDrives::findPose(zPoint3d64f drives, zPoint3d64f& pose) const {
    z64f rotation = 0;
    if (!estimateRotation(drives, rotation)) return;
    z64f cosine = std::cos(rotation), sine = std::sin(rotation);
    // What is left without the rotation's own share is X + Y tan R along x and Y - X tan R along y.
    zPoint3d64f missing = drives - drivesAt({0, 0, rotation});
    const z64f u = (missing.x + missing.y) / 2, v = missing.z;
    pose = {(u * cosine - v * sine) * cosine, (u * sine + v * cosine) * cosine, rotation};

    constexpr z64f tolerance = 1e-11, damping = 0.3; // mm; whole steps diverge from a turn of 30 degrees on
    missing = drives - drivesAt(pose);
    for (z32s pass = 0; pass < 100 && lengthOf(missing) > tolerance; ++pass) {
        cosine = std::cos(pose.z);
        const z64f tangent = std::sin(pose.z) / cosine;
        const auto turnX = [&](const Contact& contact) {
            const z64f angle = contact.angle - pose.z;
            return -radius * (std::sin(angle) + (contact.cosine - std::cos(angle)) * tangent) / cosine;
        };
        const z64f angleY = y.angle - pose.z;
        const z64f turnY = radius * (std::cos(angleY) - (y.sine - std::sin(angleY)) * tangent) / cosine;
        const z64f matrix[] = {1,        -tangent, turnX(x1), //
                               1,        -tangent, turnX(x2), //
                               -tangent, 1,        turnY};
        z64f inverse[9];
        if (RvoGeomMath_Inverse3(matrix, inverse) != 1) return;
        const auto step = [&](const z64f* row) {
            return damping * (row[0] * missing.x + row[1] * missing.y + row[2] * missing.z);
        };
        pose += {step(inverse), step(inverse + 3), step(inverse + 6)};
        missing = drives - drivesAt(pose);
    }
}
