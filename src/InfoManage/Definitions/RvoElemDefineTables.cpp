#include "InfoManage/Definitions/RvoElemDefineTables.h"

#include "Platform/Class.h"
#include "Utilities/Names/RvoGeomUnits.h"

#include <algorithm>
#include <cstdarg>
#include <string_view>

namespace {

// As many as a stored map can count.
constexpr z32s mostOptions = 0xFFFF;

constexpr Setting unlisted = {{}, nullptr};

// Calls add(number) for the numbers from `first` on.
template <class Add> zResult addSeries(z32s first, z32s count, Add&& add) {
    for (z32s i = 0; i < std::min(count, mostOptions); ++i) TRY(add(first + i));
    return 1;
}

const Setting& firstRow(std::span<const Setting> table, z32s code, z32s otherCode) {
    for (const Setting& row : table) {
        if (row.codes.size() == 0) return row;
        for (const CodeRange& codes : row.codes)
            if (codes.has(code) || codes.has(otherCode)) return row;
    }
    return unlisted;
}

// The text, the unit and the options: from the row of the setting, if it has one of this type.
Setting textsOf(const SettingGroup& group, SettingIdent ident, RvoDefineType type) {
    const Setting& own = settingFor(group.settings, ident.code);
    if (own.label) return own;
    const auto rowOf = [=](z32s key) {
        const JobSetting* const row = findSetting(key, ident.ident);
        return row && row->kind.type == type ? row : nullptr;
    };
    const JobSetting* row = rowOf(group.key);
    for (const z32s key : group.alike)
        if (!row) row = rowOf(key);
    if (!row) return own;
    const SettingKind& kind = row->kind;
    return {{}, row->label, type == RvoDefineType_Float ? given : kind.unit, kind.options, kind.name};
}

// "{axis} Tilt Angle", "Origin X {number}"
zResult setLabel(RvoElemDefine& definition, std::string_view label, SettingIdent ident) {
    constexpr std::string_view axis = "{axis} ", move = "{AXIS} ", number = " {number}";
    constexpr const char* words[] = {"X", "Y", "Z", "R", "Rx", "Ry", "X1", "X2", "YY", "SY", "Robot"};
    constexpr const char* moveWords[] = {"X", "Y", "Z", "R", "RX", "RY", "X1", "X2", "YY", "SY", "Robot"};
    zText64& text = definition.block.Label;
    const bool isMove = label.starts_with(move);
    if (isMove || label.starts_with(axis)) {
        label.remove_prefix(axis.size());
        const bool isAxis = ident.index >= 0 && ident.index < z32s(std::size(words));
        const char* word = isAxis ? (isMove ? moveWords : words)[ident.index] : "";
        return zStrPrintf(text, sizeof text, "%s%s%s", word, isAxis ? " " : "", label.data());
    }
    if (!label.ends_with(number)) return RvoElemDefine_SetLabel(&definition, label.data());
    const int length = int(label.size() - number.size());
    return ident.count > 1 ? zStrPrintf(text, sizeof text, "%.*s %d", length, label.data(), ident.index + 1)
                           : zStrPrintf(text, sizeof text, "%.*s", length, label.data());
}

zResult startSetting(RvoElemDefine& definition, const SettingGroup& group, SettingIdent ident,
                     const Setting& texts, z32s visible) {
    setPlace(definition, group.key, ident.ident, visible);
    if (group.word) {
        RvoElemDefineParams& block = definition.block;
        const z64s number = group.isWordShared ? z64s(ident.ident) * 50 - group.key : ident.ident;
        TRY(zStrPrintf(block.Name, sizeof block.Name, "%s%d", group.word, z32s(number)));
        TRY(RvoElemDefine_SetLabel(&definition, block.Name));
    }
    if (texts.name) TRY(RvoElemDefine_SetName(&definition, texts.name));
    return texts.label ? setLabel(definition, texts.label, ident) : 1;
}

}

const Setting& settingFor(std::span<const Setting> table, z32s code) { return firstRow(table, code, code); }

