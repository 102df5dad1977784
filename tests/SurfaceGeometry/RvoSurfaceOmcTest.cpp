/*
 * Checks height maps with a validity mask by building them from arrays, images and point clouds,
 * then saving, packing, resampling and drawing them. Tests reach the code through its free
 * functions: omcFrom makes a map, a call changes or stores it, and heightsOf and maskOf turn the
 * result into rows to compare. Where whole maps are compared, the heights of invalid pixels count
 * too, and they usually hold one less than the lowest valid height. The file tests share one path
 * per test, so each save replaces what the next load reads.
 */
#include "Maps.h"
#include "Scratch.h"
#include "SurfaceGeometry/Files/RvoSurfaceOmc.x.h"

#include "Platform/Pixels.h"
#include "Utilities/Drawing/RvoPalette.h"
#include "Utilities/Maps/RvoArrayValue.h"

#include <cfloat>
#include <cmath>
#include <cstring>

namespace {

template <class T> using Rows = std::vector<std::vector<T>>;
// Marks a hole in 32-bit input. It never comes back as a height: the pixel gets mask 0 and a
// height just below the lowest valid one.
constexpr z32s none = std::numeric_limits<z32s>::min();
constexpr zPoint3d64f unitScale = {1, 1, 1};

// The default code and scale suit 32-bit maps; other element types must pass their own code. A
// failed conversion is reported but does not stop the test, so the result may then be null.
Owned<RvoSurfaceOmc> omcFrom(const zArray2* map, z32s code = RvoArrayValueCode_32s,
                             zPoint3d64f scale = unitScale) {
    Owned<RvoSurfaceOmc> omc;
    EXPECT_EQ(RvoSurfaceOmc_Array2ToOmc(omc.out(), map, scale, code), 1);
    return omc;
}
Owned<RvoSurfaceOmc> omcFrom(const Rows<z32s>& rows) { return omcFrom(mapOfRows<z32s>(rows)); }
Rows<z32s> heightsOf(RvoSurfaceOmc* omc) { return rowsOf<z32s>(RvoSurfaceOmc_Data(omc)); }
Rows<z16s> maskOf(RvoSurfaceOmc* omc) { return rowsOf<z16s>(RvoSurfaceOmc_MaskMap(omc)); }

// Slopes, steps, holes and a few extreme heights, different in every direction.
Owned<zArray2> roughMap(z64s rows, z64s columns, bool withHoles = true) {
    return mapFrom<z32s>(rows, columns, [=](z64s y, z64s x) -> z32s {
        // Runs from 0 to 96, so values below 15 make roughly 15 % of the pixels holes. Pixel (0,
        // 0) has noise 0 and is always a hole when holes are on.
        const z64s noise = (x * 7919 + y * 104729) % 97;
        if (withHoles && noise < 15) return none;
        // The sign changes with the row, so both extremes can occur in one map. They stay inside
        // the limits that StoresNoWrongHeight probes.
        if (noise == 96) return z32s(y % 2 ? 200000000 : -200000000);
        return z32s(30 * x - 11 * y + noise / 20 + (x > columns / 3 ? 5000 : 0));
    });
}

// Each test gets a new fixture and with it a new scratch folder, so no map file exists until the
// test saves one.
class OmcFileTest : public testing::Test {
protected:
    Owned<RvoSurfaceOmc> load() {
        Owned<RvoSurfaceOmc> omc;
        EXPECT_EQ(RvoSurfaceOmc_Load(omc.out(), path.c_str()), 1);
        return omc;
    }
    // Returns the bytes written, so that tests can compare or damage them, and leaves the file in
    // place for load().
    std::string save(RvoSurfaceOmc* omc) {
        EXPECT_EQ(RvoSurfaceOmc_Save(omc, path.c_str()), 1);
        return scratch.read("map.omc");
    }

    // Must stay above path, because members are initialised in the order of their declaration and
    // path is made from scratch.
    const Scratch scratch;
    const std::string path = scratch.path("map.omc");
};

}

// ---- files

TEST_F(OmcFileTest, HasTheKnownLayout) {
    const Owned<zArray2> map = mapOfRows<z32s>({{10, 11}, {12, 13}});
    // These scales are exact in binary, so the floats read back below can be compared without a
    // tolerance.
    const std::string file = save(omcFrom(map, RvoArrayValueCode_32s, {0.5, 0.25, 0.125}));
    ASSERT_EQ(file.size(), 948u);
    EXPECT_STREQ(file.c_str(), "TRV HMAP OMC5.4");
    // The second argument only selects the type to read. Copying the bytes avoids reading through
    // a pointer that may not be aligned for T.
    const auto at = [&]<class T>(z64u offset, T) {
        T value;
        std::memcpy(&value, file.data() + offset, sizeof value);
        return value;
    };
    for (const z64u offset : {20, 36, 52}) EXPECT_EQ(at(offset, z32f()), 1) << offset;
    EXPECT_EQ(at(68, z32f()), 0.5f);
    EXPECT_EQ(at(72, z32f()), 0.25f);
    EXPECT_EQ(at(76, z32f()), 0.125f);
    EXPECT_EQ(at(80, z16s()), 2);
    EXPECT_EQ(at(82, z16s()), 2);
    EXPECT_EQ(at(112, z32s()), 4);
    EXPECT_EQ(at(132, z16s()), 1);
    EXPECT_EQ(at(142, z16s()), 1);
    // The packed pixels start at 944 and fill the last 4 of the 948 bytes.
    EXPECT_EQ(file.substr(944), "\xEA\xE4\x82\xC0");
}

