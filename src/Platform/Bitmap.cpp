// BMP files. Their rows lie from bottom to top, unless the height is negative, and fill whole 32-bit words.
#include "Platform/ImageFile.h"

#include "Platform/Class.h"

#include <algorithm>
#include <array>

namespace {

struct __attribute__((packed)) Header {
    z8u magic[2] = {'B', 'M'};
    z32u fileSize = 0;
    z32u reserved = 0;
    z32u pixelOffset = sizeof(Header);
    z32u infoSize = 40; // from here on; later versions of the format have more
    z32s width = 0;
    z32s height = 0;
    z16u planes = 1;
    z16u bits = 0; // of a pixel
    z32u compression = 0;
    z32u pixelsSize = 0;
    z32s pixelsPerMeter[2] = {};
    z32u colours = 0; // in the palette; 0 means all
    z32u importantColours = 0;
};
static_assert(sizeof(Header) == 54);

enum Compression : z32u { plain = 0, bitFields = 3, alphaBitFields = 6 };
constexpr z64s infoOffset = offsetof(Header, infoSize);
constexpr z64s masksOffset = sizeof(Header); // with bit fields

using Masks = std::array<z32u, 4>; // red, green, blue, alpha
constexpr Masks bytesOfPixel = {0xFF0000, 0xFF00, 0xFF, 0xFF000000};
constexpr Masks fiveBitsEach = {0x7C00, 0x3E0, 0x1F, 0};

constexpr z64s strideOf(z64s width, z64s bits) { return (width * bits + 31) / 32 * 4; }

struct Bitmap {
    z64s width;
    z64s height;
    z64s bits;
    z64s stride;
    const z8u* topRow;
    z64s nextRow; // bytes from one row to the one below
    zRgb palette[256];
    bool grey;
    Masks masks;
};

zResult readMasks(ByteReader file, const Header& header, Masks& masks) {
    masks = header.bits == 16 ? fiveBitsEach : bytesOfPixel;
    if (header.compression == plain) return 1;
    if (!file.take(masksOffset)) return zFailure_BadFormat;
    for (z32u& mask : masks) mask = 0;
    for (int i = 0; i < 3; ++i) TRY(file.read(&masks[i]));
    const bool hasAlpha = header.compression == alphaBitFields || header.infoSize >= 56;
    return hasAlpha ? file.read(&masks[3]) : 1;
}

zResult readPalette(ByteReader file, const Header& header, Bitmap& bitmap) {
    const z32u all = 1u << header.bits;
    const z32u count = header.colours ? std::min(header.colours, all) : all;
    if (!file.take(infoOffset + header.infoSize)) return zFailure_BadFormat;
    bitmap.grey = true;
    for (z32u i = 0; i < count; ++i) {
        zRgb& colour = bitmap.palette[i];
        TRY(file.read(&colour));
        colour.unused = 0;
        if (colour.blue != colour.green || colour.green != colour.red) bitmap.grey = false;
    }
    return 1;
}

bool isSupported(const Header& header) {
    if (header.magic[0] != 'B' || header.magic[1] != 'M' || header.infoSize < 40) return false;
    switch (header.bits) {
    case 1:
    case 4:
    case 8:
    case 24:
        return header.compression == plain;
    case 16:
    case 32:
        return header.compression == plain || header.compression == bitFields ||
               header.compression == alphaBitFields;
    default:
        return false;
    }
}

zResult findRows(ByteReader file, const Header& header, Bitmap& bitmap) {
    const bool fromTop = header.height < 0;
    bitmap.bits = header.bits;
    bitmap.width = header.width;
    bitmap.height = fromTop ? -z64s(header.height) : header.height;
    if (bitmap.width <= 0 || bitmap.height == 0) return zFailure_BadFormat;
    bitmap.stride = strideOf(bitmap.width, bitmap.bits);
    const z8u* rows = file.take(header.pixelOffset) ? file.take(0) : nullptr;
    if (!rows || file.left() / bitmap.stride < bitmap.height) return zFailure_BadFormat;
    bitmap.topRow = fromTop ? rows : rows + (bitmap.height - 1) * bitmap.stride;
    bitmap.nextRow = fromTop ? bitmap.stride : -bitmap.stride;
    return 1;
}

zResult parse(const ByteReader& file, Bitmap& bitmap) {
    Header header;
    TRY(ByteReader(file).read(&header));
    if (!isSupported(header)) return zFailure_BadFormat;
    TRY(findRows(file, header, bitmap));
    return header.bits <= 8 ? readPalette(file, header, bitmap) : readMasks(file, header, bitmap.masks);
}

// The field of a pixel under a mask, stretched to 0 to 255.
z8u field(z32u pixel, z32u mask) {
    if (mask == 0) return 0;
    const int shift = std::countr_zero(mask);
    return z8u(z64u((pixel & mask) >> shift) * 255 / (mask >> shift));
}

zRgb colourOf(z32u pixel, const Masks& masks) {
    return {field(pixel, masks[2]), field(pixel, masks[1]), field(pixel, masks[0]), field(pixel, masks[3])};
}

const zRgb& paletteColour(const Bitmap& bitmap, const z8u* row, z64s x) {
    const z64s bit = x * bitmap.bits;
    const z32u index = row[bit / 8] >> (8 - bitmap.bits - bit % 8);
    return bitmap.palette[index & ((1u << bitmap.bits) - 1)];
}

void readColours(const Bitmap& bitmap, const z8u* row, zRgb* colours) {
    const z64s width = bitmap.width;
    if (bitmap.bits <= 8) {
        for (z64s x = 0; x < width; ++x) colours[x] = paletteColour(bitmap, row, x);
    } else if (bitmap.bits == 24) {
        for (z64s x = 0; x < width; ++x) colours[x] = {row[3 * x], row[3 * x + 1], row[3 * x + 2], 0};
    } else if (bitmap.bits == 32 && bitmap.masks == bytesOfPixel) {
        std::memcpy(colours, row, z64u(width) * sizeof(zRgb));
    } else {
        const z64s pixelSize = bitmap.bits / 8;
        for (z64s x = 0; x < width; ++x) {
            z32u pixel = 0;
            std::memcpy(&pixel, row + x * pixelSize, z64u(pixelSize));
            colours[x] = colourOf(pixel, bitmap.masks);
        }
    }
}

void readGreys(const Bitmap& bitmap, const z8u* row, z8u* greys) {
    for (z64s x = 0; x < bitmap.width; ++x) greys[x] = paletteColour(bitmap, row, x).green;
}

zResult writeGreyPalette(zFile* file) {
    zRgb palette[256];
    for (int i = 0; i < 256; ++i) palette[i] = {z8u(i), z8u(i), z8u(i), 0};
    return zStream_Write(file, palette, sizeof palette);
}

}

