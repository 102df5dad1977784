// Poses in the files that one run of a calibration leaves for the next.
#pragma once

#include "Utilities/Files/TreeRecords.h"
#include "Utilities/Geometry/RvoGeomTransform.h"

// Whether it turns and moves, and does nothing else.
inline bool isRigid(const RvoTransform3D& pose) {
    constexpr z64f exactly = 1e-6; // of unit vectors
    const zPoint3d64f x = axisX(pose), y = axisY(pose), z = axisZ(pose);
    const zPoint3d64f off = cross(x, y) - z;
    return std::abs(dot(x, x) - 1) < exactly && std::abs(dot(y, y) - 1) < exactly &&
           std::abs(dot(x, y)) < exactly && lengthOf(off) < exactly &&
           std::isfinite(lengthOf(originOf(pose)));
}

template <class Tree, z64u count>
void describeNumbers(Tree& tree, const char* part, const char* kind, const char* const (&names)[count],
                     z64f* number) {
    for (const char* name : names) {
        zText64 key;
        zStrPrintf(key, sizeof key, "%s\\%s\\%s", part, kind, name);
        tree.value(key, *number++);
    }
}

template <class Tree> void describeTransform(Tree& tree, const char* part, RvoTransform3D& transform) {
    constexpr const char* names[] = {"xx", "xy", "xz", "xt", "yx", "yy", "yz", "yt", "zx", "zy", "zz", "zt"};
    static_assert(sizeof transform == std::size(names) * sizeof(z64f));
    describeNumbers(tree, part, "Transform", names, &transform.r00);
}

// With a transform and its coordinate.
template <class Tree, class Frame> void describeFrame(Tree& tree, const char* part, Frame& frame) {
    constexpr const char* names[] = {"X", "Y", "Z", "A", "B", "C"};
    describeTransform(tree, part, frame.transform);
    describeNumbers(tree, part, "Coordinate", names, &frame.coordinate.X);
}

// A fit that starts with a distorted pose would end with one, close to the points and wrong elsewhere.
template <class Tree, class Frame> void describePose(Tree& tree, const char* part, Frame& frame) {
    describeFrame(tree, part, frame);
    if constexpr (Tree::reads)
        if (tree.status == 1 && !isRigid(frame.transform)) tree.status = zFailure_BadFormat;
}