TEST_F(OmcFileTest, GivesBackWhatItStored) {
    // Covers a single pixel, a single row and a single column. One-row maps go without holes,
    // since the hole at (0, 0) would leave the 1 by 1 map with no valid pixel.
    for (const auto& [rows, columns] : {std::pair<z64s, z64s>{1, 1}, {1, 9}, {7, 1}, {61, 43}, {64, 200}}) {
        const Owned<zArray2> map = roughMap(rows, columns, rows > 1);
        const Owned<RvoSurfaceOmc> stored = omcFrom(map, RvoArrayValueCode_32s, {0.5, 0.25, 0.125});
        save(stored);
        const Owned<RvoSurfaceOmc> loaded = load();
        EXPECT_EQ(RvoSurfaceOmc_Scale(loaded).y, 0.25);
        EXPECT_EQ(RvoSurfaceOmc_DepthSizeX(loaded), columns);
        EXPECT_EQ(RvoSurfaceOmc_DepthSizeY(loaded), rows);

        // The search starts at 32767, so the expected minimum is at most 32766 even if all heights
        // are larger.
        z32s lowest = 32767, count = 0;
        // For the 7 by 1 map, rows 0, 3 and 6 are holes and the others hold -8, -21, -41 and -54.
        // That gives a count of 4 and a MinZ of -55.
        for (const z32s height : itemsOf<z32s>(map.get()))
            if (height != none) lowest = std::min(lowest, height), ++count;
        EXPECT_EQ(RvoSurfaceOmc_MinZ(loaded), lowest - 1);
        EXPECT_EQ(RvoSurfaceOmc_ValidCount(loaded), count);
        Rows<z32s> heights = rowsOf<z32s>(map);
        Rows<z16s> mask;
        for (auto& row : heights) {
            mask.emplace_back();
            for (z32s& height : row) {
                // Loaded valid pixels have state 1, although a map made from an array starts with
                // state 3.
                mask.back().push_back(height != none);
                if (height == none) height = lowest - 1;
            }
        }
        EXPECT_EQ(heightsOf(loaded), heights);
        EXPECT_EQ(maskOf(loaded), mask);

        // Stored again and again, the map stays the same.
        const std::string second = save(loaded);
        const Owned<RvoSurfaceOmc> again = load();
        EXPECT_EQ(heightsOf(again), heights);
        EXPECT_EQ(maskOf(again), mask);
        // Bytes are compared only between the two saves of loaded maps, not with the first save,
        // which came from a map with other mask states.
        EXPECT_EQ(save(again), second);
    }
}

TEST_F(OmcFileTest, KeepsTheSecondStateOfValidPixels) {
    const Owned<RvoSurfaceOmc> omc = omcFrom({{50, 40, 39, 20, 60}});
    const z16s states[] = {3, 2, 2, 1, 4};
    // Writes into the map's own mask, so the next save sees these states.
    std::copy(std::begin(states), std::end(states), itemsOf<z16s>(RvoSurfaceOmc_MaskMap(omc)).data);
    save(omc);
    const Owned<RvoSurfaceOmc> loaded = load();
    // States 1 and 2 survive the file, 3 comes back as 1, and 4 comes back as invalid. The last
    // pixel therefore loses its 60 and gets 19, one below the lowest remaining height of 20.
    EXPECT_EQ(maskOf(loaded), (Rows<z16s>{{1, 2, 2, 1, 0}}));
    EXPECT_EQ(heightsOf(loaded), (Rows<z32s>{{50, 40, 39, 20, 19}}));
}

TEST_F(OmcFileTest, StoresNoWrongHeight) {
    // The outer heights are 2^29 and -2^29 - 1, each one step beyond a signed 30-bit number. Such
    // pixels must become invalid rather than return with another height.
    save(omcFrom({{536870912, 5, -536870913}}));
    EXPECT_EQ(maskOf(load()), (Rows<z16s>{{0, 1, 0}}));
}