const Setting& settingFor(std::span<const Setting> table, const RvoElementItem& item) {
    return firstRow(table, item.block.Command, item.block.Type);
}

// ---- groups

zResult showSwitch(RvoElemDefine* definition, const SettingGroup& group, SettingIdent ident, z32s on,
                   z32s visible) {
    CHECK(definition);
    const Setting texts = textsOf(group, ident, RvoDefineType_Bool);
    TRY(startSetting(*definition, group, ident, texts, visible));
    setSwitch(*definition, on);
    definition->block.Unit = texts.unit;
    return 1;
}

zResult showChoice(RvoElemDefine* definition, const SettingGroup& group, SettingIdent ident, z32s value,
                   z32s visible) {
    CHECK(definition);
    const Setting texts = textsOf(group, ident, RvoDefineType_Int);
    TRY(startSetting(*definition, group, ident, texts, visible));
    return setChoice(*definition, value, texts.unit, texts.options);
}

zResult showText(RvoElemDefine* definition, const SettingGroup& group, SettingIdent ident, const char* text,
                 z32s visible) {
    CHECK(definition);
    const Setting texts = textsOf(group, ident, RvoDefineType_Text);
    TRY(startSetting(*definition, group, ident, texts, visible));
    RvoElemDefineParams& block = definition->block;
    block.Type = RvoDefineType_Text;
    return zStrCopy(block.StringValue, sizeof block.StringValue, text);
}

zResult showConverted(RvoElemDefine* definition, const SettingGroup& group, SettingIdent ident, z64f value,
                      z32s unit, z32s visible) {
    CHECK(definition);
    const Setting texts = textsOf(group, ident, RvoDefineType_Float);
    TRY(startSetting(*definition, group, ident, texts, visible));
    RvoElemDefineParams& block = definition->block;
    block.Type = RvoDefineType_Float;
    block.Unit = unit;
    block.FloatValue = value;
    return 1;
}

zResult showNumber(RvoElemDefine* definition, const SettingGroup& group, SettingIdent ident, z64f value,
                   z32s unit, z32s visible) {
    CHECK(definition);
    const Setting texts = textsOf(group, ident, RvoDefineType_Float);
    TRY(startSetting(*definition, group, ident, texts, visible));
    setNumber(*definition, value, texts.unit == given ? unit : texts.unit);
    return 1;
}

// ---- steps

void setPlace(RvoElemDefine& definition, z32s key, z32s ident, z32s visible) {
    RvoElemDefineParams& block = definition.block;
    block.Key = key;
    block.Ident = ident;
    block.Optional = 1;
    block.OptionOffset = 0;
    block.Visible = visible;
    block.Mode =
        z8u(visible ? block.Mode | RvoEditSlot_Offered | RvoEditSlot_Shown : block.Mode & ~RvoEditSlot_Shown);
}

zResult setTexts(RvoElemDefine& definition, const char* name, const char* label) {
    if (name) TRY(RvoElemDefine_SetName(&definition, name));
    return label ? RvoElemDefine_SetLabel(&definition, label) : 1;
}

void setSwitch(RvoElemDefine& definition, z32s on) {
    definition.block.Type = RvoDefineType_Bool;
    definition.block.Unit = none;
    definition.block.BoolValue = on;
}

void setNumber(RvoElemDefine& definition, z64f value, z32s unit) {
    definition.block.Type = RvoDefineType_Float;
    definition.block.Unit = unit;
    definition.block.FloatValue = RvoGeomCommon_FeatureUnitConversion(value, z32u(unit));
}

zResult setChoice(RvoElemDefine& definition, z32s value, z32s unit, const SettingOptions& options) {
    RvoElemDefineParams& block = definition.block;
    block.Type = RvoDefineType_Int;
    block.Unit = unit;
    block.OptionOffset = z16s(options.offset);
    block.IntValue = z32s(z64s(value) - options.offset);
    return addOptions(definition, options);
}

// ---- options

