// Definitions from inside.
#pragma once

#include "InfoManage/Definitions/RvoElemDefine.h"
#include "Platform/Class.h"

// What the host can edit.
struct DefinitionValue {
    z32s whole = 0, on = 0;
    z64f number = 0;
    zText256 text = "";

    DefinitionValue() = default;
    explicit DefinitionValue(const RvoElemDefineParams& block)
        : whole(block.IntValue), on(block.BoolValue), number(block.FloatValue) {
        zStrCopy(text, sizeof text, block.StringValue);
    }
    bool operator==(const DefinitionValue& other) const {
        return whole == other.whole && on == other.on && number == other.number &&
               zStrEquals(text, other.text);
    }
};

struct RvoElemDefine : zObject {
    RvoElemDefineParams block;
    // What the job had for it last. The host has edited a definition that has another value, and nothing else
    // may change the job.
    DefinitionValue JobsValue;

    void agreeWithJob() { JobsValue = DefinitionValue(block); }
    bool isEdited() const { return !(JobsValue == DefinitionValue(block)); }
    Owned<zArrayList> OptionsInt;    // of zText64
    Owned<zArrayList> OptionsNumber; // of z32s; null without codes
};

// Makes a block from a file safe to use.
void repairStoredDefinition(RvoElemDefineParams& block);

// The extra value of an item that a definition shows, or null.
z64f* extraValue(const RvoElemDefine& definition, const RvoElementItem& item);