TEST_F(OmcFileTest, RefusesDamagedFiles) {
    const std::string file = save(omcFrom(roughMap(9, 7)));
    Owned<RvoSurfaceOmc> kept = omcFrom({{1, 2}});
    // Tries both ways of reading. Load must leave its output null, and ReadFile must leave an
    // existing map alone: the damaged file is based on a map 7 columns wide, so a width of 2 shows
    // that kept was not replaced.
    const auto isRefused = [&](const std::string& bytes) {
        scratch.write("map.omc", bytes);
        RvoSurfaceOmc* omc = nullptr;
        return RvoSurfaceOmc_Load(&omc, path.c_str()) < 0 && !omc &&
               RvoSurfaceOmc_ReadFile(kept, path.c_str()) < 0 && RvoSurfaceOmc_DepthSizeX(kept) == 2;
    };
    // Cuts the file in steps of 47 bytes up to 940, then at every byte, so that each possible cut
    // in the packed pixels is tried.
    for (z64u length = 0; length < file.size(); length += length < 940 ? 47 : 1)
        EXPECT_TRUE(isRefused(file.substr(0, length))) << length;

    // Strings containing zero bytes need an explicit length, or they would end at the first zero.
    // The bytes are little-endian: the first entry puts a NaN in the x scale, and those at 80 and
    // 82 set the sizes to 0, -1, 32767 or -32768.
    const struct {
        z64u offset;
        std::string bytes;
    } changes[] = {
        {68, {"\0\0\xC0\x7F", 4}},
        {80, {"\0\0", 2}},
        {80, "\xFF\xFF"},
        {80, "\xFF\x7F"},
        {82, {"\0\x80", 2}},
        {82, "\xFF\x7F"},
        {132, {"\6\0", 2}},
        {112, {"\0\0\0\0", 4}},
        {112, "\xFF\xFF\xFF\xFF"},
        {112, "\xFF\xFF\xFF\x7F"},
        {944, std::string(8, '\xFF')},
    };
    // Each change is made to a fresh copy, so every case has a single damaged spot.
    for (const auto& [offset, bytes] : changes)
        EXPECT_TRUE(isRefused(std::string(file).replace(offset, bytes.size(), bytes))) << offset;
    EXPECT_EQ(heightsOf(kept), (Rows<z32s>{{1, 2}}));
}

TEST_F(OmcFileTest, CopesWithoutFileOrFolder) {
    RvoSurfaceOmc* omc = nullptr;
    // A missing file gives 0, which callers can tell from the negative result for a damaged one.
    EXPECT_EQ(RvoSurfaceOmc_Load(&omc, path.c_str()), 0);
    EXPECT_EQ(omc, nullptr);
    EXPECT_NE(RvoSurfaceOmc_Save(omcFrom({{1}}), scratch.path("none/map.omc").c_str()), 1);
    EXPECT_FALSE(std::filesystem::exists(scratch.path("none")));
    // A null array counts as success but writes nothing; the last check of this test relies on
    // that.
    EXPECT_EQ(RvoSurfaceOmc_SaveArray2ToOmc(nullptr, path.c_str(), unitScale, 0), 1);
    // One column more than a signed 16-bit number can hold, which is how the file stores its
    // sizes.
    const Owned<zArray2> wide = mapFrom<z16s>(1, 32768, [](z64s, z64s) { return 1; });
    EXPECT_LT(RvoSurfaceOmc_SaveArray2ToOmc(wide, path.c_str(), unitScale, RvoArrayValueCode_16s), 0);
    EXPECT_FALSE(std::filesystem::exists(path));
}

// ---- packed maps

namespace {

// Holds what Park produces. UnPark needs the level along with the bytes, and the size of the map
// must be passed separately.
struct Packed {
    Owned<zArray1> bytes;
    z32s level = 0;
    Packed(const zArray2* heights, const zArray2* mask) {
        // ASSERT_EQ cannot be used here, because it returns from the function and a constructor
        // does not allow that.
        EXPECT_EQ(RvoSurfaceOmc_Park(bytes.out(), heights, mask, &level), 1);
    }
};

}

TEST(OmcPacking, HasTheKnownBytes) {
    const Packed packed(mapOfRows<z32s>({{10, 11}, {12, 13}}), mapOfRows<z16s>({{1, 1}, {1, 1}}));
    const auto bytes = itemsOf<z8u>(packed.bytes.get());
    EXPECT_EQ(std::vector<z8u>(bytes.begin(), bytes.end()), (std::vector<z8u>{0xD5, 0x73, 0x24, 0x00}));
    EXPECT_EQ(packed.level, 1);
}

