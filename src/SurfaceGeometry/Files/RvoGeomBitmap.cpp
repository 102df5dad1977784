#include "SurfaceGeometry/Files/RvoGeomBitmap.h"

#include "Platform/Class.h"
#include "SurfaceGeometry/Files/RvoSurfaceOmc.h"
#include "Utilities/Drawing/RvoPalette.h"
#include "Utilities/Maps/RvoArrayValue.h"

zResult RvoGeomCommon_CreateBitmap(zImage** image, const zArray2* map, zPoint3d64f scale) {
    if (!image) return zFailure_BadArgument;
    *image = nullptr;
    zType* const type = zArray_ItemType(map);
    z32s code;
    if (type == xxz16s_type)
        code = RvoArrayValueCode_16s;
    else if (type == xxz32s_type)
        code = RvoArrayValueCode_32s;
    else if (type == xxz32f_type)
        code = RvoArrayValueCode_32f;
    else
        return 1;
    Owned<RvoSurfaceOmc> surface;
    Owned<RvoPalette> palette;
    TRY(RvoSurfaceOmc_Array2ToOmc(surface.out(), map, scale, code));
    TRY(RvoPalette_Construct(palette.out(), nullptr));
    return RvoSurfaceOmc_UpdateViewImage(surface, image, RvoPalette_palArray(palette, paletteDifference), 0,
                                         0, 0);
}

zResult RvoGeomCommon_StoreHeightmapToBitmap(const zArray2* map, zPoint3d64f scale, const char* fileName) {
    Owned<zImage> image;
    TRY(RvoGeomCommon_CreateBitmap(image.out(), map, scale));
    return image ? zImage_Export(image, fileName) : 1;
}

// ---- the frame

namespace {

// Corners of the frame, with the colour's first byte as the highest one of three. Black is transparent. The
// first row lies at the edge of the picture, or for C at its inner side.
// clang-format off
constexpr z32u patchA[8][8] = {
    {0x55403C, 0x55403C, 0x55403C, 0x55403C, 0x543F3B, 0x533E3A, 0x55403C, 0x57423E},
    {0x55403C, 0x55403C, 0x543F3B, 0x533E3A, 0x56413D, 0x5B4642, 0x5D4844, 0x594440},
    {0x55403C, 0x543F3B, 0x533E3A, 0x57423E, 0x5A4541, 0x55403C, 0x47312E, 0x3D2826},
    {0x55403C, 0x543F3B, 0x55403C, 0x55403C, 0x4A3431, 0x382422, 0x2E1C1A, 0x2A1917},
    {0x543F3B, 0x533E3A, 0x513C38, 0x47312E, 0x362220, 0x2A1917, 0x201211, 0x0F0807},
    {0x543F3B, 0x523D39, 0x4A3431, 0x3B2624, 0x2C1A18, 0x160C0B, 0x000000, 0x000000},
    {0x533E3A, 0x4E3935, 0x432E2B, 0x35211F, 0x1D100F, 0x000000, 0x000000, 0x000000},
    {0x523D39, 0x4C3733, 0x422D2B, 0x2F1D1B, 0x0A0505, 0x000000, 0x000000, 0x000000},
};
constexpr z32u patchB[8][8] = {
    {0x56413D, 0x56413D, 0x56413D, 0x543F3B, 0x523D39, 0x523D39, 0x523D39, 0x533E3A},
    {0x4B3532, 0x4C3733, 0x4E3935, 0x503B37, 0x523D39, 0x543F3B, 0x55403C, 0x55403C},
    {0x382422, 0x3D2826, 0x432E2B, 0x4A3431, 0x4F3A36, 0x523D39, 0x543F3B, 0x55403C},
    {0x271716, 0x2D1B19, 0x372321, 0x402B29, 0x493330, 0x4F3A36, 0x533E3A, 0x55403C},
    {0x0F0807, 0x1B0F0E, 0x271716, 0x362220, 0x422D2B, 0x4B3532, 0x513C38, 0x543F3B},
    {0x000000, 0x000000, 0x150B0A, 0x2A1917, 0x3D2826, 0x47312E, 0x4F3A36, 0x533E3A},
    {0x000000, 0x000000, 0x000000, 0x1B0F0E, 0x362220, 0x432E2B, 0x4D3834, 0x523D39},
    {0x000000, 0x000000, 0x000000, 0x0C0606, 0x311E1C, 0x422D2B, 0x4C3733, 0x513C38},
};
constexpr z32u patchC[12][12] = {
    {0x000000, 0x000000, 0x000000, 0x000000, 0x000000, 0x000000, 0x060303, 0x2E1C1A, 0x422D2B, 0x4C3733, 0x513C38, 0x55403C},
    {0x000000, 0x000000, 0x000000, 0x000000, 0x000000, 0x000000, 0x0A0505, 0x33201E, 0x432E2B, 0x4D3834, 0x523D39, 0x55403C},
    {0x000000, 0x000000, 0x000000, 0x000000, 0x000000, 0x000000, 0x1B0F0E, 0x3D2826, 0x493330, 0x4F3A36, 0x543F3B, 0x55403C},
    {0x000000, 0x000000, 0x000000, 0x000000, 0x000000, 0x080404, 0x382422, 0x46302D, 0x4D3834, 0x533E3A, 0x56413D, 0x55403C},
    {0x000000, 0x000000, 0x000000, 0x000000, 0x080404, 0x372321, 0x493330, 0x4D3834, 0x523D39, 0x57423E, 0x57423E, 0x55403C},
    {0x110908, 0x110908, 0x160C0B, 0x2A1917, 0x452F2C, 0x4E3935, 0x4F3A36, 0x543F3B, 0x594440, 0x5A4541, 0x57423E, 0x55403C},
    {0x4E3935, 0x4E3935, 0x513C38, 0x533E3A, 0x533E3A, 0x533E3A, 0x58433F, 0x5F4946, 0x604A46, 0x594440, 0x55403C, 0x55403C},
    {0x56413D, 0x56413D, 0x56413D, 0x57423E, 0x5C4743, 0x66504C, 0x6C5753, 0x68534F, 0x5D4844, 0x56413D, 0x55403C, 0x55403C},
    {0x75605C, 0x745F5B, 0x77625E, 0x7A6662, 0x7E6A66, 0x7B6763, 0x6C5753, 0x5F4946, 0x57423E, 0x55403C, 0x55403C, 0x55403C},
    {0x85716D, 0x85726E, 0x85726E, 0x806C68, 0x735E5A, 0x67514D, 0x5B4642, 0x55403C, 0x55403C, 0x55403C, 0x55403C, 0x55403C},
    {0x644E4A, 0x654F4B, 0x644E4A, 0x5F4946, 0x594440, 0x56413D, 0x55403C, 0x55403C, 0x55403C, 0x55403C, 0x55403C, 0x55403C},
    {0x55403C, 0x543F3B, 0x543F3B, 0x543F3B, 0x543F3B, 0x55403C, 0x55403C, 0x55403C, 0x55403C, 0x55403C, 0x55403C, 0x55403C},
};
// clang-format on

struct Picture {
    z8u* data;
    z64s width, height;

