/*
 * Holds a two-dimensional block of pixels, which is either the image's own zeroed array or memory
 * that the caller provided. Constructing and wrapping both go through setLayout, and the accessors
 * compute addresses from the start of the data, the row size and the pixel type. Assignment copies
 * between both kinds but writes only into memory that the target owns. Import picks a reader by
 * the content of the file, export picks a writer by the extension of the path.
 */
#include "Platform/Class.h"
#include "Platform/ImageFile.h"
#include "Platform/Type.x.h"

#include <algorithm>

struct zImage : zObject {
    Owned<zArray2> pixels; // none for the caller's memory
    zType* pixelType = nullptr;
    z64s width = 0;
    z64s height = 0;
    // Bytes from one row to the next. In wrapped memory this may be more than the pixels of a row
    // take.
    z64s rowSize = 0;
    z8u* data = nullptr;
    z32s pixelFormat = zPixelFormat_None;
    z32s colourFilter = zColourFilter_None;
};
static constinit zType zImageRecord = builtInClass<zImage>("zImage");
zType* xxzImage_type = &zImageRecord;

namespace {

// Gives a starting value that zImage_SetPixelFormat can replace. zImage_Export also uses it to
// tell the colour types it can write from the others.
z32s usualFormat(zType* pixelType) {
    if (pixelType == typeOf<z8u>()) return zPixelFormat_Grey8;
    return pixelType == typeOf<zRgb>() || pixelType == typeOf<zArgb>() ? zPixelFormat_Bgrx
                                                                       : zPixelFormat_None;
}

void setLayout(zImage& image, zType* pixelType, z64s width, z64s height, z64s rowSize, void* data) {
    image.pixelType = pixelType;
    image.width = width;
    image.height = height;
    image.rowSize = rowSize;
    image.data = static_cast<z8u*>(data);
}

// Gives the image zeroed memory of its own.
zResult makePixels(zImage& image, zType* pixelType, z64s width, z64s height) {
    Owned<zArray2> pixels;
    // Height comes first, as the rows are the array's first dimension. When this fails, the image
    // keeps its old pixels and layout.
    TRY(zArray2_Construct(pixels.out(), pixelType, height, width, image.allocator));
    setLayout(image, pixelType, width, height, width * zType_Size(pixelType), zArray_Data(pixels));
    // Lets go of the array the image had before, if any. The layout already describes the new one.
    image.pixels = std::move(pixels);
    return 1;
}

// False for wrapped memory even if type and size agree. xzImage_Assign then gives the target
// pixels of its own instead of writing into the caller's memory.
bool fits(const zImage& image, zType* pixelType, z64s width, z64s height) {
    return image.pixels && image.pixelType == pixelType && image.width == width && image.height == height;
}

}

zResult zImage_Construct(zImage** image, zType* pixelType, z64s width, z64s height, zAlloc* allocator) {
    return constructBuiltIn(image, allocator, [&](zImage& made) {
        made.pixelFormat = usualFormat(pixelType);
        return makePixels(made, pixelType, width, height);
    });
}

zResult zImage_Wrap(zImage** image, zType* pixelType, z64s width, z64s height, z64s rowSize, void* pixels,
                    zAlloc* allocator) {
    const z64s pixelSize = pixelType ? zType_Size(pixelType) : 0;
    if (pixelSize <= 0 || width < 0 || height < 0 || !pixels) return zFailure_BadArgument;
    // Dividing avoids the overflow that width * pixelSize could have. A row of 10 bytes holds 10 /
    // 4 = 2 pixels of 4 bytes, so width 3 is refused.
    if (width > rowSize / pixelSize) return zFailure_BadArgument;
    return constructBuiltIn(image, allocator, [&](zImage& made) -> zResult {
        made.pixelFormat = usualFormat(pixelType);
        // The array handle stays empty, which marks the memory as the caller's. It must stay valid
        // as long as the image uses it.
        setLayout(made, pixelType, width, height, rowSize, pixels);
        return 1;
    });
}

