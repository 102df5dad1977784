// What a camera is like, from pictures of a checker board or from points in space.
//
// Places on the sensor are in mm from the middle of the picture, x to the right and y down. In the camera's
// frame z leads away from it. A point (x, y, z) appears where
//
//     u = C x / z + cu(u, v)        v = C y / z + cv(u, v)
//
// The lens' correction c is that of the place where the point is seen, so no search is needed to get from
// there to its direction.
#pragma once

#include "Utilities/Fits/PoseFit.h"

// The twelve numbers of a calibration are these eight and a pose.
struct CameraLens {
    z64f constant = 0;           // C, mm
    z64f x0 = 0, y0 = 0;         // where its axis meets the sensor
    z64f a1 = 0, a2 = 0, a3 = 0; // what it adds along the radius: per mm^2, ^4, ^6
    z64f b1 = 0, b2 = 0;         // and when its parts aren't centred: per mm
    // 1: b1 adds 3 x^2 + y^2 to x, as lenses do. 0: x^2 alone, as stored calibrations of sensors mean it.
    z64f whole = 0;

    zPoint64f correctionAt(z64f u, z64f v) const {
        const z64f x = u - x0, y = v - y0, square = x * x + y * y;
        const z64f radial = (a1 + (a2 + a3 * square) * square) * square;
        return {radial * x + b1 * (x * x + whole * (x * x + square)) + 2 * b2 * x * y + x0,
                radial * y + b2 * (y * y + whole * (y * y + square)) + 2 * b1 * x * y + y0};
    }
};

// The cameras of sensors have heights upwards, as the factory's frame: mirrored, they look down their z axis.
inline RvoTransform3D lookingDown(RvoTransform3D camera) {
    camera.r20 = -camera.r20, camera.r21 = -camera.r21, camera.r22 = -camera.r22, camera.tz = -camera.tz;
    return camera;
}
// False when a fit has run off.
inline bool isCamera(const CameraLens& found, z64f startConstant) {
    constexpr z64f mostChange = 10;
    const z64f change = std::abs(found.constant / startConstant);
    return change > 1 / mostChange && change < mostChange;
}

// A lens among the unknowns of a PoseFit. Its terms count by what they do at the corner of the picture, so
// that all unknowns are of a size.
class LensUnknowns {
public:
    Unknowns own;

    LensUnknowns(PoseFit& fit, const CameraLens& start, z64f corner); // its distance from the middle, mm
    // What points don't tell stays at what lenses are usually like. `width` is that of the picture.
    void expectUsual(PoseFit& fit, z64f width) const;
    CameraLens lensAt(const z64f* values) const;
    // For PoseFit::run: the misses of a point that was seen at `onBoard`, in mm on the sensor.
    z32s missOf(const z64f* values, const BodyPoint& point, zPoint3d64f place, Miss* misses) const;

private:
    z64f corner_, whole_;
};

struct BoardPicture {
    std::span<BodyPoint> corners; // `place` on the board, `onBoard` on the sensor
    z64f height = 0; // how far an axis has brought the board towards the camera, along its normal

    // The results.
    RvoTransform3D pose = unitTransform; // from the board to the camera
    z64f deviation = 0;                  // mm on the sensor
    bool isForeign = false;              // it shows another board, and doesn't count
    bool isSpare = false;                // enough others tell the lens

    bool counts() const { return !isForeign && !isSpare; } // for the lens

    // Where the board's plane meets the camera's axis.
    z64f planeDistance() const { return dot(axisZ(pose), originOf(pose)) / pose.r22; }
};

enum class CameraProblem {
    None,
    BadStart, // the pictures don't tell the constant, or contradict each other
    OnePlane, // these three when the boards are a known way apart
    NearPlanes,
    TiltedPlanes,
};

// The pictures' size and what is known of the camera go in. What boards don't tell stays at what cameras are
// usually like.
struct CameraFit {
    z64f pixel = 0, width = 0, height = 0; // of a pixel and of the picture, mm
    z64f focalLength = 0;                  // 0 when it isn't known
    z64f travel = 0; // from the nearest board to the farthest, along their normal; 0: they lie anywhere
    // An axis moves the board towards the camera, along its normal, to the pictures' heights. The nearest one
    // gets the largest, whatever the order of the pictures.
    bool isOneBoard = false;

    // The results.
    CameraLens lens;
    z64f deviation = 0;   // of the corners in u and v, mm
    z64f uncertainty = 0; // of the constant, mm
    CameraProblem problem = CameraProblem::None;

    // 0 when there is a problem.
    zResult run(RvoJobQueue* queue, std::span<BoardPicture> pictures);

private:
    struct Start {
        z64f constant = 0, spread = 0;
    };
    zResult findStart(std::span<BoardPicture> pictures, Start& start);
    zResult fitPictures(RvoJobQueue* queue, std::span<BoardPicture> pictures, const Start& start);
    void thinOut(std::span<BoardPicture> pictures) const;
    zResult placeOthers(RvoJobQueue* queue, std::span<BoardPicture> pictures) const;
    zResult findPose(RvoJobQueue* queue, BoardPicture& picture) const;
    zResult dropForeign(RvoJobQueue* queue, std::span<BoardPicture> pictures, const Start& start);
    zResult refuse(CameraProblem found) {
        problem = found;
        return 0;
    }
};
