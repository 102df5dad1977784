// Settings of items that are switched on or off, and the item's region.
#include "InfoManage/Definitions/RvoElemDefineTables.h"

#include "Platform/Class.h"

namespace {

// clang-format off
constexpr Setting decisions[] = {
    {{502, 503, 505, 506, 5001, 5501, 5508, 5509}, "Use %s"},
    {{2004, 2006}, "Planar environment"},
    {{3513, 4521}, "Remove Form"},
    {{4500, range(4502, 4505), 4508, 4509, 4510, 8513, 8514}, "Use only one segment"},
    {{4519}, "Use Offset Plane"},
    {{5002, 5003, 5502, 5503, 5504, 8518, 8519, 8521, 8522}, "Use Nominal Radius"},
    {{6506, 6509}, "Use Positive Side"},
    {{7003}, "Perform Fine Matching"},
    {{7004}, "Correct Input Data"},
    {{7006, 7007, 7047}, "Use Nominal Distance"},
    {{7013, 7014, 7015}, "Add Fixed Transform"},
    {{range(7024, 7035), 7063, 7064, 7068, 7069, 7070, 7079, 7080}, "Final Calculation"},
    {{7036, 9002}, "Exclude Features"},
    {{7037, 8530}, "Use Ellipse Model"},
    {{7049}, "Use Coarse Matching"},
    {{7051}, "Remove Small Isolated Surfaces"},
    {{7058}, "Flat correction"},
    {{7072}, "Align Target Axis"},
    {{7073}, "Circumscribed Circle"},
    {{7096}, "Change Lateral Resolution"},
    {{8538, 8540}, "Use the Same Parameters"},
    {{8543, 8544}, "Use Group Parameters"},
    {{}, "Decision"},
};

constexpr Setting decisions1[] = {
    {{510, range(7006, 7012), 7047, 7093, 7096}, "Perform Transform"},
    {{1014, 1015}, "Use Planar Alignment"},
    {{2004, 2005, 2006}, "Use Nominal Radius"},
    {{3504}, "Use Template   "},
    {{3513, 4521}, "Remove Outliers"},
    {{4500, range(4502, 4505), range(4507, 4510), 4519, 8513, 8514}, "Use Expanding Semi Plane"},
    {{7004, 7036, 9002}, "Correct region only"},
    {{7013, 7014}, "X Reversed"},
    {{7020}, "Check Multiple Layers"},
    {{7024, 7025, 7028, 7029, 7032, 7033}, "Correct Axes Affinity"},
    {{7026, 7027, 7030, 7031, 7034, 7035}, "Use Dynamic Offset"},
    {{7052}, "Export Part Frames"},
    {{7063, 7064}, "Reset Measurement"},
    {{7069, 7070}, "Use Dynamic Rotation Center"},
    {{7071}, "Use Search Range"},
    {{7072}, "Export Cutting Contours"},
    {{7073}, "Inscribed Circle"},
    {{7081}, "Missing Points Filling"},
    {{7094}, "Use Plane Direction"},
    {{8538}, "Nominal Sa Used"},
    {{8540}, "Nominal Ra Used"},
    {{}, "Decision 1"},
};

constexpr Setting decisions2[] = {
    {{3513, 4521}, "Remove Waviness"},
    {{4500, range(4502, 4505), range(4507, 4510), 4519, 8513, 8514}, "Trimming Border"},
    {{7013}, "Z Reversed"},
    {{7026, 7027, 7030, 7031, 7034, 7035}, "Export Contour"},
    {{7063, 7064}, "Output Gaps Before Motion"},
    {{7073}, "Concave Circles"},
    {{8538}, "Nominal Sq Used"},
    {{8540}, "Nominal Rq Used"},
    {{}, "Decision 2"},
};

constexpr Setting decisions3[] = {
    {{3513, 4521}, "Use S-Filter"},
    {{4500, range(4502, 4510), 4519, 8513, 8514}, "Use Planar Alignment"},
    {{7014}, "Use Continuous Surface"},
    {{7022, 7048, 7052, 7104, 7105, 7106}, "Save Surface to Disk"},
    {{7026, 7027, 7030, 7031, 7034, 7035}, "Use Original Output"},
    {{7073}, "Cylinder Circle"},
    {{}, "Decision 3"},
};

constexpr Setting decisions4[] = {
    {{7049}, "Output Transform Parameter"},
    {{7073}, "Circle Center Ring"},
    {{}, "Decision 4"},
};

constexpr Setting parameters[] = {
    {{7036, 9002}, "Show Advanced Parameters"},
    {{}, "%s Parameters"},
};
constexpr Setting regionParameters[] = {{{}, "%s Parameters"}};
constexpr Setting filterSwitches[] = {{{}, "Filter Enabled"}};
constexpr Setting extraParameters[] = {
    {{positiveBand}, "Show Parameters"},
    {{bowlVolume}, "Show Sliced Volumes"},
};
// clang-format on

zResult showItemSwitch(RvoElemDefine& definition, const RvoElementItem& item, const char* word, z32s on,
                       std::span<const Setting> table) {
    TRY(setItemTexts(definition, item, word, settingFor(table, item).label));
    setSwitch(definition, on);
    return 1;
}

}

#define ITEM_SWITCH(Builder, word, on, table)                                                                \
    zResult RvoElemDefine_Set##Builder(RvoElemDefine* definition, RvoElementItem* item) {                    \
        CHECK(definition);                                                                                   \
        CHECK(item);                                                                                         \
        return showItemSwitch(*definition, *item, word, on, table);                                          \
    }

ITEM_SWITCH(Decision, "Decision", item->block.Decision, decisions)
ITEM_SWITCH(Decision1, "Decision1", item->block.Decision1, decisions1)
ITEM_SWITCH(Decision2, "Decision2", item->block.Decision2, decisions2)
ITEM_SWITCH(Decision3, "Decision3", item->block.Decision3, decisions3)
ITEM_SWITCH(Decision4, "Decision4", item->block.Decision4, decisions4)
// The host opens and closes lists with these.
ITEM_SWITCH(ParameterEditItem, "Edit", 0, parameters)
ITEM_SWITCH(RegionEditEnabled, "Edit", 0, regionParameters)
ITEM_SWITCH(FilterEnabled, "FilterEnabled", 0, filterSwitches)

zResult RvoElemDefine_SetParameterExtra(RvoElemDefine* definition, RvoElementItem* item) {
    CHECK(definition);
    CHECK(item);
    if (!item->ExtraParams || !settingFor(extraParameters, *item).label) return 1;
    const bool isOpen = item->block.Command == bowlVolume && item->block.ExtraDisplyed;
    return showItemSwitch(*definition, *item, "Additional", isOpen, extraParameters);
}

zResult RvoElemDefine_SetRegion3d(RvoElemDefine* definition, RvoElementItem* item) {
    CHECK(definition);
    CHECK(item);
    TRY(setItemTexts(*definition, *item, "", "%s"));
    definition->block.Type = RvoDefineType_Region;
    definition->block.Unit = none;
    return RvoElementItem_RegionValue(item, &definition->block.Reg3dValue);
}
