// The pixels of an image as a map.
#pragma once

#include "Platform/Class.h"
#include "Platform/zImage.h"

// Empty for a null image, one whose pixels have another size, and one with padded rows.
template <class T> Map<T> pixelsOf(const zImage* image) {
    if (zImage_PixelSize(image) != z64s(sizeof(T))) return {};
    if (zImage_RowSize(image) != zImage_Width(image) * z64s(sizeof(T))) return {};
    return {static_cast<T*>(zImage_Data(image)), zImage_Height(image), zImage_Width(image)};
}
