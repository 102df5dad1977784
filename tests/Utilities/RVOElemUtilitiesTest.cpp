#include "Library.h"

#include "Utilities/Names/RVOElemUtilities.h"

#include <string>

namespace {

template <class Function, class... Arguments> std::string textOf(Function* function, Arguments... arguments) {
    char text[64] = "";
    EXPECT_EQ(function(text, sizeof text, arguments...), 1);
    return text;
}

TEST(ItemVocabularyTest, NamesItemsAndGroups) {
    const char* none = nullptr;
    EXPECT_EQ(textOf(RVOElemUtilities_SetDefaultItemTitle, none, 28), "ConcaveCone");
    EXPECT_EQ(textOf(RVOElemUtilities_SetDefaultItemLabel, none, 28), "Concave Cone");
    EXPECT_EQ(textOf(RVOElemUtilities_SetDefaultItemTitle, none, 22), "Undefined");
    EXPECT_EQ(textOf(RVOElemUtilities_SetDefaultItemTitle, none, -3), "Undefined");
    EXPECT_EQ(textOf(RVOElemUtilities_SetDefaultItemTitle, "Deck", 9), "Deck");
    EXPECT_EQ(textOf(RVOElemUtilities_SetDefaultItemIndexTitle, none, 9, 2), "Plane Group2");
    EXPECT_EQ(textOf(RVOElemUtilities_SetDefaultItemIndexTitle, none, 18, 3), "Undefined Group3");
    EXPECT_EQ(textOf(RVOElemUtilities_SetDefaultItemIndexTitle, none, 18, 0), "Polynomial");
    EXPECT_EQ(textOf(RVOElemUtilities_SetDefaultGroupName, none, 17, 26), "BallBars");
    EXPECT_EQ(textOf(RVOElemUtilities_SetDefaultGroupName, none, 17, 17), "Group");
    EXPECT_EQ(textOf(RVOElemUtilities_SetDefaultGroupLabel, none, 17, 17), "Groups");
    EXPECT_EQ(textOf(RVOElemUtilities_SetDefaultGroupLabel, none, 17, 22), "Undefineds");
    EXPECT_EQ(textOf(RVOElemUtilities_SetDefaultGroupLabel, none, 9, 26), "Plane");
    EXPECT_EQ(textOf(RVOElemUtilities_SetGroupeTitle, "Plane", 0), "Plane Group");
}

TEST(ItemVocabularyTest, LabelsTheItemsOfAGroup) {
    const struct {
        const char* prefix;
        z32s index;
        const char* label;
    } cases[] = {{"Job", 3, "Job Circle3"},
                 {"Job", 0, "Job Circle"},
                 {nullptr, 3, "Circle 3"},
                 {nullptr, -1, "Circle"}};
    for (const auto& [prefix, index, label] : cases) {
        char text[64];
        EXPECT_EQ(RVOElemUtilities_SetItemLabel(prefix, "Circle", text, sizeof text, index), 1);
        EXPECT_STREQ(text, label);
    }
}

TEST(ItemVocabularyTest, LabelsCommands) {
    EXPECT_EQ(textOf(RVOElemUtilities_CommandLabel, RvoCommand_PlaneManual, -1), "Manually defined plane");
    EXPECT_EQ(textOf(RVOElemUtilities_CommandLabel, RvoCommand_PlaneManual, 4), "Manually defined plane 5");
    EXPECT_EQ(textOf(RVOElemUtilities_CommandLabel, RvoCommand_LineFromPoints, 0),
              "Best-Fit line from points  1");
    EXPECT_EQ(textOf(RVOElemUtilities_CommandLabel, RvoCommand_GroupCircles, 2), "Command 8505");
    char text[64] = "unchanged";
    EXPECT_EQ(RVOElemUtilities_CommandLabelFromType(text, sizeof text, 2, 71), 0);
    EXPECT_STREQ(text, "unchanged");
    EXPECT_EQ(RVOElemUtilities_CommandLabelFromType(text, sizeof text, 2, 1), RvoCommand_PointManual);
    EXPECT_STREQ(text, "Manually defined Point");
}

TEST(FeatureVocabularyTest, NamesFeatures) {
    const struct {
        z32s type;
        const char *name, *label;
    } cases[] = {{1, "TiltAngle_5", "Tilt Angle_5"},
                 {29, "distance2D_5", "Distance Parallel_5"},
                 {19, "lineToline_5", "Line-Line Distance_5"},
                 {15, "Unknown_5", "Unknown_5"},
                 {1001, "CalibrationUncertainty_5", "Calibration Uncertainty_5"},
                 {2000, "Unknown_5", "Unknown_5"},
                 {291, "cylinderRefernceHeight_5", "Reference Height_5"}};
    for (const auto& [type, name, label] : cases) {
        EXPECT_EQ(textOf(RVOElemUtilities_DefaultFeatureName, type, 5), name);
        EXPECT_EQ(textOf(RVOElemUtilities_DefaultFeatureLabel, type, 5), label);
    }
    EXPECT_EQ(textOf(RVOElemUtilities_FeatureTypeLabel, 1119), "Feature 1119");
    char text[64] = "old";
    EXPECT_EQ(RVOElemUtilities_FeatureTypeLabel(text, sizeof text, 15), 0);
    EXPECT_STREQ(text, "");
}

TEST(FeatureVocabularyTest, NamesUnits) {
    EXPECT_STREQ(RVOElemUtilities_FeatureUnitLabel(14), "um");
    EXPECT_STREQ(RVOElemUtilities_FeatureUnitLabel(41), "rad");
    for (z32s unit : {0, 2, 15, 99}) EXPECT_STREQ(RVOElemUtilities_FeatureUnitLabel(unit), "");
}

TEST(ItemVocabularyTest, ReadsTheNumberAtTheEndOfAnIdentifier) {
    EXPECT_EQ(RVOElemUtilities_SetTextID_To_z32s("ABC", 3), 11 * 36 + 12);
    EXPECT_EQ(RVOElemUtilities_SetTextID_To_z32s("X00001Z", 7), 36 + 35);
    EXPECT_EQ(RVOElemUtilities_SetTextID_To_z32s("A", 1), 0);
}

TEST(ItemVocabularyTest, GivesAllMarkedPixelsOneValue) {
    Owned<zArray2> mask;
    ASSERT_EQ(makeMap<z16s>(mask, 1, 3), 1);
    const Map<z16s> pixels = mapOf<z16s>(mask);
    pixels.at(0, 0) = -5;
    pixels.at(0, 2) = 7;
    EXPECT_EQ(RVOElemUtilities_ResetMaskMap(mask, 1), 1);
    EXPECT_EQ(pixels.at(0, 0), 1);
    EXPECT_EQ(pixels.at(0, 1), 0);
    EXPECT_EQ(pixels.at(0, 2), 1);
}

}