TEST(OmcPacking, GivesBackValidPixels) {
    const z32s lows[] = {-70000, 40000}; // invalid pixels come back below 32767 in any case
    for (const z32s low : lows) {
        const auto height = [=](z64s y, z64s x) { return z32s(low + 10 * x + 3 * y * y); };
        // Leaves out one pixel in five along each row, including (0, 0). The mask marks valid
        // pixels with 7 and the others with -1, yet unpacking gives plain 1 and 0.
        const auto isValid = [](z64s y, z64s x) { return (x + 2 * y) % 5 > 0; };
        const Packed packed(mapFrom<z32s>(31, 18, height),
                            mapFrom<z16s>(31, 18, [=](z64s y, z64s x) { return isValid(y, x) ? 7 : -1; }));
        Owned<zArray2> heights, mask;
        // The width comes before the height here, while mapFrom takes rows first.
        ASSERT_EQ(RvoSurfaceOmc_UnPark(heights.out(), mask.out(), packed.bytes, 18, 31, packed.level), 1);
        // Since (0, 0) is invalid, the lowest valid height is at row 1, column 0, which is low +
        // 3. For -70000 invalid pixels become -69998; for 40000 the limit applies and they become
        // 32766.
        const z32s empty = std::min(height(1, 0), 32767) - 1;
        EXPECT_EQ(rowsOf<z16s>(mask), rowsOf<z16s>(mapFrom<z16s>(31, 18, isValid)));
        EXPECT_EQ(rowsOf<z32s>(heights), rowsOf<z32s>(mapFrom<z32s>(31, 18, [=](z64s y, z64s x) {
                      return isValid(y, x) ? height(y, x) : empty;
                  })));
    }
}

TEST(OmcPacking, TakesLongMaps) {
    const auto height = [](z64s y, z64s x) { return y % 1000 - x; };
    // Packing alone accepts 40000 rows, more than the 16-bit sizes of a file could hold.
    const Owned<zArray2> map = mapFrom<z32s>(40000, 2, height);
    const Packed packed(map, mapFrom<z16s>(40000, 2, [](z64s, z64s) { return 1; }));
    Owned<zArray2> heights, mask;
    ASSERT_EQ(RvoSurfaceOmc_UnPark(heights.out(), mask.out(), packed.bytes, 2, 40000, packed.level), 1);
    EXPECT_EQ(rowsOf<z32s>(heights), rowsOf<z32s>(map));
}

TEST(OmcPacking, RefusesWhatDoesNotFit) {
    const Packed packed(mapOfRows<z32s>({{10, 11}, {12, 13}}), mapOfRows<z16s>({{1, 1}, {1, 1}}));
    zArray2 *heights = nullptr, *mask = nullptr;
    // The bytes hold 4 pixels. Two sizes of -2 also multiply to 4, and 65536 times 65536 wraps to
    // 0 in 32 bits, so checking only the product would let these through.
    const struct {
        z32s width, height, level;
    } cases[] = {{2, 5, 1},         {0, 2, 1},          {-2, -2, 1}, {32767, 32767, 1},
                 {65536, 65536, 1}, {2, 2, 2000000000}, {17, 1, 1}};
    for (const auto& c : cases)
        EXPECT_LT(RvoSurfaceOmc_UnPark(&heights, &mask, packed.bytes, c.width, c.height, c.level), 0)
            << c.width << " " << c.height;
    // Without bytes the call succeeds and gives no maps. Both pointers are shared with the refused
    // calls above, so the check below also covers what those left behind.
    EXPECT_EQ(RvoSurfaceOmc_UnPark(&heights, &mask, nullptr, 2, 2, 1), 1);
    EXPECT_TRUE(!heights && !mask);

    zArray1* bytes = nullptr;
    z32s level = 0;
    EXPECT_LT(RvoSurfaceOmc_Park(&bytes, mapOfRows<z32s>({{1, 2}}), mapOfRows<z16s>({{1}}), &level), 0);
    EXPECT_EQ(bytes, nullptr);
}

// ---- from arrays and images

