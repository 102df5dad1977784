#pragma once

#include "Platform/zBase.h"

// Of a pixel in 16-bit maps and profiles without data; also both coordinates of a raw point that is missing.
inline constexpr z16s noHeight = -32768;