    void set(z64s row, z64s column, z32u colour) const {
        z8u* const pixel = data + (row * width + column) * 3;
        pixel[0] = z8u(colour >> 16);
        pixel[1] = z8u(colour >> 8);
        pixel[2] = z8u(colour);
    }
    void fillRow(z64s row, z32u colour) const {
        for (z64s x = 0; x < width; ++x) set(row, x, colour);
    }
    void fillColumn(z64s column, z32u colour) const {
        for (z64s y = 0; y < height; ++y) set(y, column, colour);
    }
    // The patch's first row goes to the given one, the others before it.
    template <z64s size> void draw(const z32u (&patch)[size][size], z64s row, z64s column) const {
        for (z64s i = 0; i < size; ++i)
            for (z64s j = 0; j < size; ++j)
                if (patch[i][j]) set(row - i, column + j, patch[i][j]);
    }
};

}

zResult RvoGeomCommon_DrawBorderLines(z8u* picture, z32s width, z32s height) {
    if (!picture || width < 12 || height < 12) return 0;
    const Picture frame{picture, width, height};
    for (z32s i = 0; i < 5; ++i) frame.fillRow(height - 1 - i, patchB[i][0]);
    for (z32s i = 0; i < 7; ++i) frame.fillRow(i, patchC[11 - i][0]);
    for (z32s j = 0; j < 5; ++j) frame.fillColumn(j, patchA[7][j]);
    for (z32s j = 0; j < 5; ++j) frame.fillColumn(width - 1 - j, patchB[7][7 - j]);
    frame.draw(patchA, height - 1, 0);
    frame.draw(patchB, height - 1, width - 8);
    frame.draw(patchC, 11, width - 12);
    return 1;
}
