#include "Calibration/System/RvoXyzrTransform.h"

#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/Geometry/PackedPoint.h"

#include <algorithm>
#include <limits>

namespace {

constexpr z32s mostSensors = 8;

struct LinearAxis {
    zPoint3d64f direction = {};
    z64f zero = 0;
    bool isUsed = false;

    void set(const z64f* angles, z64f newZero) {
        const z64f polar = angles[0] * radiansPerDegree, azimuth = angles[1] * radiansPerDegree;
        direction = {std::sin(polar) * std::cos(azimuth), std::sin(polar) * std::sin(azimuth),
                     std::cos(polar)};
        zero = newZero;
        isUsed = true;
    }
    zPoint3d64f wayTo(z64f position) const { return isUsed ? (position - zero) * direction : zPoint3d64f{}; }
};

}

struct RvoXyzrTransform : zObject {
    RvoTransform3D mountings[mostSensors] = {unitTransform, unitTransform, unitTransform, unitTransform,
                                             unitTransform, unitTransform, unitTransform, unitTransform};
    LinearAxis x, y, z;
    z64f zeroR = 0;
    bool isTurned = false;
    zPoint3d64f inputOffset = {}, inputScale = {1, 1, 1};
    zPoint3d64f outputOffset = {}, outputScale = {1, 1, 1}; // of the last profile
};
DEFINE_CLASS(RvoXyzrTransform)

zResult RvoXyzrTransform_Construct(RvoXyzrTransform** transform, zAlloc* allocator) {
    return construct(transform, allocator);
}

// ---- settings

zResult RvoXyzrTransform_SetSensorParams(RvoXyzrTransform* transform, const zPoint3d64f* translation,
                                         const z64f* angles, z32s sensor) {
    CHECK(transform);
    if (!translation || !angles || sensor < 0 || sensor >= mostSensors) return zFailure_BadArgument;
    const z64f a = angles[0] * radiansPerDegree, b = angles[1] * radiansPerDegree;
    transform->mountings[sensor] =
        transformOf({std::cos(b), 0, -std::sin(b)}, {0, 1, 0},
                    {std::sin(b) * std::cos(a), std::sin(a), std::cos(b) * std::cos(a)}, *translation);
    return 1;
}

#define DEFINE_AXIS(Name, axis)                                                                              \
    zResult RvoXyzrTransform_SetAxis##Name##_Params(RvoXyzrTransform* transform, const z64f* angles,         \
                                                    z64f zero) {                                             \
        CHECK(transform);                                                                                    \
        if (!angles) return zFailure_BadArgument;                                                            \
        transform->axis.set(angles, zero);                                                                   \
        return 1;                                                                                            \
    }
DEFINE_AXIS(X, x)
DEFINE_AXIS(Y, y)
DEFINE_AXIS(Z, z)

zResult RvoXyzrTransform_SetAxisR_Params(RvoXyzrTransform* transform, z64f zero) {
    CHECK(transform);
    transform->zeroR = zero;
    transform->isTurned = true;
    return 1;
}

#define DEFINE_GRID(Name, input, output)                                                                     \
    zResult RvoXyzrTransform_Set##Name(RvoXyzrTransform* transform, zPoint3d64f value) {                     \
        CHECK(transform);                                                                                    \
        transform->input = value;                                                                            \
        return 1;                                                                                            \
    }                                                                                                        \
    zPoint3d64f RvoXyzrTransform_##Name(RvoXyzrTransform* transform) {                                       \
        CHECK(transform);                                                                                    \
        return transform->output;                                                                            \
    }
DEFINE_GRID(Offset, inputOffset, outputOffset)
DEFINE_GRID(Scale, inputScale, outputScale)

// ---- transforms

