#include "Definitions.h"

#include <cstring>
#include <functional>

namespace {

using Labels = std::vector<std::string>;

class DefinitionTest : public testing::Test {
protected:
    Owned<RvoElemDefine> definition = makeDefinition();
};

// ---- the record

TEST_F(DefinitionTest, NewDefinitionsAreStoredAsTheyAlwaysWere) {
    const RvoElemDefineParams params = RvoElemDefine_Params(definition);
    z8u bytes[496], expected[496] = {};
    static_assert(sizeof params == sizeof bytes);
    std::memcpy(bytes, &params, sizeof bytes);
    expected[132] = 1;
    EXPECT_EQ(std::memcmp(bytes, expected, sizeof bytes), 0);
    EXPECT_TRUE(labelsOf(definition).empty());
    EXPECT_EQ(RvoElemDefine_OptionsNumber(definition), nullptr);
}

TEST_F(DefinitionTest, CopiesKeepTheirOptionsWhenTheSourceHasNone) {
    const auto source = makeDefinition();
    RvoElemDefine_SetKey(source, -8);
    RvoElemDefine_AddNumberOptions(definition, 2);
    ASSERT_EQ(RvoElemDefine_Assign(definition, source), 1);
    EXPECT_EQ(RvoElemDefine_Key(definition), -8);
    EXPECT_EQ(labelsOf(definition), (Labels{"0", "1"}));

    const auto item = makeItem();
    RvoElementItem_SetCommand(item, RvoCommand_AlignWide);
    ASSERT_EQ(RvoElemDefine_SetSensitivity2(source, item), 1);
    Owned<RvoElemDefine> copy;
    ASSERT_EQ(RvoElemDefine_Clone(source, copy.out()), 1);
    EXPECT_EQ(labelsOf(copy), labelsOf(source));
    EXPECT_EQ(codesOf(copy), (std::vector<z32s>{0, 1, 2, 3}));
    EXPECT_NE(RvoElemDefine_OptionsNumber(copy), RvoElemDefine_OptionsNumber(source));
}

TEST_F(DefinitionTest, ATextMakesItATextSetting) {
    RvoElemDefine_SetType(definition, RvoDefineType_Float);
    RvoElemDefine_SetOptional(definition, 0);
    EXPECT_EQ(RvoElemDefine_SetStringValue(definition, std::string(300, 'x').c_str()), 1);
    EXPECT_EQ(std::strlen(RvoElemDefine_StringValue(definition)), 255u);
    EXPECT_EQ(RvoElemDefine_Type(definition), RvoDefineType_Text);
    EXPECT_EQ(RvoElemDefine_Unit(definition), 2);
    EXPECT_EQ(RvoElemDefine_Optional(definition), 1);
}

// The host's own copy of the record may be old, or filled with anything.
TEST_F(DefinitionTest, OnlyAnotherValueIsAnEdit) {
    const RvoRegion3d box = {.size = {1, 2, 3}};
    RvoElemDefineParams same = RvoElemDefine_Params(definition), other = same;
    same.IsEdited = 1;
    other.FloatValue = 0.5;
    const struct {
        const char* name;
        std::function<void(RvoElemDefine*)> keep, edit;
    } cases[] = {
        {"whole", [](auto* made) { RvoElemDefine_SetIntValue(made, 0); },
         [](auto* made) { RvoElemDefine_SetIntValue(made, 1); }},
        {"number", [](auto* made) { RvoElemDefine_SetFloatValue(made, 0); },
         [](auto* made) { RvoElemDefine_SetFloatValue(made, 1e-9); }},
        {"switch", [](auto* made) { RvoElemDefine_SetBoolValue(made, 0); },
         [](auto* made) { RvoElemDefine_SetBoolValue(made, 1); }},
        {"text", [](auto* made) { RvoElemDefine_SetStringValue(made, ""); },
         [](auto* made) { RvoElemDefine_SetStringValue(made, "a"); }},
        {"box", [](auto* made) { RvoElemDefine_SetUnit(made, 11); },
         [&](auto* made) { RvoElemDefine_SetReg3dValue(made, &box); }},
        {"record", [&](auto* made) { RvoElemDefine_SetParams(made, &same); },
         [&](auto* made) { RvoElemDefine_SetParams(made, &other); }},
    };
    for (const auto& [name, keep, edit] : cases) {
        const auto made = makeDefinition();
        keep(made);
        EXPECT_EQ(RvoElemDefine_Params(made).IsEdited, 0) << name;
        edit(made);
        keep(made); // back to the old value is another one, too
        EXPECT_EQ(RvoElemDefine_Params(made).IsEdited, 1) << name;
    }
}

// ---- options

TEST_F(DefinitionTest, OptionsCountFromTheOffset) {
    const auto optionsOf = [](z32s offset, auto&& add) {
        const auto made = makeDefinition();
        RvoElemDefine_SetOptionOffset(made, offset);
        EXPECT_EQ(add(made.get()), 1);
        return labelsOf(made);
    };
    EXPECT_EQ(optionsOf(-1, [](auto* d) { return RvoElemDefine_AddNumberOptions(d, 3); }),
              (Labels{"-1", "0", "1"}));
    EXPECT_EQ(optionsOf(2, [](auto* d) { return RvoElemDefine_AddIndexedOptions(d, "Level", 2); }),
              (Labels{"Level 2", "Level 3"}));
    EXPECT_EQ(optionsOf(0, [](auto* d) { return RvoElemDefine_AddCountOptions(d, "Thread", 3, 0); }),
              (Labels{"Not used", "1 Thread", "2 Threads"}));
    EXPECT_EQ(optionsOf(0, [](auto* d) { return RvoElemDefine_AddCountOptions(d, "Thread", 1, 1); }),
              (Labels{"Auto Detection"}));
    EXPECT_EQ(optionsOf(5, [](auto* d) { return RvoElemDefine_AddSelectionOptions(d, "Sensor", 2); }),
              (Labels{"Sensor Selection", "Sensor 1", "Sensor 2"}));
    EXPECT_EQ(optionsOf(0, [](auto* d) { return RvoElemDefine_AddSelectionOptions(d, "Sensor", 1); }),
              (Labels{"Sensor Selection", "Sensor"}));
    EXPECT_EQ(optionsOf(0, [](auto* d) { return RvoElemDefine_AddSelectionOptions(d, "Sensor", 0); }),
              (Labels{"Sensor Selection"}));
    EXPECT_EQ(optionsOf(0, [](auto* d) { return RvoElemDefine_AddSelectionOptions(d, "Sensor", -1); }),
              Labels{});
}

// ---- groups

TEST_F(DefinitionTest, UnitsAreChosenFromThoseOfTheirKind) {
    ASSERT_EQ(RvoElemDefine_SetEditUnit(definition, 1, 12), 1);
    EXPECT_EQ(labelsOf(definition), (Labels{"mm", "cm", "dm", "m", "um"}));
    EXPECT_EQ(RvoElemDefine_OptionOffset(definition), 10);
    EXPECT_EQ(RvoElemDefine_IntValue(definition), 2);
    EXPECT_STREQ(RvoElemDefine_Name(definition), "LengthUnits");
    EXPECT_EQ(RvoElemDefine_Key(definition), -1);
    EXPECT_EQ(RvoElemDefine_Visible(definition), 0);

    const auto unknown = makeDefinition();
    ASSERT_EQ(RvoElemDefine_SetEditUnit(unknown, 6, 70), 1);
    EXPECT_STREQ(RvoElemDefine_Label(unknown), "");
    EXPECT_EQ(RvoElemDefine_IntValue(unknown), 70);
}

TEST_F(DefinitionTest, HiddenSettingsStayOffered) {
    RvoElemDefine_SetMode(definition, 1 + 2 + 8);
    ASSERT_EQ(RvoElemDefine_SetFilteringSmmothWindow(definition, 3, 0), 1);
    EXPECT_EQ(RvoElemDefine_Mode(definition), 1 + 8);
    EXPECT_EQ(RvoElemDefine_Key(definition), -2);
    EXPECT_EQ(RvoElemDefine_Ident(definition), 1);
    EXPECT_EQ(RvoElemDefine_IntValue(definition), 2); // the label "3"
    EXPECT_EQ(labelsOf(definition).at(2), "3");
    EXPECT_EQ(labelsOf(definition).size(), 10u);
    ASSERT_EQ(RvoElemDefine_SetFilteringUseSmmoth(definition, 1), 1);
    EXPECT_EQ(RvoElemDefine_Mode(definition), 1 + 2 + 8);
}

TEST_F(DefinitionTest, NoInputFileIsTheFirstOption) {
    ASSERT_EQ(RvoElemDefine_SetInputFileNameList(definition, -1, 0, 1), 1);
    EXPECT_EQ(RvoElemDefine_IntValue(definition), 0);
    EXPECT_EQ(RvoElemDefine_OptionOffset(definition), -1);
    EXPECT_STREQ(RvoElemDefine_Label(definition), "External Files");
    ASSERT_EQ(RvoElemDefine_SetInputFileNameList(definition, 4, 2, 1), 1);
    EXPECT_EQ(RvoElemDefine_IntValue(definition), 5);
    EXPECT_STREQ(RvoElemDefine_Label(definition), "CMM Correction File");
    EXPECT_STREQ(RvoElemDefine_Name(definition), "InputFileNameList");
}

TEST_F(DefinitionTest, SimulatorValuesAreShownInTheirUnit) {
    const struct {
        zResult (*build)(RvoElemDefine*, z64f, z32s);
        z64f value;
        z32s unit, ident;
        const char* name;
        z64f shown;
    } settings[] = {
        {RvoElemDefine_SetSimulatorInputPixelPitch, 0.05, 14, 0, "ProfileResolution", 50},
        {RvoElemDefine_SetSimulationCoordinateY, 25, 11, 11, "simulatorCenterY", 2.5},
        {RvoElemDefine_SetSimulationCoordinateA, 90, 41, 13, "simulatorTiledAngle", 1.5707963267948966},
        {RvoElemDefine_SetSimulationCheckerBoardSpacing, 7, 10, 22, "CheckerboardSpacing", 7},
    };
    for (const auto& setting : settings) {
        ASSERT_EQ(setting.build(definition, setting.value, setting.unit), 1);
        EXPECT_DOUBLE_EQ(RvoElemDefine_FloatValue(definition), setting.shown);
        EXPECT_EQ(RvoElemDefine_Unit(definition), setting.unit);
        EXPECT_EQ(RvoElemDefine_Ident(definition), setting.ident);
        EXPECT_STREQ(RvoElemDefine_Name(definition), setting.name);
        EXPECT_EQ(RvoElemDefine_Type(definition), RvoDefineType_Float);
        EXPECT_EQ(RvoElemDefine_Key(definition), -5);
        EXPECT_EQ(RvoElemDefine_Visible(definition), 1);
    }
    ASSERT_EQ(RvoElemDefine_SetSimulationBodyScaling(definition, 1.5), 1);
    EXPECT_EQ(RvoElemDefine_FloatValue(definition), 1.5);
    EXPECT_EQ(RvoElemDefine_Unit(definition), 2);
}

}
