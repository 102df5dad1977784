// The modes of the map filters. A mode names the item type of a map and the channel of it that is filtered;
// the other channels stay as they are.
#pragma once

#include "Utilities/Maps/ArrayComponent.h"

// A mode is a code of RvoArrayValue.h for a single component.
constexpr z32s heightMode = RvoArrayValueCode_32s;

// One channel of a map. Pixels lie `step` values apart, rows `rowStep`.
template <class T> struct Channel {
    T* first;
    z64s step, rowStep;

    T* row(z64s y) const { return first + y * rowStep; }
    Channel from(z64s y, z64s x) const { return {row(y) + x * step, step, rowStep}; }
};

// Filters work on whole numbers. Floats count in steps of 0.0001, and 8-bit maps with a sign never get -128.
template <class T> z32s valueOf(T pixel) {
    if constexpr (std::is_floating_point_v<T>) {
        return roundInt32(pixel / 0.0001);
    }
    return z32s(pixel);
}
template <class T> T pixelOf(z32s value) {
    if constexpr (std::is_floating_point_v<T>) return T(value * 0.0001);
    if constexpr (std::is_same_v<T, z8s>) return T(value < -127 ? -127 : value);
    return T(value);
}

// The values of a row, and back. Those of maps with one channel lie side by side.
template <class T> void readRow(const Channel<T>& channel, z64s y, z64s count, z32s* values) {
    const T* const pixels = channel.row(y);
    if (channel.step == 1)
        for (z64s x = 0; x < count; ++x) values[x] = valueOf(pixels[x]);
    else
        for (z64s x = 0; x < count; ++x) values[x] = valueOf(pixels[x * channel.step]);
}
// Says whether anything changes.
template <class T> bool writeRow(const Channel<T>& channel, z64s y, z64s count, const z32s* values) {
    T* const pixels = channel.row(y);
    const auto write = [&](z64s step) {
        z32s changes = 0;
        for (z64s x = 0; x < count; ++x) {
            const T value = pixelOf<T>(values[x]);
            changes |= pixels[x * step] != value;
            pixels[x * step] = value;
        }
        return changes != 0;
    };
    return channel.step == 1 ? write(1) : write(channel.step);
}

// Calls work(channel) with the type of the mode's channel. A mode for whole points, or none at all, is a
// success without a call.
template <class Work> zResult onChannel(const zArray2* map, z32s mode, Work&& work) {
    if (mode > RvoArrayValueCode_8u) return 1;
    return onComponents(map, mode, [&]<class T>(T* data, const ArrayComponent& component) -> zResult {
        if constexpr (std::is_same_v<T, z64f>)
            return 1; // whole points only
        else
            return work(
                Channel<T>{data + component.index, component.step, zArray_Length(map, 1) * component.step});
    });
}