TEST(OmcFromArray, ReadsTheComponentOfEachCode) {
    const auto heights = [](const Owned<zArray2>& map, z32s code) {
        // Float heights are divided by the z scale, so 1.5 becomes 1500. Integer heights are taken
        // as they are, which is why 10 stays 10 further down.
        return heightsOf(omcFrom(map, code, {1, 1, 0.001}));
    };
    // The -1 is the valid -0.0005 divided by 0.001 and rounded. -FLT_MAX and NaN are holes, so
    // they get -2, one below it.
    const Rows<z32s> expected = {{1500, -2}, {-2, -1}};
    const Owned<zArray2> floats = mapOfRows<z32f>({{1.5f, -FLT_MAX}, {NAN, -0.0005f}});
    EXPECT_EQ(heights(floats, RvoArrayValueCode_32f), expected);
    const auto doubles = mapFrom<zPoint3d64f>(2, 2, [&](z64s y, z64s x) {
        // The constant x and y would show up in the result if the wrong component were read.
        return zPoint3d64f{100, 200, mapOf<z32f>(floats).at(y, x)};
    });
    EXPECT_EQ(heights(doubles, 32), expected);

    const Owned<zArray2> points = mapFrom<zPoint3d16s>(1, 2, [](z64s, z64s x) {
        // The z of -32768 is a hole only when z is the component read: x and y of the same point
        // still give 10 and 20, while z gives 30 - 1 = 29.
        return zPoint3d16s{z16s(10 + x), z16s(20 + x), z16s(x ? 30 : -32768)};
    });
    EXPECT_EQ(heights(points, RvoArrayValueCode_Point3d16sX), (Rows<z32s>{{10, 11}}));
    EXPECT_EQ(heights(points, RvoArrayValueCode_Point3d16sY), (Rows<z32s>{{20, 21}}));
    EXPECT_EQ(heights(points, RvoArrayValueCode_Point3d16sZ), (Rows<z32s>{{29, 30}}));
    // The lowest 8-bit value is an ordinary height, unlike the lowest 16-bit one above.
    EXPECT_EQ(heights(mapOfRows<z8s>({{-128, 5}}), RvoArrayValueCode_8s), (Rows<z32s>{{-128, 5}}));
    // 16777217 is 2^24 + 1, which a 32-bit float cannot hold, so a detour through float would
    // change it.
    EXPECT_EQ(heights(mapOfRows<z32s>({{16777217, 5}}), RvoArrayValueCode_32s), (Rows<z32s>{{16777217, 5}}));

    // The conversion succeeds although no pixel is valid. With no lowest height to go by, the
    // pixel gets a fixed, very large value.
    const Owned<RvoSurfaceOmc> empty = omcFrom(mapOfRows<zPoint16s>({{{1, 2}}}), RvoArrayValueCode_Point16s);
    EXPECT_EQ(maskOf(empty), (Rows<z16s>{{0}}));
    EXPECT_EQ(heightsOf(empty), (Rows<z32s>{{2147483645}}));
    RvoSurfaceOmc* refused = nullptr;
    // The elements are three 16-bit numbers, which do not match a code for one 32-bit number.
    EXPECT_LT(RvoSurfaceOmc_Array2ToOmc(&refused, points, unitScale, RvoArrayValueCode_32s), 0);
    EXPECT_EQ(refused, nullptr);
}

TEST(OmcFromImage, TakesTheBrightness) {
    Owned<zImage> image;
    ASSERT_EQ(zImage_Construct(image.out(), xxzRgb_type, 3, 2, nullptr), 1);
    *static_cast<zRgb*>(zImage_Pixel(image, 2, 0)) = {10, 20, 33, 99};
    *static_cast<zRgb*>(zImage_Pixel(image, 0, 1)) = {255, 255, 255, 0};
    Owned<RvoSurfaceOmc> omc;
    ASSERT_EQ(RvoSurfaceOmc_ImageToOmc(omc.out(), image), 1);
    // Brightness is the plain mean of three colours, (10 + 20 + 33) / 3 = 21, and the fourth byte
    // has no influence. Black pixels are valid heights of 0, not holes.
    EXPECT_EQ(heightsOf(omc), (Rows<z32s>{{0, 0, 21}, {255, 0, 0}}));
    EXPECT_EQ(maskOf(omc), (Rows<z16s>{{3, 3, 3}, {3, 3, 3}}));
}

TEST(Omc, ChangesWhatIsValid) {
    const Owned<RvoSurfaceOmc> omc = omcFrom({{99, 100, 150}, {200, 201, none}});
    // Both limits belong to the range, so 100 and 200 stay valid. The second pass shows that
    // repeating the call changes nothing, even though invalid pixels now hold 99.
    for (int times = 0; times < 2; ++times) {
        ASSERT_EQ(RvoSurfaceOmc_SetValidRange(omc, 100, 200), 1);
        EXPECT_EQ(heightsOf(omc), (Rows<z32s>{{99, 100, 150}, {200, 99, 99}}));
        EXPECT_EQ(maskOf(omc), (Rows<z16s>{{0, 3, 3}, {3, 0, 0}}));
    }
    itemsOf<z16s>(RvoSurfaceOmc_MaskMap(omc))[1] = 1;
    // Pixels in state 1 are the ones in question: a second argument of 1 turns them into 3, and 0
    // makes them invalid. Pixels in state 3 stay as they are.
    RvoSurfaceOmc_NormalizeValidArea(omc, 1);
    EXPECT_EQ(maskOf(omc), (Rows<z16s>{{0, 3, 3}, {3, 0, 0}}));
    itemsOf<z16s>(RvoSurfaceOmc_MaskMap(omc))[1] = 1;
    RvoSurfaceOmc_NormalizeValidArea(omc, 0);
    EXPECT_EQ(maskOf(omc), (Rows<z16s>{{0, 0, 3}, {3, 0, 0}}));
    RvoSurfaceOmc_UpdateValidRange(omc);
    // With the pixel of height 100 now invalid, 150 is the lowest valid height.
    EXPECT_EQ(RvoSurfaceOmc_MinZ(omc), 149);
}

