/*
 * Checks a palette object that spreads a few node colours per slot over 256 entries, held as
 * colour words and as a bar of RGB bytes. Settings go in for one slot or for all at once, and the
 * tests read single entries back through `word` and `colour`. A braced setting lists the node
 * count, a flag for mixing by hue, and the nodes.
 */
#include "Library.h"

#include "Utilities/Drawing/RvoPalette.h"

#include <algorithm>

namespace {

class PaletteTest : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(RvoPalette_Construct(palette.out(), nullptr), 1); }

    z32u word(z32s slot, z32s entry) { return itemsOf<z32u>(RvoPalette_palArray(palette, slot))[entry]; }
    // An entry of a bar, whose rows must all be equal, as a colour word.
    static z32u colour(zArray2* bar, z32s entry) {
        const Map<z8u> bytes = mapOf<z8u>(bar);
        EXPECT_EQ(bytes.rows, 32);
        EXPECT_EQ(bytes.columns, 768);
        for (z32s row = 1; row < 32; ++row)
            EXPECT_TRUE(std::equal(bytes.row(0), bytes.row(1), bytes.row(row))) << row;
        const z8u* triple = &bytes.at(0, 3 * entry);
        // An entry takes three of the 768 bytes in a row, the lowest byte of the colour word
        // first. The word's top byte has no place in the bar.
        return triple[0] | z32u(triple[1]) << 8 | z32u(triple[2]) << 16;
    }
    z32u colour(z32s slot, z32s entry) { return colour(RvoPalette_RgbArray(palette, slot), entry); }
    zResult set(const RvoPaletteSettings& settings, z32s slot) {
        return RvoPalette_SetPal(palette, &settings, slot);
    }

    Owned<RvoPalette> palette;
};

TEST_F(PaletteTest, HasItsDefaultColours) {
    const struct {
        z32s slot, entry;
        z32u colour;
    } cases[] = {
        {paletteDepth, 0, 0x000028},    {paletteDepth, 32, 0x0000A8},       {paletteDepth, 224, 0xFFFF40},
        {paletteFront, 64, 0x00708D},   {paletteBack, 192, 0xF99000},       {paletteLabels, 0, 0xFF0000},
        {paletteLabels, 1, 0x0000FF},   {paletteLabels, 39, 0xFF00FF},      {paletteLabels, 119, 0xF0FFFF},
        {paletteLabels, 121, 0x0000FF}, {paletteDifference, 128, 0xFFFFFF},
    };
    for (const auto& [slot, entry, expected] : cases) {
        EXPECT_EQ(colour(slot, entry), expected) << slot << " " << entry;
        if (slot != paletteLabels) {
            EXPECT_EQ(word(slot, entry), expected) << slot << " " << entry;
        }
    }
    EXPECT_LT(word(paletteDepth, 255) & 0xff, 0xBCu);
    // Slot numbers outside the range give null.
    EXPECT_EQ(RvoPalette_palArray(palette, 5), nullptr);
    EXPECT_EQ(RvoPalette_RgbArray(palette, -1), nullptr);
}

TEST_F(PaletteTest, InterpolatesBetweenTheNodes) {
    ASSERT_EQ(set({2, 0, {0x0A0000, 0xFF6400}}, 0), 1);
    EXPECT_EQ(word(0, 0), 0x0A0000u);
    // 51 / 255 is a fifth: the high byte becomes 10 + 245 / 5 = 59, the middle one 100 / 5 = 20.
    EXPECT_EQ(word(0, 51), 0x3B1400u); // a fifth of the way
    EXPECT_EQ(word(0, 255), 0xFF6400u);

    // Green falls and rises again: one parabola through all three nodes.
    ASSERT_EQ(set({3, 0, {0x00C8FF, 0x006480, 0x00C800}}, 0), 1);
    EXPECT_EQ(word(0, 128), 0x006480u);
    // Green goes 200, 100, 200. Halfway to the middle node the parabola gives 100 + 100 / 4 = 125,
    // where straight lines would give 150. Red is 0, so the shift leaves green alone.
    EXPECT_EQ(colour(0, 64) >> 8, 125u);
    EXPECT_EQ(colour(0, 192) >> 8, 125u);

    // A single node fills all entries, and the words keep its top byte.
    ASSERT_EQ(set({1, 0, {0x7F102030}}, 0), 1);
    EXPECT_EQ(word(0, 200), 0x7F102030u);
    EXPECT_EQ(colour(0, 200), 0x102030u);
}

