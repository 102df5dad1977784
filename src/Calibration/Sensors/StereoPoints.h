// How the block of a stereo sensor leads from what its cameras see to points.
#pragma once

#include "Calibration/Sensors/StereoCalibration.h"

#include <cmath>

// Places of cells in the cameras' grid.
inline zPoint64f disparityCell(const RvoQbCalibrationParams& block, z64s row, z64s column) {
    // Whole cells, rounded down.
    return {z64f(column) + std::floor(z64f(block.DisparityXBegin) / block.DisparityXStep),
            z64f(row) + std::floor(z64f(block.DisparityYBegin) / block.DisparityYStep)};
}
inline zPoint64f phaseCell(const RvoQbCalibrationParams& block, z64s row, z64s column) {
    return {(z64f(column) * block.PhaseXStep + block.PhaseXBegin) / block.DisparityXStep,
            (z64f(row) * block.PhaseYStep + block.PhaseYBegin) / block.DisparityYStep};
}

// The place of a pixel on the sensor, in mm from its middle. False outside the picture.
inline bool sensorPlaceOf(const StereoCamera& camera, z64f column, z64f row, zPoint64f& place) {
    place = {(column - camera.width / 2) * camera.pixelX, (row - camera.height / 2) * camera.pixelY};
    return column >= 0 && column < camera.width && row >= 0 && row < camera.height;
}

inline bool heightOfPhase(const z64f* phase, z64f value, z64f& height) { // its three numbers
    const z64f t = value - phase[0], rest = phase[2] - t;
    if (!(std::abs(rest) > 0)) return false;
    height = phase[1] * t / rest;
    return true;
}

// Points in the sensor's frame, before the corrections for their height.
class StereoView {
public:
    explicit StereoView(const RvoQbCalibrationParams& block) : block_(block) {}

    // Where the ray from a place on the sensor meets the plane z = 0.
    zPoint64f planeOf(z32s camera, zPoint64f place) const {
        const StereoCamera& c = block_.cameras[camera];
        return {c.planeX.at(place.x, place.y), c.planeY.at(place.x, place.y)};
    }
    zPoint3d64f pointOf(zPoint64f first, zPoint64f second) const {
        return between(planeOf(0, first), planeOf(1, second));
    }
    zPoint3d64f between(zPoint64f a, zPoint64f b) const { // of places in the plane
        const RvoCoordinate &from = block_.cameras[0].pose, &to = block_.cameras[1].pose;
        const z64f height = (from.Z + to.Z) / 2, apart = b.x - a.x;
        const z64f z = -apart * height / (to.X - from.X - apart), scale = (height - z) / height / 2;
        return {(a.x + b.x) * scale, (a.y + b.y) * scale, z};
    }
    zPoint3d64f atHeight(z32s camera, zPoint64f plane, z64f z) const { // on the ray of a camera
        const RvoCoordinate& from = block_.cameras[camera].pose;
        const z64f scale = (from.Z - z) / from.Z;
        return {from.X + (plane.x - from.X) * scale, plane.y * scale, z};
    }

private:
    const RvoQbCalibrationParams& block_;
};