// ---- spreading

TEST(OmcResample, KeepsEveryHeightAtItsPlace) {
    const auto plane = [](z64f x, z64f y) { return 1e6 + 1000 * x - 400 * y; }; // of millimetres
    const Owned<RvoSurfaceOmc> omc = omcFrom(mapFrom<z32s>(100, 160,
                                                           [&](z64s y, z64s x) {
                                                               if (y == 50 && x == 80)
                                                                   return 1100000; // 5 mm above
                                                               return z32s(plane(0.1 * x, 0.1 * y));
                                                           }),
                                             RvoArrayValueCode_32s, {0.1, 0.1, 0.0001});
    ASSERT_EQ(RvoSurfaceOmc_Resample(omc, {0.3, 0.2, 0.0001}), 1);
    ASSERT_EQ(RvoSurfaceOmc_DepthSizeX(omc), 56); // 53.3, up to a multiple of 4
    // 100 rows of 0.1 are 10 mm, or 50 rows of 0.2, rounded up to 52.
    ASSERT_EQ(RvoSurfaceOmc_DepthSizeY(omc), 52);
    const auto heights = mapOf<z32s>(RvoSurfaceOmc_Data(omc));
    const auto mask = mapOf<z16s>(RvoSurfaceOmc_MaskMap(omc));
    for (z64s y = 7; y < 44; ++y) // nearer to the border, samples lie on one side only
        for (z64s x = 7; x < 47; ++x) {
            ASSERT_EQ(mask.at(y, x), 1) << y << " " << x;
            // The single high pixel lies at 8 mm, 5 mm, near column 27 and row 25 of the new map
            // and so inside the checked area. A tolerance of 60 steps, 0.006 mm, means it must be
            // dropped rather than averaged in.
            ASSERT_NEAR(heights.at(y, x), plane(0.3 * x, 0.2 * y), 60) << y << " " << x;
        }
    EXPECT_EQ(mask.at(0, 20), 0);
    EXPECT_EQ(heights.at(0, 20), RvoSurfaceOmc_MinZ(omc));
    z32s count = 0;
    // Adding up the mask counts the pixels only because valid ones have state 1 after resampling.
    for (const z16s valid : itemsOf<z16s>(RvoSurfaceOmc_MaskMap(omc))) count += valid;
    EXPECT_EQ(RvoSurfaceOmc_ValidCount(omc), count);

    // Besides zero, negative and NaN steps, 1e-300 would ask for far more columns than any map can
    // have. A refused call must leave the map at its former size.
    for (const z64f bad : {0.0, -0.1, z64f(NAN), 1e-300}) {
        EXPECT_LT(RvoSurfaceOmc_Resample(omc, {bad, 0.2, 1}), 0) << bad;
        EXPECT_EQ(RvoSurfaceOmc_DepthSizeX(omc), 56);
    }
}

TEST(OmcFromCloud, SpreadsPointsOverTheMap) {
    const auto heightAt = [](z64f x, z64f y) { return 20 + 0.5 * x - 0.25 * y; };
    const Owned<zArray2> points = mapFrom<zPoint3d64f>(60, 90, [&](z64s y, z64s x) {
        // A missing point in the middle of the grid; it must not stretch the extent that sets the
        // scale.
        if (y == 30 && x == 30) return zPoint3d64f{-DBL_MAX, -DBL_MAX, -DBL_MAX};
        return zPoint3d64f{5 + 0.1 * x, 7 + 0.2 * y, heightAt(0.1 * x, 0.2 * y)};
    });
    const Owned<RvoSurfaceOmc> omc = omcFrom(points, RvoArrayValueCode_Point3d64f);
    const zPoint3d64f scale = RvoSurfaceOmc_Scale(omc);
    // A cloud sets its own scale, and the unit scale passed by omcFrom is not used. The x extent
    // of 8.9 is shared among 90 columns, the y extent of 11.8 among 60 rows, and the greatest
    // height, 24.45, becomes 32000 steps.
    EXPECT_NEAR(scale.x, 8.9 / 90, 1e-12);
    EXPECT_NEAR(scale.y, 11.8 / 60, 1e-12);
    EXPECT_NEAR(scale.z, heightAt(8.9, 0) / 32000, 1e-12);
    const auto heights = mapOf<z32s>(RvoSurfaceOmc_Data(omc));
    ASSERT_TRUE(heights.rows == 60 && heights.columns == 90);
    // Map positions count from the smallest x and y of the cloud, so the offsets of 5 and 7 do not
    // appear here.
    for (const zPoint32s at : {zPoint32s{20, 10}, {70, 40}, {45, 50}})
        EXPECT_NEAR(heights.at(at.y, at.x) * scale.z, heightAt(at.x * scale.x, at.y * scale.y), 0.03);
    EXPECT_EQ(maskOf(omc)[10][20], 3);
    // The corner stays invalid although a point lies exactly there.
    EXPECT_EQ(maskOf(omc)[0][0], 0);

    Owned<RvoSurfaceOmc> region;
    ASSERT_EQ(RvoSurfaceOmc_Array2ToOmcRoi(region.out(), points, {0.1, 0.1, 0.1}, {{}, {10.3, 7.9, 1}, 0},
                                           RvoArrayValueCode_Point3d64f),
              1);
    // A given region is rounded down to a multiple of 4, unlike in Resample: 10.3 / 0.1 = 103
    // becomes 100, and 79 becomes 76.
    EXPECT_EQ(RvoSurfaceOmc_DepthSizeX(region), 100);
    EXPECT_EQ(RvoSurfaceOmc_DepthSizeY(region), 76);
}