zResult startCodes(RvoElemDefine& definition) {
    if (definition.OptionsNumber) return zArrayList_Clear(definition.OptionsNumber);
    return makeList<z32s>(definition.OptionsNumber);
}

zResult addOption(RvoElemDefine& definition, const char* label) {
    return addFormatted(definition, "%s", label);
}

zResult addOption(RvoElemDefine& definition, const char* label, z32s code) {
    TRY(addOption(definition, label));
    return zArrayList_Add(definition.OptionsNumber, &code);
}

zResult addFormatted(RvoElemDefine& definition, const char* format, ...) {
    zText64 text = "";
    va_list values;
    va_start(values, format);
    const zResult status = zStrPrintfV(text, sizeof text, format, values);
    va_end(values);
    TRY(status);
    return zArrayList_Add(definition.OptionsInt, &text);
}

zResult addNumbered(RvoElemDefine& definition, const char* word, z32s first, z32s count) {
    return addSeries(first, count,
                     [&](z32s number) { return addFormatted(definition, "%s %d", word, number); });
}

zResult addOffered(RvoElemDefine& definition, const SettingOptions& options, z32s bits, z32s first) {
    for (const SettingOption& option : options.list)
        if (bits >> (option.code - first) & 1) TRY(addOption(definition, option.label, option.code));
    return 1;
}

zResult addSensorModel(RvoElemDefine& definition, z32s number) {
    if (number == 0) return addOption(definition, "Not Used");
    return number == 1 ? addOption(definition, "External") : addFormatted(definition, "R %d", number);
}

zResult addOptions(RvoElemDefine& definition, const SettingOptions& options) {
    const bool hasCodes = options.list.size() > 0 && options.list.begin()->code != SettingOption::noCode;
    if (hasCodes || options.hasNoCodes) TRY(startCodes(definition));
    for (const SettingOption& option : options.list)
        TRY(hasCodes ? addOption(definition, option.label, option.code)
                     : addOption(definition, option.label));
    return options.word ? RvoElemDefine_AddIndexedOptions(&definition, options.word, options.count)
                        : RvoElemDefine_AddNumberOptions(&definition, options.count);
}

zResult RvoElemDefine_AddNumberOptions(RvoElemDefine* definition, z32s count) {
    CHECK(definition);
    return addSeries(definition->block.OptionOffset, count,
                     [&](z32s number) { return addFormatted(*definition, "%d", number); });
}

zResult RvoElemDefine_AddIndexedOptions(RvoElemDefine* definition, const char* word, z32s count) {
    CHECK(definition);
    return addNumbered(*definition, word, definition->block.OptionOffset, count);
}

zResult RvoElemDefine_AddCountOptions(RvoElemDefine* definition, const char* word, z32s count,
                                      z32s automatic) {
    CHECK(definition);
    return addSeries(definition->block.OptionOffset, count, [&](z32s number) {
        if (number == 0) return addOption(*definition, automatic == 1 ? "Auto Detection" : "Not used");
        return addFormatted(*definition, "%d %s%s", number, word, number == 1 ? "" : "s");
    });
}

zResult RvoElemDefine_AddSelectionOptions(RvoElemDefine* definition, const char* word, z32s count) {
    CHECK(definition);
    if (count < 0) return 1;
    TRY(addFormatted(*definition, "%s Selection", word));
    if (count == 1) return addOption(*definition, word);
    return addNumbered(*definition, word, 1, count);
}

zResult RvoElemDefine_AddSearchModeOptions(RvoElemDefine* definition) {
    CHECK(definition);
    return addOptions(*definition, searchDirections);
}

zResult RvoElemDefine_AddCircleDetectionOptions(RvoElemDefine* definition) {
    CHECK(definition);
    return addOptions(*definition, circleKinds);
}

zResult RvoElemDefine_AddEdgeDetectionOptions(RvoElemDefine* definition) {
    CHECK(definition);
    return addOptions(*definition, edgeKinds);
}

zResult RvoElemDefine_AddDetectionSourceOptions(RvoElemDefine* definition) {
    CHECK(definition);
    return addOptions(*definition, detectionSources);
}