RvoTransform3D RvoXyzrTransform_TransformMatrix(RvoXyzrTransform* transform, z64f x, z64f y, z64f z, z64f r,
                                                z32s sensor) {
    CHECK(transform);
    if (sensor < 0 || sensor >= mostSensors) return unitTransform;
    RvoTransform3D pose = transform->mountings[sensor];
    const zPoint3d64f way = transform->x.wayTo(x) + transform->y.wayTo(y) + transform->z.wayTo(z);
    pose.tx += way.x, pose.ty += way.y, pose.tz += way.z;
    return transform->isTurned ? aboutZ((transform->zeroR - r) * radiansPerDegree) * pose : pose;
}

namespace {

template <class Point> bool isMissing(const Point& point) {
    constexpr auto missing = std::numeric_limits<decltype(point.x)>::lowest();
    return point.x == missing || point.y == missing || point.z == missing;
}

template <class Point> struct Profile {
    Items<Point> points;
    RvoTransform3D pose;

    // change(point, place) for each that isn't missing.
    template <class Change> void forEach(Change&& change) const {
        for (Point& point : points)
            if (!isMissing(point)) change(point, pointToOuter(pose, {z64f(point.x), 0, z64f(point.z)}));
    }
};

template <class Point> void moveAll(RvoXyzrTransform* transform, const Profile<Point>& profile) {
    using Number = decltype(Point::x);
    profile.forEach([](Point& point, zPoint3d64f place) {
        point = {Number(place.x), Number(place.y), Number(place.z)};
    });
    transform->outputOffset = {};
    transform->outputScale = {1, 1, 1};
}

void moveAll(RvoXyzrTransform* transform, const Profile<zPoint3d32s>& profile) {
    const zPoint3d64f input = transform->inputScale, scale = {input.x, std::max(input.y, input.x), input.z};
    transform->outputOffset = {};
    transform->outputScale = scale;
    profile.forEach([&](zPoint3d32s& point, zPoint3d64f place) {
        point = {roundInt32(place.x / scale.x), roundInt32(place.y / scale.y), roundInt32(place.z / scale.z)};
    });
}

void moveAll(RvoXyzrTransform* transform, const Profile<zPoint3d16s>& profile) {
    constexpr z64f steps = 64000; // of the 65536 that 16 bits hold, with room for rounding
    zPoint3d64f low = {32767, 32767, 32767}, high = {-32768, -32768, -32768};
    profile.forEach([&](const zPoint3d16s&, zPoint3d64f place) {
        low = {std::min(low.x, place.x), std::min(low.y, place.y), std::min(low.z, place.z)};
        high = {std::max(high.x, place.x), std::max(high.y, place.y), std::max(high.z, place.z)};
    });
    const zPoint3d64f middle = 0.5 * (low + high), size = high - low;
    zPoint3d64f& scale = transform->outputScale;
    scale.x = std::max(transform->inputScale.x, size.x / steps);
    scale.y = std::max(scale.x, size.y / steps);
    scale.z = std::max(scale.z, size.z / steps); // no finer than that of the last profile
    transform->outputOffset = middle;
    profile.forEach([&](zPoint3d16s& point, zPoint3d64f place) { point = packPoint(place - middle, scale); });
}

template <class Point>
bool moveIf(RvoXyzrTransform* transform, const zArray1* profile, const RvoTransform3D& pose) {
    if (zArray_ItemType(profile) != typeOf<Point>()) return false;
    moveAll(transform, Profile<Point>{itemsOf<Point>(profile), pose});
    return true;
}

}

zResult RvoXyzrTransform_TransformProfile(RvoXyzrTransform* transform, zArray1* profile, z64f x, z64f y,
                                          z64f z, z64f r, z32s sensor) {
    CHECK(transform);
    if (!profile || sensor < 0 || sensor >= mostSensors) return 0;
    const RvoTransform3D pose = RvoXyzrTransform_TransformMatrix(transform, x, y, z, r, sensor);
    return moveIf<zPoint3d64f>(transform, profile, pose) || moveIf<zPoint3d32f>(transform, profile, pose) ||
           moveIf<zPoint3d32s>(transform, profile, pose) || moveIf<zPoint3d16s>(transform, profile, pose);
}
