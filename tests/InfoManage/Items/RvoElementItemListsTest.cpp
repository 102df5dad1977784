#include "Items.h"

#include <cstring>
#include <limits>
#include <vector>

namespace {

class ItemListsTest : public testing::Test {
protected:
    // A block as it comes from a file.
    void describe(z8u kind, z8u type, z32s size, z32s dim1, z32s dim2) {
        RvoElementItemParams params = RvoElementItem_Params(item);
        params.ProfileKind = kind;
        params.ProfileDataType = type;
        params.ProfileDataSize = size;
        params.ProfileDim1 = dim1;
        params.ProfileDim2 = dim2;
        RvoElementItem_SetParams(item, &params);
    }

    Owned<RvoElementItem> item = makeItem();
};

TEST_F(ItemListsTest, CodesNameTypes) {
    const std::pair<z32s, z32s> sizes[] = {
        {0, 0},    {1, 4},    {2, 1},   {9, 8},   {14, 8},  {16, 6},   {19, 24},  {20, 0}, {49, 0}, {50, 32},
        {51, 756}, {52, 168}, {53, 56}, {54, 96}, {55, 24}, {56, 192}, {57, 280}, {58, 0}, {-1, 0}};
    for (const auto& [code, size] : sizes) {
        EXPECT_EQ(RvoElementItem_DataTypeSize(code), size) << code;
        EXPECT_EQ(RvoElementItem_IsDataTypeValid(code), size > 0) << code;
    }
}

TEST_F(ItemListsTest, ExtraParametersBringTheirType) {
    const auto typeOfList = [&](zArrayList* list) {
        EXPECT_EQ(RvoElementItem_SetExtraParams(item, list), 1);
        return RvoElementItem_ExtraType(item);
    };
    struct Unknown {
        char bytes[33];
    };
    EXPECT_EQ(typeOfList(newList<z32s>({1})), 7); // not 1, which has the same size
    EXPECT_EQ(typeOfList(newList<z32f>({1})), 10);
    EXPECT_EQ(typeOfList(newList<RvoCoordinate>({{}})), 53);
    EXPECT_EQ(RvoElementItem_IsExtraTypeValid(item, 1), 1);
    EXPECT_EQ(typeOfList(nullptr), 53);
    EXPECT_EQ(RvoElementItem_IsExtraTypeValid(item, 1), 0);
    EXPECT_EQ(RvoElementItem_IsExtraTypeValid(item, 0), 1);
    EXPECT_EQ(typeOfList(newList<Unknown>({{}})), 0);

    typeOfList(newList<z32s>({1}));
    RvoElementItem_SetExtraType(item, 11); // of 8 bytes: a file would have bytes from behind the list
    EXPECT_EQ(RvoElementItem_IsExtraTypeValid(item, 1), 0);
}

TEST_F(ItemListsTest, ExtraListsAreMadeFromCodes) {
    ASSERT_EQ(RvoElementItem_CreateExtraType(item, 53, -1), 1);
    EXPECT_EQ(zType_Size(zArrayList_ItemType(RvoElementItem_ExtraParams(item))), 56);
    ASSERT_EQ(RvoElementItem_CreateReferenceExtraType(item, 18, 4), 1);
    EXPECT_NE(RvoElementItem_ReferenceExtraParams(item), nullptr);
    EXPECT_EQ(RvoElementItem_CreateExtraType(item, 25, 0), 0);
    EXPECT_EQ(RvoElementItem_ExtraParams(item), nullptr);
    EXPECT_EQ(RvoElementItem_ExtraType(item), 25);
}

TEST_F(ItemListsTest, ProfilesAreDescribedForFiles) {
    zArray2* map = nullptr;
    ASSERT_EQ(zArray2_Construct(&map, xxz64f_type, 5, 7, nullptr), 1);
    ASSERT_EQ(RvoElementItem_SetProfileData(item, map, RvoItemDataType_z64f), 1);
    const RvoElementItemParams params = RvoElementItem_Params(item);
    EXPECT_EQ(params.ProfileKind, RvoProfileContainer_Array2);
    EXPECT_EQ(params.ProfileDim1, 7);
    EXPECT_EQ(params.ProfileDim2, 5);
    EXPECT_EQ(params.ProfileDataSize, 280);
    EXPECT_EQ(RvoElementItem_CheckProfileData(item, 1000), 1280u);
    EXPECT_EQ(RvoElementItem_Params(item).ProfileDataOffset, 1000);
    EXPECT_EQ(RvoElementItem_ProfileArrayCount(item), 35);
    EXPECT_EQ(RvoElementItem_ProfileArrayData(item), zArray_Data(map));
    EXPECT_EQ(RvoElementItem_IsProlfileTypeValid(item, 1), 1);
    RvoElementItem_SetProfileDataType(item, RvoItemDataType_z32f); // not the map's
    EXPECT_EQ(RvoElementItem_IsProlfileTypeValid(item, 1), 0);
}

TEST_F(ItemListsTest, EmptyAndForeignProfilesAreKeptButRefused) {
    zArrayList* empty = newList<z64f>({});
    EXPECT_EQ(RvoElementItem_SetProfileData(item, empty, RvoItemDataType_z64f), 0);
    EXPECT_EQ(RvoElementItem_ProfileData(item), empty);
    EXPECT_EQ(RvoElementItem_IsProlfileTypeValid(item, 1), 0);
    zString* text = nullptr;
    ASSERT_EQ(zString_Construct(&text, "profile", nullptr), 1);
    EXPECT_EQ(RvoElementItem_SetProfileData(item, text, RvoItemDataType_z64f), 0);
    EXPECT_EQ(RvoElementItem_ProfileData(item), text);
    EXPECT_EQ(RvoElementItem_ProfileArrayCount(item), 0);
}

TEST_F(ItemListsTest, ProfilesAreReadOnlyAsWhatTheyAre) {
    RvoElementItem_SetProfileData(item, newList<z64f>({1, 2}), RvoItemDataType_z64f);
    describe(RvoProfileContainer_Array1, 11, 16, 2, 0);
    EXPECT_EQ(RvoElementItem_ProfileArrayCount(item), 0);
    EXPECT_EQ(RvoElementItem_ProfileArrayData(item), nullptr);
}

TEST_F(ItemListsTest, ProfilesComeBackFromBytes) {
    const z16s bytes[] = {1, 2, 3, 4, 5, 6};
    const struct {
        z8u kind;
        z32s size, dim1, dim2;
        z64s count; // -1: no profile
    } cases[] = {
        {1, 12, 0, 0, 6},  {1, 11, 0, 0, 5},
        {2, 12, 6, 0, 6},  {3, 12, 3, 2, 6},
        {4, 12, 2, 1, 6},  // 3 x 1 x 2
        {2, 12, 5, 0, -1}, // damaged ones
        {3, 12, 2, 2, -1}, {3, 12, -3, -2, -1},
        {3, 0, 0, 5, -1},  {2, -12, -6, 0, -1},
        {1, -2, 0, 0, -1}, {3, 12, 0x40000001, 0x40000001, -1},
        {4, 12, 0, 1, -1}, {0, 12, 6, 0, -1},
        {9, 12, 6, 0, -1}, {4, 12, std::numeric_limits<z32s>::max(), 3, 0},
    };
    for (const auto& is : cases) {
        SCOPED_TRACE(testing::Message()
                     << z32s(is.kind) << ' ' << is.size << ' ' << is.dim1 << ' ' << is.dim2);
        describe(is.kind, RvoItemDataType_z16s, is.size, is.dim1, is.dim2);
        EXPECT_EQ(RvoElementItem_CopyProfileToItem(item, bytes), 1);
        EXPECT_EQ(RvoElementItem_ProfileData(item) != nullptr, is.count >= 0);
        EXPECT_EQ(RvoElementItem_ProfileArrayCount(item), std::max<z64s>(is.count, 0));
        const auto* values = static_cast<z16s*>(RvoElementItem_ProfileArrayData(item));
        for (z64s i = 0; i < is.count; ++i) EXPECT_EQ(values[i], i + 1);
    }
}

TEST_F(ItemListsTest, ExtraParametersComeBackFromBytes) {
    RvoCoordinate records[2] = {{.X = 1}, {.X = 2}};
    RvoElementItemParams params = RvoElementItem_Params(item);
    params.ExtraType = 53;
    params.ExtraDataSize = 100; // the second record isn't whole
    RvoElementItem_SetParams(item, &params);
    ASSERT_EQ(RvoElementItem_AddExtraItems(item, records), 1);
    const Items<RvoCoordinate> restored = itemsOf<RvoCoordinate>(RvoElementItem_ExtraParams(item));
    ASSERT_EQ(restored.count, 1);
    EXPECT_EQ(restored[0].X, 1);

    params.ExtraDataSize = -56;
    RvoElementItem_SetParams(item, &params);
    EXPECT_NE(RvoElementItem_AddExtraItems(item, records), 1);
    params.ExtraType = 30;
    params.ExtraDataSize = 56;
    RvoElementItem_SetParams(item, &params);
    EXPECT_EQ(RvoElementItem_AddExtraItems(item, records), 1);
    EXPECT_EQ(RvoElementItem_ExtraParams(item), nullptr);
}

// ---- references

TEST_F(ItemListsTest, TheReferenceIsACopyOfTheMeasurement) {
    zArrayList* profile = newList<z64f>({1, 2, 3});
    RvoElementItem_SetProfileData(item, profile, RvoItemDataType_z64f);
    RvoElementItem_SetExtraParams(item, newList<z32s>({4}));
    RvoElementItem_SetDimension(item, {10, 20, 30});
    RvoElementItem_SetDeviation(item, 0.5);
    ASSERT_EQ(RvoElementItem_CopyToReference(item), 1);
    EXPECT_EQ(RvoElementItem_ReferenceProfileData(item), nullptr); // nothing was measured

    RvoElementItem_SetMeasureStatus(item, 1);
    ASSERT_EQ(RvoElementItem_CopyToReference(item), 1);
    EXPECT_EQ(RvoElementItem_ProfileData(item), profile);
    const auto* reference = static_cast<zArrayList*>(RvoElementItem_ReferenceProfileData(item));
    ASSERT_NE(reference, profile);
    EXPECT_EQ(itemsOf<z64f>(reference)[2], 3);
    EXPECT_EQ(itemsOf<z32s>(RvoElementItem_ReferenceExtraParams(item))[0], 4);
    EXPECT_EQ(itemsOf<z32s>(RvoElementItem_ExtraParams(item))[0], 4);
    EXPECT_EQ(RvoElementItem_ReferenceDim(item).y, 20);
    EXPECT_EQ(RvoElementItem_RefDev(item), 0.5);

    RvoElementItem_ClearMeasurement(item);
    EXPECT_EQ(RvoElementItem_ProfileData(item), nullptr);
    EXPECT_EQ(RvoElementItem_Status(item), RvoItemStatus_Reference);
    RvoElementItem_ClearReference(item);
    EXPECT_EQ(RvoElementItem_ReferenceProfileData(item), nullptr);
    EXPECT_EQ(RvoElementItem_Status(item), 0);
    EXPECT_EQ(RvoElementItem_ReferenceDim(item).y, 20);
}

}