TEST(OmcFromCloud, ShowsTheUpperOfTwoSurfaces) {
    const Owned<zArray2> points = mapFrom<zPoint3d16s>(40, 50, [](z64s y, z64s x) {
        // Rows 2k and 2k + 1 share the same x and y, so every position has one point at 900 and
        // one at 1000. The result must be exactly 1000, not a mean of the two.
        return zPoint3d16s{z16s(x), z16s(y / 2 * 2), z16s(y % 2 ? 1000 : 900)};
    });
    const Owned<RvoSurfaceOmc> omc = omcFrom(points, RvoArrayValueCode_Point3d16s);
    const auto heights = mapOf<z32s>(RvoSurfaceOmc_Data(omc));
    for (z64s y = 10; y < 30; ++y) EXPECT_EQ(heights.at(y, 20), 1000) << y;
    // One unusable coordinate is enough to drop a point, here x in both. A cloud without usable
    // points still gives a map, with all pixels invalid.
    EXPECT_EQ(maskOf(omcFrom(mapOfRows<zPoint3d32f>({{{-FLT_MAX, 0, 0}, {NAN, 1, 2}}}),
                             RvoArrayValueCode_Point3d32f)),
              (Rows<z16s>{{0, 0}}));
}

// ---- pictures

namespace {

class OmcViewTest : public testing::Test {
protected:
    // Colour i is the word i.
    void SetUp() override {
        ASSERT_EQ(makeArray<z32u>(colours, 256), 1);
        z32u next = 0;
        for (z32u& colour : itemsOf<z32u>(colours.get())) colour = next++;
    }
    // Returns the blue byte of each pixel, which is the index of the colour chosen for it. Equal
    // limits, as in view(omc, 0, 0, 0), leave the range to be found from the heights.
    Rows<z32s> view(RvoSurfaceOmc* omc, z64f low, z64f high, z32s flip) {
        Owned<zImage> image;
        EXPECT_EQ(RvoSurfaceOmc_UpdateViewImage(omc, image.out(), colours, low, high, flip), 1);
        const Map<zArgb> pixels = pixelsOf<zArgb>(image);
        Rows<z32s> rows;
        for (z64s y = 0; y < pixels.rows; ++y) {
            rows.emplace_back();
            for (z64s x = 0; x < pixels.columns; ++x) {
                const zArgb pixel = pixels.at(y, x);
                // The words in colours have no alpha, so drawing itself must make the pixels
                // opaque.
                EXPECT_TRUE(pixel.alpha == 255 && pixel.red == 0 && pixel.green == 0);
                rows.back().push_back(pixel.blue);
            }
        }
        return rows;
    }
    Owned<zArray1> colours;
};

}

TEST_F(OmcViewTest, FindsTheRangeOfMostHeights) {
    std::vector<z32s> heights(1000);
    // The lowest and highest 2 % are outliers, and the 960 heights between run from 40200 to
    // 49790.
    for (z32s i = 0; i < 1000; ++i) heights[size_t(i)] = i < 20 ? 0 : i >= 980 ? 100000 : 40000 + 10 * i;
    const Owned<RvoSurfaceOmc> omc = omcFrom({heights});
    RvoSurfaceOmc_UpdateValidRange(omc);
    ASSERT_EQ(RvoSurfaceOmc_SetViewDepthRange(omc), 1);
    const z64f step = RvoSurfaceOmc_Scale(omc).z; // 5 to 95 %, and 15 % of that on both sides
    // The limits are in scaled units, hence the division by step. 5 % and 95 % lie near 40500 and
    // 49500, and 15 % of that span is 1350, so about 39150 and 50850 are expected.
    EXPECT_NEAR(omc->viewRange.low / step, 40500 - 0.15 * 9000, 100);
    EXPECT_NEAR(omc->viewRange.high / step, 49500 + 0.15 * 9000, 100);
}