TEST_F(PaletteTest, InterpolatesHuesThroughTheirPlane) {
    // Full colours keep their hue at the ends; halfway between red and green lies yellow, not grey.
    ASSERT_EQ(set({2, 1, {0xFF0000, 0x00FF00}}, 1), 1);
    EXPECT_EQ(word(1, 0), 0xFF0000u);
    // Mixing the bytes directly would leave red and green near 127 here, so these bounds tell the
    // two ways apart.
    EXPECT_EQ(word(1, 127) >> 16, 255u);
    EXPECT_GT(word(1, 127) >> 8 & 0xff, 240u);
    EXPECT_EQ(word(1, 127) & 0xff, 21u);
    ASSERT_EQ(set({3, 1, {0x0000FF, 0x808080, 0xFF0000}}, 1), 1);
    EXPECT_EQ(word(1, 0), 0x0500FFu); // points and hues are whole numbers
    EXPECT_EQ(word(1, 128), 0x808080u);
}

TEST_F(PaletteTest, DarkensMarkedPixels) {
    const struct {
        z32u colour, mark;
    } cases[] = {{0x64C80A, 0x32640A}, {0x0A0AC8, 0x050A64}, {0x0A64C8, 0x0A3264}, {0x808080, 0x404080}};
    // The smallest channel stays and the other two are halved: (100, 200, 10) becomes (50, 100,
    // 10). Grey, with all three equal, keeps its lowest byte.
    for (const auto& [node, mark] : cases) {
        const RvoPaletteSettings settings{1, 0, {node}};
        ASSERT_EQ(RvoPalette_SetPaletteArray(palette, &settings, paletteFront), 1);
        EXPECT_EQ(colour(RvoPalette_RgbMarkFront(palette), 17), mark);
    }
    // SetPal leaves the marked bar as it was, unlike SetPaletteArray above.
    const z32u before = colour(RvoPalette_RgbMarkDepth(palette), 40);
    ASSERT_EQ(set({1, 0, {0x102030}}, paletteDepth), 1);
    EXPECT_EQ(colour(RvoPalette_RgbMarkDepth(palette), 40), before);
}

TEST_F(PaletteTest, TakesSettingsFromTheHost) {
    // Read before the settings change, as both values are compared again further down.
    const z32u depth = word(paletteDepth, 100), label = colour(paletteLabels, 3);
    Owned<zArray1> records;
    ASSERT_EQ(makeArray<RvoPaletteSettings>(records, 5), 1);
    const Items<RvoPaletteSettings> items = itemsOf<RvoPaletteSettings>(records.get());
    for (RvoPaletteSettings& item : items) item = {1, 0, {0x112233}};
    ASSERT_EQ(RvoPalette_SetPaletteSettings(palette, records), 1);
    EXPECT_EQ(colour(paletteBack, 9), 0x112233u);
    // The label bar keeps its colours although all five settings were replaced.
    EXPECT_EQ(colour(paletteLabels, 3), label);
    EXPECT_EQ(RvoPalette_GetPaletteItem(palette, 3).nodeColors[0], 0x112233u);
    EXPECT_EQ(RvoPalette_GetPaletteItem(palette, 9).nodeCount, 1);

    EXPECT_EQ(set({0, 1, {}}, 77), 1); // no nodes, no slot: the default of slot 0
    EXPECT_EQ(word(paletteDepth, 100), depth);
    // A negative node count is turned down with 0, while too many nodes, or an array with too few
    // settings, give a failure below 0.
    EXPECT_EQ(set({-1, 1, {}}, 1), 0);
    EXPECT_LT(set({12, 0, {}}, 1), 0);
    ASSERT_EQ(makeArray<RvoPaletteSettings>(records, 3), 1);
    EXPECT_LT(RvoPalette_SetPaletteSettings(palette, records), 0);
}

}
