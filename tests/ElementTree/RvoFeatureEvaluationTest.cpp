#include "InfoManage/Features/FeatureJob.h"

#include "ElementTree/RvoFeatureEvaluation.h"

namespace {

TEST(FeatureEvaluationTest, EvaluatesOpenFeaturesOnly) {
    FeatureJob element;
    RvoElementItem* item = element.addItem(RvoItemType_Point);
    RvoElementItem_SetMeasureStatus(item, 1);
    RvoElementItem_SetCoordinateX(item, 3);
    RvoElemFeature* feature = element.addFeatureOver({item}, RvoFeatureType_PositionX);
    const struct {
        z32s status;
        z64f value;
    } cases[] = {{0, 0},
                 {RvoFeatureStatus_Used | RvoFeatureStatus_Processed, 0},
                 {RvoFeatureStatus_Used | RvoFeatureStatus_Measured, 0},
                 {RvoFeatureStatus_Used, 3}};
    for (const auto& [status, value] : cases) {
        RvoElemFeature_SetStatusValue(feature, status);
        ASSERT_EQ(RvoElement_EvaluateFeature(element, feature), 1);
        EXPECT_EQ(RvoElemFeature_Value(feature), value) << status;
    }
}

// Two planes with every number different, so that each type shows which evaluator it went to.
TEST(FeatureEvaluationTest, GoesByTheFeatureType) {
    FeatureJob element;
    RvoElementItem* items[2];
    for (RvoElementItem*& item : items) {
        item = element.addItem(RvoItemType_Plane);
        RvoElementItem_SetMeasureStatus(item, 1);
        RvoElementItem_SetDimension(item, {20, 30, 40});
        RvoElementItem_SetDeviation(item, 0.5);
        RvoElementItem_SetRefDev(item, 0.25);
    }
    RvoElementItem_SetCoordinate(items[1], {.X = 3, .Y = 4, .Z = 12});
    ASSERT_EQ(RvoElementItem_SetExtraParams(items[0], nullptr), 1);
    ASSERT_EQ(RvoElementItem_CreateExtraType(items[0], RvoItemDataType_z32f, 89), 1);
    for (z32f i = 0; i < 89; ++i) zArrayList_Add(RvoElementItem_ExtraParams(items[0]), &i);

    constexpr z64f none = -1;
    const struct {
        z32s type;
        z64f value;
    } cases[] = {{0, none},    {7, none},   {8, 20},     {11, 15},    {14, 40},    {20, 12},    {23, 0},
                 {26, 12},     {31, 13},    {33, 0},     {39, 3},     {40, 4},     {41, 12},    {65, none},
                 {92, 1},      {106, 1},    {108, 12},   {109, 0.5},  {110, 0.5},  {111, 0},    {131, 20},
                 {132, 0.25},  {166, none}, {145, 30},   {167, none}, {183, 15},   {184, none}, {185, 0},
                 {237, 52},    {273, 88},   {274, none}, {276, none}, {277, 0.25}, {999, none}, {1001, 0.5},
                 {1297, none}, {-5, none}};
    for (const auto& [type, value] : cases) {
        RvoElemFeature* feature = element.addFeatureOver({items[0], items[1]}, type, none);
        ASSERT_EQ(RvoElement_EvaluateFeature(element, feature), 1);
        EXPECT_NEAR(RvoElemFeature_Value(feature), value, 1e-9) << type;
        EXPECT_EQ(RvoElemFeature_IsMeasured(feature) != 0, value != none) << type;
    }
}

TEST(FeatureEvaluationTest, ShowsPublishedSettingsAsTheyAre) {
    FeatureJob element;
    RvoElementItem* item = element.addItem(RvoItemType_Plane);
    ASSERT_EQ(RvoElement_AddElementDefineFeature(element, nullptr, 0, 9, 0), 1);
    RvoElementItem_SetSensitivity2(item, 6);
    RvoElemFeature* feature = element.features()[0];
    ASSERT_EQ(RvoElement_EvaluateFeature(element, feature), 1);
    EXPECT_TRUE(RvoElemFeature_IsMeasured(feature));
    EXPECT_EQ(RvoElemFeature_Value(feature), 6);
}

}
