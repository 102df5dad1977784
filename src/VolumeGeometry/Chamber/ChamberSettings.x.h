// What the volume of a combustion chamber is measured by.
#pragma once

#include "Platform/Class.h"
#include "VolumeGeometry/Chamber/ChamberSettings.h"

#include <algorithm>
#include <limits>

// A valve seat or the hole of a spark plug, in the frame of the levelled chamber. Its axis leans from z by
// the slope angle toward the polar angle, counted from x to y. Lengths in mm.
struct ChamberHole {
    zPoint3d64f Center = {};
    z64f RingPhaseThick = 0; // width of the seat's ring
    z64f PolarAngle = 0, SlopeAngle = 0;
    z64f Diameter = 0;
    z64f ZRange = 0;        // how far above and below the centre the seat may lie
    z32s SoftCoverMode = 0; // 0: the hole isn't closed
};
constexpr z32u mostHoles = 8;

struct ChamberSettings {
#define SETTING(Type, Name, key, ...) Type Name = {__VA_ARGS__};
#define REPORT SETTING
#define HOLES(Count, Records, ...)                                                                           \
    z32u Count = 0;                                                                                          \
    ChamberHole Records[mostHoles];
#include "VolumeGeometry/Chamber/ChamberSettings.fields.h"
};

// What getters give for holes that aren't there.
template <class T> constexpr T noSetting() {
    constexpr z64f lowest = std::numeric_limits<z64f>::lowest();
    if constexpr (std::is_integral_v<T>)
        return 0;
    else if constexpr (std::is_same_v<T, z64f>)
        return lowest;
    else
        return {lowest, lowest, lowest};
}

// ---- accessors, for classes whose settings are `object->settings`

#define DEFINE_SETTING(Class, Type, Name, field)                                                             \
    Type Class##_##Name(Class* object) {                                                                     \
        CHECK(object);                                                                                       \
        return object->field;                                                                                \
    }                                                                                                        \
    zResult Class##_Set##Name(Class* object, Type value) {                                                   \
        CHECK(object);                                                                                       \
        object->field = value;                                                                               \
        return 1;                                                                                            \
    }
#define DEFINE_HOLE_COUNT(Class, Name)                                                                       \
    z32u Class##_##Name(Class* object) {                                                                     \
        CHECK(object);                                                                                       \
        return object->settings.Name;                                                                        \
    }                                                                                                        \
    zResult Class##_Set##Name(Class* object, z32u value) {                                                   \
        CHECK(object);                                                                                       \
        object->settings.Name = std::min(value, mostHoles);                                                  \
        return 1;                                                                                            \
    }
// `found` is the expression for the getter's record, or null, by `index` and `count`.
#define DEFINE_HOLE_SETTING(Class, Type, Name, part, Count, Records, found)                                  \
    Type Class##_##Name(Class* object, z32u index) {                                                         \
        CHECK(object);                                                                                       \
        const ChamberHole* const holes = object->settings.Records;                                           \
        const ChamberHole* const hole = found(holes, index, object->settings.Count);                         \
        return hole ? Type(hole->part) : noSetting<Type>();                                                  \
    }                                                                                                        \
    zResult Class##_Set##Name(Class* object, Type value, z32u index) {                                       \
        CHECK(object);                                                                                       \
        if (index >= object->settings.Count) return 0;                                                       \
        object->settings.Records[index].part = value;                                                        \
        return 1;                                                                                            \
    }