zResult zImage_Zero(zImage* image) {
    CHECK(image);
    // Clears whole rows, including what lies between the last pixel and the next row in wrapped
    // memory.
    return zMemSet(image->data, 0, z64u(zImage_DataSize(image)));
}

zResult xzImage_Assign(zImage* target, const zImage* source) {
    CHECK(target, source);
    if (target == source) return 1;
    if (!fits(*target, source->pixelType, source->width, source->height))
        TRY(makePixels(*target, source->pixelType, source->width, source->height));
    target->pixelFormat = source->pixelFormat;
    target->colourFilter = source->colourFilter;
    // The target's rows have no gaps here, so with equal row sizes one copy is enough. Otherwise
    // the copy goes row by row: a z8u source of width 5 with rows of 8 bytes gives 5 bytes of each
    // row to the target.
    if (target->rowSize == source->rowSize)
        return zMemCopy(target->data, source->data, z64u(zImage_DataSize(source)));
    for (z64s y = 0; y < source->height; ++y)
        TRY(zMemCopy(zImage_Row(target, y), zImage_Row(source, y), z64u(target->rowSize)));
    return 1;
}

zResult zImage_Import(zImage** image, const char* path, zAlloc* allocator) {
    if (!image) return zFailure_BadArgument;
    Buffer<z8u> file;
    TRY(loadFile(path, file));
    return isPng(file) ? readPng(image, file, allocator) : readBitmap(image, file, allocator);
}

zResult zImage_Export(const zImage* image, const char* path) {
    CHECK(image);
    const bool grey = image->pixelType == typeOf<z8u>();
    if (!grey && usualFormat(image->pixelType) != zPixelFormat_Bgrx) return zFailure_BadArgument;
    if (image->width == 0 || image->height == 0) return zFailure_BadArgument;
    zText32 extension = "";
    zPath_Extension(extension, sizeof extension, path);
    // Other extensions, or none, lead to a bitmap.
    const bool png = zStrCompareLower(extension, "png") == 0;
    return renewFile(path, [&](const char* newPath) -> zResult {
        Owned<zFile> file;
        TRY(zFile_Construct(file.out(), newPath, zFileMode_Create, nullptr));
        TRY(png ? writePng(image, file) : writeBitmap(image, file));
        return zStream_Flush(file);
    });
}

z64s zImage_Width(const zImage* image) {
    CHECK(image);
    return image->width;
}

z64s zImage_Height(const zImage* image) {
    CHECK(image);
    return image->height;
}

zType* zImage_PixelType(const zImage* image) {
    CHECK(image);
    return image->pixelType;
}

z64s zImage_PixelSize(const zImage* image) {
    CHECK(image);
    return zType_Size(image->pixelType);
}

z64s zImage_RowSize(const zImage* image) {
    CHECK(image);
    return image->rowSize;
}

z64s zImage_DataSize(const zImage* image) {
    CHECK(image);
    return image->rowSize * image->height;
}

void* zImage_Data(const zImage* image) {
    CHECK(image);
    return image->data;
}

void* zImage_Row(const zImage* image, z64s y) {
    CHECK(image);
    // Null for a row outside the image, so callers can test the result instead of y.
    return y >= 0 && y < image->height ? image->data + y * image->rowSize : nullptr;
}

void* zImage_Pixel(const zImage* image, z64s x, z64s y) {
    CHECK(image);
    if (x < 0 || x >= image->width || y < 0 || y >= image->height) return nullptr;
    return image->data + y * image->rowSize + x * zType_Size(image->pixelType);
}

z32s zImage_PixelFormat(const zImage* image) {
    CHECK(image);
    return image->pixelFormat;
}

zResult zImage_SetPixelFormat(zImage* image, z32s pixelFormat) {
    CHECK(image);
    image->pixelFormat = pixelFormat;
    return 1;
}

z32s zImage_ColourFilter(const zImage* image) {
    CHECK(image);
    return image->colourFilter;
}

zResult zImage_SetColourFilter(zImage* image, z32s colourFilter) {
    CHECK(image);
    image->colourFilter = colourFilter;
    return 1;
}
