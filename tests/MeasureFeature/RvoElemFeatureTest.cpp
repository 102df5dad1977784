#include "MeasureFeature/Features.h"

#include <array>

namespace {

TEST(ElemFeatureTest, KeepsTheLargerLimitAsItsTolerance) {
    const auto feature = makeFeature(0);
    const auto limits = [&] {
        return std::array{RvoElemFeature_Tolerance(feature), RvoElemFeature_TolMax(feature),
                          RvoElemFeature_TolMin(feature)};
    };
    RvoElemFeature_SetTolerance(feature, -0.5);
    EXPECT_EQ(limits(), (std::array{0.5, 0.5, -0.5}));
    RvoElemFeature_SetTolMax(feature, 0.2);
    EXPECT_EQ(limits(), (std::array{0.5, 0.2, -0.5}));
    RvoElemFeature_SetTolMin(feature, -0.1);
    EXPECT_EQ(limits(), (std::array{0.2, 0.2, -0.1}));
}

TEST(ElemFeatureTest, KeepsItsStatusInOneByte) {
    const auto feature = makeFeature(0);
    EXPECT_EQ(RvoElemFeature_Status(feature), 0x40);
    RvoElemFeature_SetValue(feature, 7);
    RvoElemFeature_CopyToReference(feature); // isn't measured yet
    RvoElemFeature_SetMeasureStatus(feature, 1);
    EXPECT_EQ(RvoElemFeature_Status(feature), 0x49);
    RvoElemFeature_SetMeasureStatus(feature, 0);
    EXPECT_EQ(RvoElemFeature_Status(feature), 0x48);
    RvoElemFeature_SetMeasureStatus(feature, 1);
    RvoElemFeature_CopyToReference(feature);
    EXPECT_EQ(RvoElemFeature_RefValue(feature), 7);
    RvoElemFeature_SetHiddenStatus(feature, 5);
    RvoElemFeature_SetActiveStatus(feature, 1);
    RvoElemFeature_SetUseStatus(feature, 0);
    EXPECT_EQ(RvoElemFeature_Status(feature), 0xAB);
    EXPECT_EQ(RvoElemFeature_IsHidden(feature), 1);
    EXPECT_EQ(RvoElemFeature_IsActive(feature), 1);
    EXPECT_EQ(RvoElemFeature_TemplateExists(feature), 2);
}

TEST(ElemFeatureTest, FindsUsedReferencesOfAType) {
    const auto line = makeItem(RvoItemType_Line), point = makeItem(RvoItemType_Point),
               unused = makeItem(RvoItemType_Line), second = makeItem(RvoItemType_Line);
    RvoElementItem_SetItemUsed(unused, 0);
    const auto feature = makeFeature(0, {line, nullptr, point, unused, second});
    EXPECT_EQ(RvoElemFeature_ReferenceItem(feature, RvoItemType_Line, 1), second.get());
    EXPECT_EQ(RvoElemFeature_ReferenceItem(feature, RvoItemType_Line, 2), nullptr);
}

TEST(ElemFeatureTest, CopiesWhatIsStored) {
    const auto item = makeItem();
    const auto source = makeFeature(33, {item}), copy = makeFeature(2);
    const RvoAuxiliaryLine line = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}, 10, 3, {}};
    RvoElemFeature_SetAuxiliaryLine(source, &line);
    for (z16s id : {5, 9}) zArrayList_Add(RvoElemFeature_RefIndexTab(source), &id);
    ASSERT_EQ(RvoElemFeature_Assign(copy, source), 1);
    EXPECT_EQ(RvoElemFeature_Type(copy), 33);
    EXPECT_EQ(RvoElemFeature_AuxiliaryLine(copy).middle.y, 8);
    EXPECT_EQ(itemsOf<z16s>(RvoElemFeature_RefIndexTab(copy))[1], 9);
    EXPECT_EQ(zArrayList_Count(RvoElemFeature_RefTab(copy)), 0);

    // a source without IDs leaves the copy's
    ASSERT_EQ(RvoElemFeature_Assign(copy, makeFeature(7)), 1);
    EXPECT_EQ(zArrayList_Count(RvoElemFeature_RefIndexTab(copy)), 2);
}

TEST(ElemFeatureTest, CollectsValuesWhileThatIsSwitchedOn) {
    const auto feature = makeFeature(0);
    EXPECT_EQ(RvoElemFeature_ValueList(feature), nullptr);
    ASSERT_EQ(RvoElemFeature_SetUseArrayedValues(feature, 1), 1);
    const z64f value = 3;
    zArrayList_Add(RvoElemFeature_ValueList(feature), &value);
    ASSERT_EQ(RvoElemFeature_SetUseArrayedValues(feature, 1), 1);
    EXPECT_EQ(zArrayList_Count(RvoElemFeature_ValueList(feature)), 0);
    ASSERT_EQ(RvoElemFeature_SetUseArrayedValues(feature, 0), 1);
    EXPECT_EQ(RvoElemFeature_UseArrayedValues(feature), 0);
}

}
