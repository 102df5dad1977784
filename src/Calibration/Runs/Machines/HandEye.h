// Finds out where a sensor sits on the robot that carries it.
//
// The robot takes the sensor from pose to pose, and a body that lies still is seen from each. So
//
//     robot pose * sensor on the robot * body as the sensor sees it
//
// is the same for all. Between two poses the robot and the body turn by the same angle, about axes that the
// sensor's own turn leads from one to the other. With that known, its place is linear.
#pragma once

#include "Platform/Class.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

struct HandEyePose {
    RvoTransform3D robot, body;  // the flange in the robot's frame; the body in the sensor's
    RvoTransform3D fromOtherEnd; // the body if its ends were mixed up; the same when they can't be
    bool isOut = false;          // result: it doesn't fit the others
    z64f miss = 0;               // result: mm
};

class HandEye {
public:
    static constexpr z64s leastPoses = 3;

    Buffer<HandEyePose> poses;

    // The results, also of a fit that isn't sound.
    RvoTransform3D sensor = unitTransform; // on the flange
    z64s posesOut = 0;
    z64f deviation = 0;          // mm, of the poses' misses
    z64f uncertainty = 0;        // mm, a standard deviation of the sensor's place
    const char* error = nullptr; // why the result is of no use; null when it is sound

    zResult run(); // with `leastPoses` at least

private:
    void matchEnds();
    zResult fit();
    zResult leaveOutWorst();
    void compare();
    const char* findError();

    Buffer<zPoint3d64f> turns_, seenTurns_;
    z64s count_ = 0;      // of the poses that take part
    bool hasAxes_ = true; // they turn about more than one
    z64f looseness_ = 0;  // how much the sensor's place is more uncertain than that of the body
    z64f scatter_ = 0;    // of the places where the body seems to lie, mm
};
