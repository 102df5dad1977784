// What the builders of definitions are made of: tables of settings, and the steps that fill a definition.
//
// One setting means something else for each command of an item, and a group has many numbered settings. A
// table lists what the host sees, in a row for the codes (commands, numbers of settings...) that share it:
//
//     {{2004, {4502, 4505}}, "Tolerance", length},           two numbers in braces are a range
//     {{3513}, "Filter", none, {{"Gaussian", "Spline"}}},    options that stand for 0, 1...
//     {{3514}, "Steps", none, {{{"5", 5}, {"10", 10}}}},     options with codes
//     {{7044}, "Count", none, numbers(2, 10)},               options "2" to "10"
//     {{}, "Other"},                                         the last row: every other code
#pragma once

#include "InfoManage/RvoElemDefine.x.h"

#include <initializer_list>
#include <span>

struct CodeRange {
    constexpr CodeRange(z32s only) : first(only), last(only) {}
    constexpr CodeRange(z32s first_, z32s last_) : first(first_), last(last_) {}
    z32s first, last;
};

struct SettingOption {
    static constexpr z32s noCode = -0x7FFFFFFF;
    constexpr SettingOption(const char* label_, z32s code_ = noCode) : label(label_), code(code_) {}
    const char* label;
    z32s code;
};

struct SettingOptions {
    std::initializer_list<SettingOption> list = {};
    z32s offset = 0;            // what the first option stands for
    z32s count = 0;             // of options that are numbers
    const char* word = nullptr; // in front of each number
};
constexpr SettingOptions numbers(z32s first, z32s last, const char* word = nullptr) {
    return {{}, first, last - first + 1, word};
}

enum SettingUnit : z32s {
    none = 2,
    percent = 3,
    points = 4,
    micrometres = 14,
    degrees = 40,
    given = -1 // by the caller
};

struct Setting {
    std::initializer_list<CodeRange> codes;
    const char* label;
    z32s unit = none;
    SettingOptions options = {};
    const char* name = nullptr; // where it isn't the same for all rows
};

// The row for a code. When the table has none, one without a label.
const Setting& settingFor(std::span<const Setting> table, z32s code);

// ---- steps. Those that can fail keep what they have done.

// Places a setting in a group of the host's list. A hidden one stays offered.
void setPlace(RvoElemDefine& definition, z32s key, z32s ident, z32s visible);
// A null text leaves the field as it is.
zResult setTexts(RvoElemDefine& definition, const char* name, const char* label);

void setSwitch(RvoElemDefine& definition, z32s on);
// Converts the value from millimetres or degrees.
void setNumber(RvoElemDefine& definition, z64f value, z32s unit);
// Stores the value less the offset of the options, and appends these.
zResult setChoice(RvoElemDefine& definition, z32s value, z32s unit = none,
                  const SettingOptions& options = {});

zResult addOption(RvoElemDefine& definition, const char* label);
zResult addOption(RvoElemDefine& definition, const char* label, z32s code);
zResult addFormatted(RvoElemDefine& definition, const char* format, ...) Z_PRINTF(2, 3);
zResult addOptions(RvoElemDefine& definition,
                   const SettingOptions& options); // codes in place of earlier ones
zResult startCodes(RvoElemDefine& definition);     // an empty list of codes