TEST_F(OmcViewTest, ColoursHeights) {
    const Owned<RvoSurfaceOmc> omc = omcFrom({{0, 64, none}, {255, 300, -5}});
    // Heights outside the limits take the nearest end colour: 300 gives 255 and -5 gives 0. Holes
    // also get colour 0.
    EXPECT_EQ(view(omc, 0, 255, 0), (Rows<z32s>{{0, 64, 0}, {255, 255, 0}}));
    // Flipping swaps the rows and leaves the order within each row alone.
    EXPECT_EQ(view(omc, 0, 255, 1), (Rows<z32s>{{255, 255, 0}, {0, 64, 0}}));
    zImage* image = nullptr;
    Owned<zArray1> few;
    // One colour too few; the call must be refused without making an image.
    ASSERT_EQ(makeArray<z32u>(few, 255), 1);
    EXPECT_LT(RvoSurfaceOmc_UpdateViewImage(omc, &image, few, 0, 1, 0), 0);
    EXPECT_EQ(image, nullptr);
}

TEST_F(OmcViewTest, FindsARangeThatOutliersDoNotStretch) {
    const Owned<RvoSurfaceOmc> omc = omcFrom(mapFrom<z32s>(50, 40, [](z64s y, z64s x) {
        return y == 3 ? z32s(1000000 * x) : z32s(1000 + 20 * y + x); // 2 % outliers
    }));
    const Rows<z32s> colour = view(omc, 0, 0, 0);
    EXPECT_EQ(colour[3][39], 255);
    // Equal heights give a range of zero width, which must still produce a picture. Only its row
    // count is checked, not the colours.
    EXPECT_EQ(view(omcFrom({{7, 7}, {7, none}}), 0, 0, 0).size(), 2u);
    EXPECT_EQ(view(omcFrom({{none, none}}), 0, 0, 0), (Rows<z32s>{{0, 0}}));
    const Rows<z32s> ramp = view(omcFrom(mapFrom<z32s>(1, 1000, [](z64s, z64s x) { return x; })), 0, 0, 0);
    // Over the full range of 0 to 999, height 100 gets about colour 25, 500 about 128 and 900
    // about 230. The bounds leave room for a slightly narrower range.
    EXPECT_LT(ramp[0][100], 30);
    EXPECT_NEAR(ramp[0][500], 128, 2);
    EXPECT_GT(ramp[0][900], 225);
}

TEST_F(OmcViewTest, PlotsWithAScale) {
    const Owned<RvoSurfaceOmc> omc = omcFrom(mapFrom<z32s>(80, 160, [](z64s, z64s x) { return x; }),
                                             RvoArrayValueCode_32s, {0.5, 0.25, 0.001});
    Owned<zArrayList> line;
    ASSERT_EQ(makeList<zPoint32f>(line), 1);
    Owned<zPlot> plot;
    ASSERT_EQ(RvoSurfaceOmc_PlotViewImage(omc, plot.out(), colours, 0.02, 0.07, 1, "mm", 0, line), 1);
    ASSERT_EQ(zPlot_Count(plot), 3);
    EXPECT_STREQ(zPlot_Name(plot, 1), "scale");
    EXPECT_STREQ(zPlot_Name(plot, 2), "");

    zDrawing bar;
    ASSERT_EQ(zGraphic_Drawing(zPlot_Graphic(plot, 0), 1, &bar), 1);
    // The bar is centred: (160 - 90) / 2 = 35 pixels are left on each side, times the x scale of
    // 0.5.
    EXPECT_EQ(bar.rectangles->x, 35 * 0.5f); // 90 pixels of 160
    EXPECT_EQ(bar.rectangles->y, -30);
    EXPECT_EQ(static_cast<zArgb*>(zImage_Pixel(bar.image, 45, 7))->blue, 128);

    std::vector<std::string> texts;
    std::vector<z32f> ticks;
    const zGraphic* const scale = zPlot_Graphic(plot, 1);
    for (z64s i = 0; i < zGraphic_Count(scale); ++i) {
        zDrawing drawing;
        zGraphic_Drawing(scale, i, &drawing);
        if (drawing.kind == zDrawing_String) texts.push_back(drawing.text);
        if (drawing.kind == zDrawing_Polyline) ticks.push_back(drawing.points->x);
    }
    // One title and 11 labels. The limits 0.02 and 0.07 are written in thousandths, so the labels
    // run from 20 to 70.
    ASSERT_EQ(texts.size(), 12u);
    EXPECT_EQ(texts[0], "mm x 10^ -3 ");
    EXPECT_EQ(texts[1], "    20");
    EXPECT_EQ(texts[11], "    70");
    // The bar is 90 * 0.5 = 45 wide and divided into tenths, so the third tick is at 17.5 + 9 =
    // 26.5.
    EXPECT_NEAR(ticks[2], 35 * 0.5 + 45 * 0.2, 1e-4);
}
