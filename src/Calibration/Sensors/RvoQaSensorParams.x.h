// The factory calibration of a line sensor from inside. RvoQaSensorParams.cpp says what it consists of.
#pragma once

#include "Calibration/Sensors/CameraFit.h"
#include "Calibration/Sensors/LineCalibration.h"
#include "Calibration/Sensors/RvoQaSensorParams.h"
#include "Utilities/Files/TreeRecords.h"
#include "Utilities/Maps/RvoGeomCommon.h"

struct RvoQaSensorParams : FactoryCalibration<RvoQaCalibParams> {
    StoredMap<zPoint3d32f> table; // of the imported file: `Height` rows, `SliceCount` columns
    StoredMap<z16s> seen;         // 1 where the table has a point
    Held<zObject> attached;       // an object of the host
};

inline CameraLens lensOf(const RvoQaCalibParams& block) {
    return {block.C, block.Xo, block.Yo, block.A1, block.A2, block.A3, block.B1, block.B2};
}

// What a calibrated sensor sees.
class LineCamera {
public:
    explicit LineCamera(const RvoQaCalibParams& block) : block_(block), lens_(lensOf(block)) {
        const RvoCoordinate& pose = block.CameraPose;
        RvoGeomCommon_TransToXZY_EulerAngles(&turn_, pose.A, pose.C, pose.B);
    }

    // From pixels to places on the sensor.
    z64f u(z64s column) const { return z64f(column - z64s(block_.SliceCount) / 2) * block_.PixelSizeX; }
    z64f v(z64s row) const { return z64f(row - block_.Height / 2) * block_.PixelSizeY; }

    // Where the ray of a place meets the laser plane. False when it doesn't.
    bool pointAt(z64f u, z64f v, z64f& x, z64f& z) const {
        const zPoint64f added = lens_.correctionAt(u, v);
        const zPoint3d64f ray = vectorToInner(turn_, {u - added.x, v - added.y, -block_.C});
        if (!(std::abs(ray.y) > 0)) return false;
        const RvoCoordinate& from = block_.CameraPose; // its y is that of the camera mirrored at the plane
        x = from.X + from.Y * ray.x / ray.y;
        z = from.Z + from.Y * ray.z / ray.y;
        return true;
    }

private:
    const RvoQaCalibParams& block_;
    CameraLens lens_;
    RvoTransform3D turn_ = unitTransform;
};

// Fits a camera to the table. 0 when none of the starts leads to one.
zResult findCamera(RvoQaSensorParams& params, bool isTilted, RvoQaCalibParams& best);
