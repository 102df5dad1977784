// Images: rows from top to bottom, pixels of any item type. Colour pixels hold blue, green, red.
#pragma once

#include "Platform/Declare.h"

struct zImage;
SXL_API zType* xxzImage_type;
SXL_BASIC_TYPE(zImage);

enum zPixelFormat : z32s {
    zPixelFormat_None = 0,
    zPixelFormat_Grey8 = 1,
    zPixelFormat_Mosaic8 = 2,
    zPixelFormat_Bgrx = 3,
    zPixelFormat_Grey16 = 5,
    zPixelFormat_Bgr = 6,
    zPixelFormat_Rgb = 7,
    zPixelFormat_Rgbx = 8
};
enum zColourFilter : z32s {
    zColourFilter_None = 0,
    zColourFilter_Bggr = 1,
    zColourFilter_Gbrg = 2,
    zColourFilter_Rggb = 3,
    zColourFilter_Grbg = 4
};

// Zeroed pixels, rows without padding. The pixel format is Grey8 for z8u and Bgrx for zRgb and zArgb.
SXL_API zResult zImage_Construct(zImage** image, zType* pixelType, z64s width, z64s height,
                                 zAlloc* allocator);
// An image of the caller's memory, which stays the caller's. Rows lie `rowSize` bytes apart.
SXL_API zResult zImage_Wrap(zImage** image, zType* pixelType, z64s width, z64s height, z64s rowSize,
                            void* pixels, zAlloc* allocator);
SXL_API zResult zImage_Zero(zImage* image);
// The target takes everything from the source and has memory of its own afterwards; its data may move.
SXL_API zResult xzImage_Assign(zImage* target, const zImage* source);

// BMP and PNG files, known by their content. Grey images come as z8u, all others as zRgb.
SXL_API zResult zImage_Import(zImage** image, const char* path, zAlloc* allocator);
// A PNG file for the extension "png", else a BMP file. Pixels are z8u, zRgb or zArgb; alpha isn't written.
SXL_API zResult zImage_Export(const zImage* image, const char* path);

SXL_API z64s zImage_Width(const zImage* image);
SXL_API z64s zImage_Height(const zImage* image);
SXL_API zType* zImage_PixelType(const zImage* image);
SXL_API z64s zImage_PixelSize(const zImage* image); // bytes
SXL_API z64s zImage_RowSize(const zImage* image);   // bytes from one row to the next
SXL_API z64s zImage_DataSize(const zImage* image);  // bytes of all rows
SXL_API void* zImage_Data(const zImage* image);
SXL_API void* zImage_Row(const zImage* image, z64s y);           // null outside the image
SXL_API void* zImage_Pixel(const zImage* image, z64s x, z64s y); // null outside the image

// These are notes for readers: setting them changes no pixel.
SXL_API z32s zImage_PixelFormat(const zImage* image);
SXL_API zResult zImage_SetPixelFormat(zImage* image, z32s pixelFormat);
SXL_API z32s zImage_ColourFilter(const zImage* image);
SXL_API zResult zImage_SetColourFilter(zImage* image, z32s colourFilter);
