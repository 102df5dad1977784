// The modes of the map filters. A mode names the item type of a map and the channel of it that is filtered;
// the other channels stay as they are.
#pragma once

#include "Platform/Class.h"

enum class ChannelType : z8u { None, Float32, Int32, Int16, Int8, Uint8 };

struct MapChannel {
    ChannelType type = ChannelType::None;
    z8u step = 0;  // channels of an item
    z8u index = 0; // the filtered one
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
