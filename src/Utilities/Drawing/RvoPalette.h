// Colours for heights, deviations and labels.
//
// Each of the five slots has 256 entries, in two forms: a table of colour words 0x00RRGGBB, and a bar of
// bytes blue, green, red, with 32 equal rows so that every drawing job reads its own. Marked pixels take
// their colour from a darker bar.
#pragma once

#include "Platform/Declare.h"

SXL_CLASS(RvoPalette);

enum : z32s {
    paletteDepth = 0,
    paletteDifference = 1,
    paletteFront = 2,
    paletteBack = 3,
    paletteLabels = 4, // distinct colours; it has a bar only
    paletteSlots = 5,
    paletteEntries = 256
};

struct RvoPaletteSettings {
    z32s nodeCount;      // 1 to 11; 0 stands for the slot's default
    z32u buildMode;      // 0: between the nodes in RGB, else by hue and saturation
    z32u nodeColors[11]; // 0x00RRGGBB
};
static_assert(sizeof(RvoPaletteSettings) == 52);

SXL_API zResult RvoPalette_Construct(RvoPalette** palette, zAlloc* allocator); // with the default colours

// These arrays are the palette's own. Null for a slot that doesn't exist.
SXL_API zArray1* RvoPalette_palArray(RvoPalette* palette, z32s slot); // 256 z32u
SXL_API zArray2* RvoPalette_RgbArray(RvoPalette* palette, z32s slot); // 32 x 768 z8u
SXL_API zArray2* RvoPalette_RgbMarkDepth(RvoPalette* palette);
SXL_API zArray2* RvoPalette_RgbMarkFront(RvoPalette* palette);
SXL_API zArray2* RvoPalette_RgbMarkBack(RvoPalette* palette);

SXL_API RvoPaletteSettings RvoPalette_GetPaletteItem(RvoPalette* palette, z32s slot);
// The bar for marked pixels stays as it is, unless the slot gets its default colours.
SXL_API zResult RvoPalette_SetPal(RvoPalette* palette, const RvoPaletteSettings* settings, z32s slot);
// Renews the bar for marked pixels, too.
SXL_API zResult RvoPalette_SetPaletteArray(RvoPalette* palette, const RvoPaletteSettings* settings,
                                           z32s slot);
// SetPal for slots 0 to 3, from an array of at least four records.
SXL_API zResult RvoPalette_SetPaletteSettings(RvoPalette* palette, zArray1* settings);
