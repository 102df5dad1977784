#include "Files.h"
#include "Scratch.h"

#include "Platform/Pixels.h"

#include <string>

namespace {

// Three columns, two rows: every direction shows.
constexpr zRgb red{0, 0, 255, 0}, green{0, 255, 0, 0}, blue{255, 0, 0, 0}, white{255, 255, 255, 0},
    black{0, 0, 0, 0}, yellow{0, 255, 255, 0};
constexpr zRgb colours[6] = {red, green, blue, white, black, yellow};
constexpr z8u greys[6] = {0, 50, 100, 150, 200, 255};

template <class T> Bytes bytesOf(const T (&pixels)[6]) {
    const auto* bytes = reinterpret_cast<const z8u*>(pixels);
    return Bytes(bytes, bytes + sizeof pixels);
}

Bytes bytesOf(const zImage* image) {
    const auto* bytes = static_cast<const z8u*>(zImage_Data(image));
    return Bytes(bytes, bytes + zImage_DataSize(image));
}

template <class T> void makeImage(Owned<zImage>& image, const T (&pixels)[6]) {
    ASSERT_EQ(zImage_Construct(image.out(), typeOf<T>(), 3, 2, nullptr), 1);
    std::copy_n(pixels, 6, static_cast<T*>(zImage_Data(image)));
}

TEST(ImageTest, HasWidthBeforeHeightAndTheUsualFormatOfItsPixels) {
    const struct {
        zType* type;
        z64s size;
        z32s format;
    } kinds[] = {{xxz8u_type, 1, 1}, {xxzRgb_type, 4, 3}, {xxzArgb_type, 4, 3}, {xxz64f_type, 8, 0}};
    for (const auto& kind : kinds) {
        Owned<zImage> image;
        ASSERT_EQ(zImage_Construct(image.out(), kind.type, 5, 3, nullptr), 1);
        EXPECT_EQ(zImage_Width(image), 5);
        EXPECT_EQ(zImage_Height(image), 3);
        EXPECT_EQ(zImage_RowSize(image), 5 * kind.size);
        EXPECT_EQ(bytesOf(image), Bytes(z64u(15 * kind.size)));
        EXPECT_EQ(zImage_PixelFormat(image), kind.format);
        const auto* data = static_cast<char*>(zImage_Data(image));
        EXPECT_EQ(zImage_Pixel(image, 4, 1), data + 9 * kind.size);
        EXPECT_EQ(zImage_Pixel(image, 5, 1), nullptr);
        EXPECT_EQ(zImage_Row(image, 3), nullptr);
    }
}

TEST(ImageTest, TakesPaddedRowsOfTheCallerAndCopiesThemWithoutPadding) {
    z8u memory[2][8] = {{1, 2, 3, 4, 5, 6, 99, 99}, {7, 8, 9, 10, 11, 12, 99, 99}};
    Owned<zImage> wrapped, copy;
    zImage* refused = nullptr;
    EXPECT_LT(zImage_Wrap(&refused, zBytes_GetType(3), 3, 2, 8, memory, nullptr), 0);
    ASSERT_EQ(zImage_Wrap(wrapped.out(), zBytes_GetType(3), 2, 2, 8, memory, nullptr), 1);
    zImage_SetPixelFormat(wrapped, zPixelFormat_Bgr);
    zImage_SetColourFilter(wrapped, zColourFilter_Rggb);
    EXPECT_EQ(*static_cast<z8u*>(zImage_Pixel(wrapped, 1, 1)), 10);

    makeImage(copy, colours);
    ASSERT_EQ(xzImage_Assign(copy, wrapped), 1);
    EXPECT_EQ(bytesOf(copy), (Bytes{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}));
    EXPECT_EQ(zImage_PixelType(copy), zBytes_GetType(3));
    EXPECT_EQ(zImage_PixelFormat(copy), zPixelFormat_Bgr);
    EXPECT_EQ(zImage_ColourFilter(copy), zColourFilter_Rggb);

    // A wrapped image that is assigned to leaves the caller's memory alone.
    makeImage(copy, greys);
    ASSERT_EQ(xzImage_Assign(wrapped, copy), 1);
    EXPECT_EQ(bytesOf(wrapped), bytesOf(greys));
    EXPECT_EQ(memory[0][0], 1);
}

// The files come from another program. Their names say what they are, but nobody looks at those.
TEST(ImageFileTest, ReadsTheKindsOfBmpAndPng) {
    const Bytes inColour = bytesOf(colours), inGrey = bytesOf(greys);
    Bytes withAlpha = inColour;
    for (const auto& [pixel, alpha] : {std::pair(0, 255), {1, 255}, {2, 128}, {3, 255}, {4, 0}, {5, 255}})
        withAlpha[z64u(pixel) * 4 + 3] = z8u(alpha);
    const struct {
        const char* name;
        zType* type;
        Bytes pixels;
    } files[] = {
        {"rgb.png", xxzRgb_type, inColour},
        {"palette.png", xxzRgb_type, inColour},
        {"alpha.png", xxzRgb_type, withAlpha},
        {"grey.png", xxz8u_type, inGrey},
        {"grey-alpha.png", xxz8u_type, inGrey},
        {"grey16.png", xxz8u_type, inGrey},
        {"rgb.bmp", xxzRgb_type, inColour},
        {"palette.bmp", xxzRgb_type, inColour},
        {"alpha.bmp", xxzRgb_type, withAlpha},
        {"grey.bmp", xxz8u_type, inGrey},
        {"bits.bmp", xxz8u_type, {0, 255, 0, 255, 255, 0}},
    };
    for (const auto& file : files) {
        SCOPED_TRACE(file.name);
        Bytes bytes = readFile((std::string("tests/Platform/files/") + file.name).c_str());
        bytes.resize(bytes.size() + 5); // what lies behind the image doesn't matter
        writeFile("longer", bytes);
        Owned<zImage> image;
        ASSERT_EQ(zImage_Import(image.out(), "longer", nullptr), 1);
        EXPECT_EQ(zImage_Width(image), 3);
        EXPECT_EQ(zImage_Height(image), 2);
        EXPECT_EQ(zImage_PixelType(image), file.type);
        EXPECT_EQ(bytesOf(image), file.pixels);
    }
}

TEST(ImageFileTest, ReadsBmpRowsFromTheTopAndColoursOfSixteenBits) {
    Bytes fromTop = readFile("tests/Platform/files/rgb.bmp");
    const z32s height = -2;
    std::memcpy(&fromTop[22], &height, 4);
    writeFile("top.bmp", fromTop);
    Owned<zImage> image;
    ASSERT_EQ(zImage_Import(image.out(), "top.bmp", nullptr), 1);
    EXPECT_EQ(bytesOf(image), bytesOf({white, black, yellow, red, green, blue}));

    // Bit fields of 5, 6 and 5 bits; full red, half green, full blue.
    Bytes sixteen(fromTop.begin(), fromTop.begin() + 54);
    sixteen[22] = 1;
    std::fill_n(&sixteen[23], 3, 0);
    sixteen[10] = 66;
    sixteen[28] = 16;
    sixteen[30] = 3;
    for (const z32u mask : {0xF800u, 0x7E0u, 0x1Fu})
        for (int i = 0; i < 4; ++i) sixteen.push_back(z8u(mask >> 8 * i));
    for (const z16u pixel : {0xF800, 0x0400, 0x001F, 0})
        for (int i = 0; i < 2; ++i) sixteen.push_back(z8u(pixel >> 8 * i));
    writeFile("sixteen.bmp", sixteen);
    ASSERT_EQ(zImage_Import(image.out(), "sixteen.bmp", nullptr), 1);
    const Bytes expected = {0, 0, 255, 0, 0, 129, 0, 0, 255, 0, 0, 0};
    EXPECT_EQ(bytesOf(image), expected);
}

TEST(ImageFileTest, WritesWhatItReadsBack) {
    zRgb withFourthByte[6];
    std::copy_n(colours, 6, withFourthByte);
    withFourthByte[1].unused = 77;
    Owned<zImage> grey, colour, read;
    makeImage(grey, greys);
    makeImage(colour, withFourthByte);
    const struct {
        const char* path;
        const zImage* image;
        Bytes pixels;
    } files[] = {{"grey.bmp", grey, bytesOf(greys)},
                 {"grey.PNG", grey, bytesOf(greys)},
                 {"colour.jpg", colour, bytesOf(withFourthByte)}, // a BMP file all the same
                 {"colour.png", colour, bytesOf(colours)}};
    for (const auto& file : files) {
        SCOPED_TRACE(file.path);
        ASSERT_EQ(zImage_Export(file.image, file.path), 1);
        ASSERT_EQ(zImage_Import(read.out(), file.path, nullptr), 1);
        EXPECT_EQ(zImage_PixelType(read), zImage_PixelType(file.image));
        EXPECT_EQ(bytesOf(read), file.pixels);
    }
    EXPECT_EQ(readFile("grey.PNG")[1], 'P');
    EXPECT_EQ(readFile("colour.jpg")[0], 'B');

    Owned<zImage> heights;
    ASSERT_EQ(zImage_Construct(heights.out(), xxz16s_type, 3, 2, nullptr), 1);
    EXPECT_LT(zImage_Export(heights, "heights.png"), 0);
    EXPECT_FALSE(zFile_Exists("heights.png"));
    EXPECT_LT(zImage_Export(colour, "no such folder/colour.png"), 0);

    // The old file stays until the new one is whole.
    const Bytes before = readFile("colour.png");
    if (!FullDisk::isPossible) return;
    {
        const FullDisk disk;
        EXPECT_LT(zImage_Export(grey, "colour.png"), 0);
    }
    EXPECT_EQ(readFile("colour.png"), before);
}

TEST(ImageFileTest, PngHoldsLargeImages) {
    Owned<zImage> image, read;
    ASSERT_EQ(zImage_Construct(image.out(), xxzRgb_type, 1201, 803, nullptr), 1);
    z32u noise = 1;
    for (zRgb& pixel : Items<zRgb>{pixelsOf<zRgb>(image).data, 1201 * 803}) {
        noise = noise * 1664525 + 1013904223;
        pixel = {z8u(noise >> 8), z8u(noise >> 16), z8u(noise >> 24), 0};
    }
    ASSERT_EQ(zImage_Export(image, "large.png"), 1);
    ASSERT_EQ(zImage_Import(read.out(), "large.png", nullptr), 1);
    EXPECT_TRUE(bytesOf(read) == bytesOf(image));
}

TEST(ImageFileTest, DamagedFilesCostNoMemory) {
    for (const char* name : {"rgb.png", "palette.png", "rgb.bmp", "bits.bmp"}) {
        SCOPED_TRACE(name);
        const Bytes file = readFile((std::string("tests/Platform/files/") + name).c_str());
        Meter meter;
        Owned<zImage> image;
        cutEverywhere(file, "damaged", [&] {
            zImage* untouched = nullptr;
            EXPECT_LT(zImage_Import(&untouched, "damaged", &meter), 0);
            EXPECT_EQ(untouched, nullptr);
        });
        changeEverywhere(file, "damaged", [&] { zImage_Import(image.out(), "damaged", &meter); });
        EXPECT_LE(meter.largest, 4 * 8 * 1032 * file.size());
    }
}

}
