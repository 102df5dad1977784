// One component of the items of an array, for loops over whole maps: its type is chosen once, before the
// loop.
#pragma once

#include "Platform/Class.h"
#include "Platform/Numbers.h"
#include "Utilities/Maps/RvoArrayValue.h"

#include <limits>

enum class ComponentType : z8u { Float32, Float64, Int32, Int16, Int8, Uint8 };

struct ArrayComponent {
    ComponentType type;
    z8u step;             // components of an item
    z8s index;            // the one that is meant; -1: none, the item is filled only
    bool isWhole = false; // all of them are filled, and only whole numbers of 16 bits are written
};
// By the codes of RvoArrayValueCode.
constexpr ArrayComponent arrayComponents[] = {
    {ComponentType::Float32, 1, 0},        // 32f
    {ComponentType::Float32, 2, 0},        // Point32f, x
    {ComponentType::Float32, 2, 1},        // y
    {ComponentType::Float32, 3, 0},        // Point3d32f, x
    {ComponentType::Float32, 3, 1},        // y
    {ComponentType::Float32, 3, 2},        // z
    {ComponentType::Int32, 1, 0},          // 32s
    {ComponentType::Int32, 2, 0},          // Point32s, x
    {ComponentType::Int32, 2, 1},          // y
    {ComponentType::Int32, 3, 0},          // Point3d32s, x
    {ComponentType::Int32, 3, 1},          // y
    {ComponentType::Int32, 3, 2},          // z
    {ComponentType::Int16, 1, 0},          // 16s
    {ComponentType::Int16, 2, 0},          // Point16s, x
    {ComponentType::Int16, 2, 1},          // y
    {ComponentType::Int16, 3, 0},          // Point3d16s, x
    {ComponentType::Int16, 3, 1},          // y
    {ComponentType::Int16, 3, 2},          // z
    {ComponentType::Int8, 1, 0},           // 8s
    {ComponentType::Uint8, 1, 0},          // 8u
    {ComponentType::Int16, 3, 2, true},    // whole points: Point3d16s
    {ComponentType::Int32, 3, 2, true},    // Point3d32s
    {ComponentType::Float32, 3, 2, true},  // Point3d32f
    {ComponentType::Float64, 3, 2, true},  // Point3d64f
    {ComponentType::Int16, 2, -1, true},   // Point16s
    {ComponentType::Int32, 2, -1, true},   // Point32s
    {ComponentType::Float32, 2, -1, true}, // Point32f
    {ComponentType::Float64, 2, -1, true}, // Point64f
};

template <class T>
constexpr T missingValue = std::is_same_v<T, z8u> ? T(255) : std::numeric_limits<T>::lowest();

// The values of a component. Number i belongs to item i, counted row by row.
template <class T, bool isWhole> struct ComponentValues {
    T* first;
    z64s step;

    z32f read(z64s item) const { return z32f(first[item * step]); }
    z32f readValid(z64s item) const { // -FLT_MAX for a missing value
        const T value = first[item * step];
        return value == missingValue<T> ? missingValue<z32f> : z32f(value);
    }
    void write(z64s item, z32f value) const {
        T& place = first[item * step];
        if constexpr (isWhole)
            place = T(z16s(toInt32(value)));
        else if constexpr (std::is_floating_point_v<T>)
            place = value;
        else
            place = T(toInt32(value));
    }
};

// Calls work(data, component) with the array's items as a pointer to their components' type. A code outside
// the table is a success without a call.
template <class Work> zResult onComponents(const zArray2* array, z32s code, Work&& work) {
    if (code < 0 || code >= z32s(std::size(arrayComponents))) return 1;
    const ArrayComponent& component = arrayComponents[code];
    void* const items = zArray_Data(array);
    const auto call = [&]<class T>(T* data) -> zResult {
        if (zArray_ItemSize(array) != z64s(sizeof(T)) * component.step) return zFailure_BadArgument;
        return work(data, component);
    };
    switch (component.type) {
    case ComponentType::Float32:
        return call(static_cast<z32f*>(items));
    case ComponentType::Float64:
        return call(static_cast<z64f*>(items));
    case ComponentType::Int32:
        return call(static_cast<z32s*>(items));
    case ComponentType::Int16:
        return call(static_cast<z16s*>(items));
    case ComponentType::Int8:
        return call(static_cast<z8s*>(items));
    case ComponentType::Uint8:
        return call(static_cast<z8u*>(items));
    }
    return 1;
}

// Calls work(values) with the ComponentValues of a code, unless it has none to read.
template <class Work> zResult withComponent(const zArray2* array, z32s code, Work&& work) {
    const bool isKnown = code >= 0 && code < z32s(std::size(arrayComponents));
    if (!isKnown || arrayComponents[code].index < 0) return 1; // whatever the items are
    return onComponents(array, code, [&]<class T>(T* data, const ArrayComponent& component) -> zResult {
        T* const first = data + component.index;
        if (component.isWhole)
            work(ComponentValues<T, true>{first, component.step});
        else
            work(ComponentValues<T, false>{first, component.step});
        return 1;
    });
}
