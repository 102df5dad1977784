// The modes of the map filters. A mode names the item type of a map and the channel of it that is filtered;
// the other channels stay as they are.
#pragma once

#include "Platform/Class.h"
#include "Platform/Numbers.h"

enum class ChannelType : z8u { Float32, Int32, Int16, Int8, Uint8 };

struct MapChannel {
    ChannelType type;
    z8u step;  // channels of an item
    z8u index; // the filtered one
};

constexpr MapChannel mapChannels[] = {
    {ChannelType::Float32, 1, 0}, // 0: z32f, for the median filter alone like all floats
    {ChannelType::Float32, 2, 0}, // 1: zPoint32f, x
    {ChannelType::Float32, 2, 1}, // 2: y
    {ChannelType::Float32, 3, 0}, // 3: zPoint3d32f, x
    {ChannelType::Float32, 3, 1}, // 4: y
    {ChannelType::Float32, 3, 2}, // 5: z
    {ChannelType::Int32, 1, 0},   // 6: z32s
    {ChannelType::Int32, 2, 0},   // 7: zPoint32s, x
    {ChannelType::Int32, 2, 1},   // 8: y
    {ChannelType::Int32, 3, 0},   // 9: zPoint3d32s, x
    {ChannelType::Int32, 3, 1},   // 10: y
    {ChannelType::Int32, 3, 2},   // 11: z
    {ChannelType::Int16, 1, 0},   // 12: z16s
    {ChannelType::Int16, 2, 0},   // 13: zPoint16s, x
    {ChannelType::Int16, 2, 1},   // 14: y
    {ChannelType::Int16, 3, 0},   // 15: zPoint3d16s, x
    {ChannelType::Int16, 3, 1},   // 16: y
    {ChannelType::Int16, 3, 2},   // 17: z
    {ChannelType::Int8, 1, 0},    // 18: z8s
    {ChannelType::Uint8, 1, 0},   // 19: z8u
};
constexpr z32s heightMode = 6;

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
        const z64f steps = pixel / 0.0001;
        return toInt32(steps > 0 ? steps + 0.5 : steps - 0.5);
    }
    return z32s(pixel);
}
template <class T> T pixelOf(z32s value) {
    if constexpr (std::is_floating_point_v<T>) return T(value * 0.0001);
    if constexpr (std::is_same_v<T, z8s>) return T(value < -127 ? -127 : value);
    return T(value);
}

// Calls work(channel) with the type of the mode's channel. A mode outside the table is a success without a
// call.
template <class Work> zResult onChannel(const zArray2* map, z32s mode, Work&& work) {
    if (mode < 0 || mode >= z32s(std::size(mapChannels))) return 1;
    const MapChannel& channel = mapChannels[mode];
    const auto call = [&]<class T>(T* data) -> zResult {
        if (zArray_ItemSize(map) != z64s(sizeof(T)) * channel.step) return zFailure_BadArgument;
        return work(Channel<T>{data + channel.index, channel.step, zArray_Length(map, 1) * channel.step});
    };
    void* data = zArray_Data(map);
    switch (channel.type) {
    case ChannelType::Float32:
        return call(static_cast<z32f*>(data));
    case ChannelType::Int32:
        return call(static_cast<z32s*>(data));
    case ChannelType::Int16:
        return call(static_cast<z16s*>(data));
    case ChannelType::Int8:
        return call(static_cast<z8s*>(data));
    case ChannelType::Uint8:
        return call(static_cast<z8u*>(data));
    }
    return 1;
}
