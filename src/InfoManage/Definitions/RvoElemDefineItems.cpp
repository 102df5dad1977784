// The builders of an item's settings: each shows what the tables say of an edit slot.
#include "InfoManage/Definitions/RvoElemDefineTables.h"

#include "Platform/Class.h"

#include <algorithm>

// Searches the tables in the order switches, choices, numbers and takes the first row whose slot
// matches. The address returned points into the table itself, so it outlives the temporary list of
// tables.
const ItemSetting* findItemSetting(z32s slot) {
    for (const auto& settings : {itemSwitches, itemChoices, itemNumbers})
        if (const auto found = std::ranges::find(settings, slot, &ItemSetting::slot); found != settings.end())
            return &*found;
    // The builders at the end dereference the result at once, so a slot given to one of them needs
    // a row in one of the three tables.
    return nullptr;
}

// A null word or label leaves that text as it was. The label is itself the format: "%s Width"
// takes in the item's label, "Offset" ignores it, and a literal percent sign in a table's label
// would have to be doubled.
zResult setItemTexts(RvoElemDefine& definition, const RvoElementItem& item, const char* word,
                     const char* label) {
    RvoElemDefineParams& block = definition.block;
    if (word) TRY(zStrPrintf(block.Name, sizeof block.Name, "%s%s", item.block.Name, word));
    return label ? zStrPrintf(block.Label, sizeof block.Label, label, item.block.Label) : 1;
}

static zResult showLabelled(RvoElemDefine& definition, RvoElementItem& item, const ItemSetting& setting,
                            const z32s* units, z32s unit) {
    const Setting* row = &settingFor(setting.labels, item);
    // The angle tables have rows for some commands alone. For the rest the coordinate's mode picks
    // the row, so mode 1 turns the first angle into "Pitch".
    if (!row->label && setting.modes.size()) row = &settingFor(setting.modes, item.block.Coordinate.Mode);
    // The row's name wins over the setting's word because one slot can hold different things:
    // dimension X is named "Radius" for a circle and "Width" for a plane.
    TRY(setItemTexts(definition, item, row->name ? row->name : setting.word, row->label));
    const SettingValue value = setting.read ? setting.read(&item) : SettingValue(0);
    switch (setting.kind.type) {
    case RvoDefineType_Bool:
        setSwitch(definition, value);
        return 1;
    case RvoDefineType_Int:
        return setChoice(definition, value, row->unit, row->options);
    default:
        definition.block.Type = RvoDefineType_Float;
        // With the unit given, the caller's unit applies and the value is set even without a
        // label. Otherwise a row without a label gets no number, and a unit from ofJob upwards is
        // an index: length reads units[RvoUnitSlot_Length].
        if (row->unit == given)
            setNumber(definition, value, unit);
        else if (row->label)
            setNumber(definition, value, row->unit >= ofJob ? units[row->unit - ofJob] : row->unit);
        return 1;
    }
}

zResult showItemSetting(RvoElemDefine* definition, RvoElementItem* item, const ItemSetting& setting,
                        const z32s* units, z32s unit) {
    CHECK(definition, item);
    // Float settings without a unit slot take their unit from the matched row, which may index
    // units, so a null array is refused before anything is written.
    const bool needsUnits = setting.kind.type == RvoDefineType_Float && setting.kind.unitSlot < 0;
    if (needsUnits && !units) return zFailure_BadArgument;
    if (setting.labels.size()) TRY(showLabelled(*definition, *item, setting, units, unit));
    // Runs after the texts are set so that it can replace them, as numberRadius does with the
    // label of the low threshold.
    return setting.complete ? setting.complete(definition, item) : 1;
}

// clang-format off
#define BUILDER(Name, slot)                                                                                  \
    zResult RvoElemDefine_Set##Name(RvoElemDefine* definition, RvoElementItem* item) {                       \
        return showItemSetting(definition, item, *findItemSetting(editSlot##slot), nullptr, none);           \
    }
// These pass no units array, so a float setting without a unit slot would be refused here.
BUILDER(ParameterEditItem, Children) BUILDER(ParameterExtra, ExtraParams)
BUILDER(ParameterReferenceCount, RefItemCount) BUILDER(SearchMode, SearchMode)
BUILDER(DetectionMode, DetectionMode) BUILDER(AngleMaxCount, MaxCount) BUILDER(Sensitivity1, Sensitivity1)
BUILDER(Sensitivity2, Sensitivity2) BUILDER(Sensitivity3, Sensitivity3) BUILDER(Sensitivity4, Sensitivity4)
BUILDER(SearchFilter, Filter) BUILDER(Threshold, Threshold) BUILDER(SearchDetectionOrder, DetectionOrder)
BUILDER(Decision, Decision) BUILDER(Decision1, Decision1) BUILDER(Decision2, Decision2)
BUILDER(Decision3, Decision3) BUILDER(Decision4, Decision4) BUILDER(FilterMode, FilterMode)
BUILDER(FilterEnabled, FilterOn) BUILDER(RegionEditEnabled, Region) BUILDER(Region3d, Box)
BUILDER(DisplayMode, DisplayMode) BUILDER(ProfileMode, ProfileMode) BUILDER(DataSource, DataType)
BUILDER(Status, Status) BUILDER(RefPixelCount, RefPixelCount) BUILDER(AxisOrder, AxisDependence)
BUILDER(SensorIndex, Nominal)

#define IN_UNITS(Name)                                                                                       \
    zResult RvoElemDefine_Set##Name(RvoElemDefine* definition, RvoElementItem* item, const z32s* units) {    \
        return showItemSetting(definition, item, *findItemSetting(editSlot##Name), units, none);             \
    }
IN_UNITS(StartAngle) IN_UNITS(AngleMax) IN_UNITS(AngleMin) IN_UNITS(FilterWidth) IN_UNITS(LowThreshold)
IN_UNITS(HighThreshold)

#define IN_UNIT(Name, slot)                                                                                  \
    zResult RvoElemDefine_Set##Name(RvoElemDefine* definition, RvoElementItem* item, z32s unit) {            \
        return showItemSetting(definition, item, *findItemSetting(editSlot##slot), nullptr, unit);           \
    }
#define SIZE(Name) IN_UNIT(Name##X, Name##X) IN_UNIT(Name##Y, Name##X + 1) IN_UNIT(Name##Z, Name##X + 2)
#define POSE(Name)                                                                                           \
    SIZE(Name) IN_UNIT(Name##A, Name##X + 3) IN_UNIT(Name##B, Name##X + 4) IN_UNIT(Name##C, Name##X + 5)
POSE(Coordinate) SIZE(Dimension) POSE(ReferenceCoord) SIZE(ReferenceDim) POSE(NominalCoord) SIZE(NominalDim)
IN_UNIT(Deviation, Deviation) IN_UNIT(ReferenceDev, RefDev) IN_UNIT(VerifyIndicator, VerifyIndicator)
