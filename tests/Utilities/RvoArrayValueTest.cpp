#include "Utilities/Maps/RvoArrayValue.h"
#include "Maps.h"
#include "Utilities/Maps/ArrayComponent.h"

#include <cfloat>
#include <cmath>

namespace {

constexpr z32s low32 = -2147483648;

TEST(ArrayValueTest, ReadsAndWritesEachComponent) {
    const struct {
        z32s code;
        zType* type;
        z64s place; // of the component, in bytes
        z32f written, readBack;
        z32f missing; // as a plain read gives it
    } cases[] = {
        {0, xxz32f_type, 0, 40000.7f, 40000.7f, -FLT_MAX},
        {1, xxzPoint32f_type, 0, 2.5f, 2.5f, -FLT_MAX},
        {2, xxzPoint32f_type, 4, 2.5f, 2.5f, -FLT_MAX},
        {3, xxzPoint3d32f_type, 0, 2.5f, 2.5f, -FLT_MAX},
        {4, xxzPoint3d32f_type, 4, 2.5f, 2.5f, -FLT_MAX},
        {5, xxzPoint3d32f_type, 8, 2.5f, 2.5f, -FLT_MAX},
        {6, xxz32s_type, 0, -3.7f, -3, z32f(low32)},
        {7, xxzPoint32s_type, 0, 40000.7f, 40000, z32f(low32)},
        {8, xxzPoint32s_type, 4, 40000.7f, 40000, z32f(low32)},
        {9, xxzPoint3d32s_type, 0, 40000.7f, 40000, z32f(low32)},
        {10, xxzPoint3d32s_type, 4, 40000.7f, 40000, z32f(low32)},
        {11, xxzPoint3d32s_type, 8, 40000.7f, 40000, z32f(low32)},
        {12, xxz16s_type, 0, 40000.7f, -25536, -32768},
        {13, xxzPoint16s_type, 0, 40000.7f, -25536, -32768},
        {14, xxzPoint16s_type, 2, 40000.7f, -25536, -32768},
        {15, xxzPoint3d16s_type, 0, 40000.7f, -25536, -32768},
        {16, xxzPoint3d16s_type, 2, 40000.7f, -25536, -32768},
        {17, xxzPoint3d16s_type, 4, 40000.7f, -25536, -32768},
        {18, xxz8s_type, 0, -100, -100, 0},
        {19, xxz8u_type, 0, 300, 44, 0},
        {20, xxzPoint3d16s_type, 4, 40000.7f, -25536, -32768},
        {21, xxzPoint3d32s_type, 8, 40000.7f, -25536, z32f(low32)},
        {22, xxzPoint3d32f_type, 8, 2.5f, 2, -FLT_MAX},
        {23, xxzPoint3d64f_type, 16, 40000.7f, -25536, -INFINITY},
    };
    for (const auto& [code, type, place, written, readBack, missing] : cases) {
        SCOPED_TRACE(code);
        Owned<zArray2> map;
        ASSERT_EQ(zArray2_Construct(map.out(), type, 3, 4, nullptr), 1);
        EXPECT_EQ(RvoGeomCommon_SetArray2Value(map, written, 1, 2, code), 1);
        EXPECT_EQ(RvoGeomCommon_Array2Value(map, 1, 2, code), readBack);
        EXPECT_EQ(RvoGeomCommon_Array2ValueCheckValid(map, 1, 2, code), readBack);
        const char* const bytes = static_cast<const char*>(zArray_Data(map));
        const z64s item = 6 * zArray_ItemSize(map);
        for (z64s i = 0; i < 12 * zArray_ItemSize(map); ++i)
            EXPECT_TRUE(!bytes[i] || (i >= item + place && i < item + place + 8)) << i;

        EXPECT_EQ(RvoGeomCommon_SetInvalidMap(map, code), 1);
        if (code == 0) continue; // stays as it was
        EXPECT_EQ(RvoGeomCommon_Array2Value(map, 2, 3, code), missing);
        EXPECT_EQ(RvoGeomCommon_Array2ValueCheckValid(map, 2, 3, code), missing ? -FLT_MAX : 0);
    }
}

TEST(ArrayValueTest, FillsWholePointsOrOneComponent) {
    const Owned<zArray2> points = mapFrom<zPoint3d16s>(2, 2, [](z64s, z64s) { return zPoint3d16s{1, 2, 3}; });
    const zPoint3d16s& last = mapOf<zPoint3d16s>(points).at(1, 1);
    RvoGeomCommon_SetInvalidMap(points, RvoArrayValueCode_Point3d16sY);
    EXPECT_TRUE(last.x == 1 && last.y == -32768 && last.z == 3);
    RvoGeomCommon_SetInvalidMap(points, RvoArrayValueCode_Point3d16s);
    EXPECT_TRUE(last.x == -32768 && last.y == -32768 && last.z == -32768);

    Owned<zArray2> pairs;
    ASSERT_EQ(makeMap<zPoint64f>(pairs, 2, 2), 1);
    for (const z32s code : {27, 28, -1}) { // nothing to read or write
        EXPECT_EQ(RvoGeomCommon_SetArray2Value(pairs, 5, 1, 1, code), 1);
        EXPECT_EQ(RvoGeomCommon_Array2Value(pairs, 1, 1, code), 0);
        EXPECT_EQ(RvoGeomCommon_Array2ValueCheckValid(pairs, 1, 1, code), -FLT_MAX);
    }
    for (const z32s code : {24, 25, 26, 27}) // whatever the items are
        EXPECT_EQ(withComponent(points, code, [](const auto&) { ADD_FAILURE(); }), 1) << code;
    RvoGeomCommon_SetInvalidMap(pairs, RvoArrayValueCode_Point64f);
    EXPECT_EQ(mapOf<zPoint64f>(pairs).at(1, 1).y, -DBL_MAX);
    EXPECT_NE(RvoGeomCommon_SetInvalidMap(pairs, RvoArrayValueCode_16s), 1); // not such a map
}

TEST(ArrayValueTest, KnowsTheMissingValuesOfBytes) {
    const Owned<zArray2> bytes = mapOfRows<z8u>({{255, 254}}), signedBytes = mapOfRows<z8s>({{-128, -127}});
    EXPECT_EQ(RvoGeomCommon_Array2ValueCheckValid(bytes, 0, 0, RvoArrayValueCode_8u), -FLT_MAX);
    EXPECT_EQ(RvoGeomCommon_Array2ValueCheckValid(bytes, 0, 1, RvoArrayValueCode_8u), 254);
    EXPECT_EQ(RvoGeomCommon_Array2ValueCheckValid(signedBytes, 0, 0, RvoArrayValueCode_8s), -FLT_MAX);
    EXPECT_EQ(RvoGeomCommon_Array2ValueCheckValid(signedBytes, 0, 1, RvoArrayValueCode_8s), -127);
}

TEST(ArrayValueTest, PutsMaskedHeightsBelowTheValidOnes) {
    using Rows = std::vector<std::vector<z32s>>;
    const Owned<zArray2> heights = mapOfRows<z32s>({{100, 50, 7, 3}});
    RvoGeomCommon_SetHeightMapInvalidValue(heights, mapOfRows<z16s>({{1, 1, 0, -1}}));
    EXPECT_EQ(rowsOf<z32s>(heights), (Rows{{100, 50, 49, 3}}));
    RvoGeomCommon_SetHeightMapInvalidValue(heights, mapOfRows<z16s>({{0, 0, 0, 0}}));
    EXPECT_EQ(rowsOf<z32s>(heights), (Rows{{32766, 32766, 32766, 32766}}));
}

TEST(ArrayValueTest, NamesTheItemTypesOfContainers) {
    Owned<zArrayList> list;
    Owned<zArray1> blocks;
    Owned<zString> text;
    ASSERT_EQ(makeList<zPoint3d32f>(list), 1);
    ASSERT_EQ(zArray1_Construct(blocks.out(), zBytes_GetType(12), 3, nullptr), 1);
    ASSERT_EQ(zString_Construct(text.out(), "", nullptr), 1);
    EXPECT_EQ(RvoGeomCommon_ElementValueType(list), RvoElementValueType_Point3d32f);
    EXPECT_EQ(RvoGeomCommon_ElementValueType(mapOfRows<z16s>({{1}})), RvoElementValueType_16s);
    EXPECT_EQ(RvoGeomCommon_ElementValueType(blocks), RvoElementValueType_None);
    EXPECT_EQ(RvoGeomCommon_ElementValueType(text), RvoElementValueType_None);
    EXPECT_EQ(RvoGeomCommon_ElementValueType(nullptr), RvoElementValueType_None);
}

TEST(ArrayValueTest, ScalesColours) {
    zArgb colour;
    RvoGeomCommon_SetArgScaledValue(&colour, 0x12FF8040, 128);
    EXPECT_TRUE(colour.blue == 0x20 && colour.green == 0x40 && colour.red == 0x7F && colour.alpha == 255);
}

}