zResult readBitmap(zImage** image, const Buffer<z8u>& file, zAlloc* allocator) {
    Bitmap bitmap = {};
    TRY(parse(ByteReader(file.data(), file.size()), bitmap));
    zType* pixelType = bitmap.grey ? typeOf<z8u>() : typeOf<zRgb>();
    Owned<zImage> made;
    TRY(zImage_Construct(made.out(), pixelType, bitmap.width, bitmap.height, allocator));
    for (z64s y = 0; y < bitmap.height; ++y) {
        const z8u* row = bitmap.topRow + y * bitmap.nextRow;
        void* pixels = zImage_Row(made, y);
        if (bitmap.grey)
            readGreys(bitmap, row, static_cast<z8u*>(pixels));
        else
            readColours(bitmap, row, static_cast<zRgb*>(pixels));
    }
    *image = made.release();
    return 1;
}

zResult writeBitmap(const zImage* image, zFile* file) {
    const z64s width = zImage_Width(image), height = zImage_Height(image);
    const z64s rowSize = width * zImage_PixelSize(image);
    const bool grey = zImage_PixelSize(image) == 1;
    Header header;
    header.bits = grey ? 8 : 32;
    if (grey) header.pixelOffset += 256 * sizeof(zRgb);
    const z64s stride = strideOf(width, header.bits);
    if (height > (0xFFFFFFFFll - header.pixelOffset) / stride) return zFailure_BadArgument;
    header.width = z32s(width);
    header.height = z32s(height);
    header.pixelsSize = z32u(stride * height);
    header.fileSize = header.pixelOffset + header.pixelsSize;

    TRY(zStream_Write(file, &header, sizeof header));
    if (grey) TRY(writeGreyPalette(file));
    for (z64s y = height - 1; y >= 0; --y) {
        TRY(zStream_Write(file, zImage_Row(image, y), z64u(rowSize)));
        TRY(zStream_Write(file, "\0\0\0", z64u(stride - rowSize)));
    }
    return 1;
}
