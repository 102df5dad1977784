// Where a point in space appears in the image of a calibrated camera.
//
// A pinhole camera looks down its z axis from `centreDistance`. What its lens adds is measured at calibration
// and given by polynomials of the place on the sensor: the distortion, measured minus ideal place in pixels,
// and the shift of the centre, in mm at the object. They are evaluated once, on a grid.
#pragma once

#include "Platform/Class.h"
#include "Utilities/Fits/RvoPolynomial.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

#include <algorithm>
#include <cmath>

// What the grid of corrections is made from.
struct CameraOptics {
    z32s width = 0, height = 0;
    z64f pixelX = 0, pixelY = 0, constant = 0; // mm
    z32f polynomials[4][21] = {};              // distortion x, y in pixels; centre x, y in mm at the object

    bool operator==(const CameraOptics&) const = default;
};

struct CameraCorrection {
    z32f distortionX, distortionY, centreX, centreY;
};

struct CameraGrid {
    z32s step = 8; // pixels from node to node
    z64s columns = 0, rows = 0;
    Buffer<CameraCorrection> nodes;
};

// Where a point appears that belongs to an ideal place. The polynomials of the distortion are those of the
// place that is looked for. Half steps settle in the corners of wide lenses, too.
inline zPoint64f measuredPlace(const Owned<RvoPolynomial> (&polynomials)[4], const CameraOptics& optics,
                               zPoint64f ideal) {
    constexpr z32s mostSteps = 50;
    constexpr z64f settled = 0.01; // pixels
    zPoint64f place = ideal;
    for (z32s i = 0; i < mostSteps; ++i) {
        const z64f distortionX = RvoPolynomial_Value(polynomials[0], place.x, place.y) * optics.pixelX;
        const z64f distortionY = RvoPolynomial_Value(polynomials[1], place.x, place.y) * optics.pixelY;
        const zPoint64f step{(ideal.x + distortionX - place.x) / 2, (ideal.y + distortionY - place.y) / 2};
        place = {place.x + step.x, place.y + step.y};
        if (std::hypot(step.x / optics.pixelX, step.y / optics.pixelY) < settled) break;
    }
    return place;
}

inline zResult makeCameraGrid(const CameraOptics& optics, CameraGrid& grid) {
    grid.step = 8;
    grid.columns = optics.width / 8;
    grid.rows = optics.height / 8;
    if (std::min(grid.columns, grid.rows) < 200) {
        grid.step = 4;
        grid.columns *= 2;
        grid.rows *= 2;
    }
    grid.columns += 2;
    grid.rows += 2;
    TRY(grid.nodes.allocate(grid.columns * grid.rows));

    Owned<RvoPolynomial> polynomials[4];
    for (z32s i = 0; i < 4; ++i) {
        TRY(RvoPolynomial_Construct(polynomials[i].out(), nullptr));
        TRY(RvoPolynomial_SetCoefficients32f_(polynomials[i], optics.polynomials[i], 5));
    }
    for (z64s row = 0; row < grid.rows; ++row)
        for (z64s column = 0; column < grid.columns; ++column) {
            const z64f x = z64f(column * grid.step - optics.width / 2) * optics.pixelX;
            const z64f y = z64f(row * grid.step - optics.height / 2) * optics.pixelY;
            const zPoint64f measured = measuredPlace(polynomials, optics, {x, y});
            const auto at = [&](z32s i) {
                return z32f(RvoPolynomial_Value(polynomials[i], measured.x, measured.y));
            };
            grid.nodes[row * grid.columns + column] = {at(0), at(1), at(2), at(3)};
        }
    return 1;
}

struct CameraProjection {
    z64f facing, depth;
    z64f u, v;        // pixels
    z64s column, row; // cell of the grid
};

struct CameraProjector {
    const CameraOptics& optics;
    const CameraGrid& grid;
    RvoTransform3D pose;
    z64f centreDistance;
    bool reversedY;

    // Where a point would appear without what the lens adds, in cells of the grid, and its depth.
    zPoint3d64f idealPlace(zPoint3d32f point) const {
        const zPoint3d64f p = pointToInner(pose, toDouble(point));
        const z64f depth = centreDistance - p.z;
        const z64f scaleX = optics.constant / (depth * optics.pixelX); // pixels per mm
        const z64f scaleY = optics.constant / (depth * optics.pixelY);
        return {(p.x * scaleX + optics.width / 2) / grid.step,
                ((reversedY ? p.y : -p.y) * scaleY + optics.height / 2) / grid.step, depth};
    }

    // False when the point doesn't face the camera or lies outside its view.
    bool project(zPoint3d32f point, zPoint3d32f normal, CameraProjection& found) const {
        found.facing = dot(axisZ(pose), toDouble(normal));
        if (!(z32f(found.facing) > 0.1f)) return false;
        const auto [gridX, gridY, depth] = idealPlace(point);
        found.depth = depth;
        if (!(depth > 0)) return false;
        if (!(gridX >= 0 && gridX < z64f(grid.columns - 1) && gridY >= 0 && gridY < z64f(grid.rows - 1)))
            return false;
        found.column = z64s(gridX);
        found.row = z64s(gridY);
        const z64f right = gridX - z64f(found.column), down = gridY - z64f(found.row);
        const CameraCorrection* node = grid.nodes.data() + found.row * grid.columns + found.column;
        const auto at = [&](z32f CameraCorrection::*part) {
            const auto along = [&](const CameraCorrection* n) {
                return n[0].*part + (n[1].*part - n[0].*part) * right;
            };
            const z64f upper = along(node);
            return upper + (along(node + grid.columns) - upper) * down;
        };
        const z64f scaleX = optics.constant / (depth * optics.pixelX), // pixels per mm
            scaleY = optics.constant / (depth * optics.pixelY);
        found.u =
            gridX * grid.step + at(&CameraCorrection::distortionX) - at(&CameraCorrection::centreX) * scaleX;
        found.v =
            gridY * grid.step + at(&CameraCorrection::distortionY) - at(&CameraCorrection::centreY) * scaleY;
        return true;
    }
};
